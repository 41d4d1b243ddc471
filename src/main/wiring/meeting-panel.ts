import { screen } from 'electron'
import type { MeetingController } from '../notes/meeting'
import { MeetingPanel } from '../notes/panel'
import type { Rect } from '../windows/placement'
import { push } from '../windows/push'
import type { Parts } from './parts'
import { shownSettings } from './settings'

const FRAME_MS = 1500

/** Puts the app window beside the call while a meeting is recorded. */
export function wireMeetingPanel(parts: Parts, meeting: MeetingController) {
  const { launch, windows, settings } = parts
  /** The screen that holds the call, where its window can be found. */
  let callArea: Rect | null = null
  let isLooking = false

  const panel = new MeetingPanel({
    window: () => windows.app,
    workArea: () => callArea ?? screen.getDisplayNearestPoint(screen.getCursorScreenPoint()).workArea,
    isWanted: () => settings.get().meetingPanelDock,
    giveUp: () => want(false),
    changed(isDocked) {
      push(windows.app, 'notesMeetingPanel', isDocked)
      parts.notes.offers.nub.update()
    },
  })

  function want(isDocked: boolean): void {
    settings.remember({ meetingPanelDock: isDocked })
    windows.broadcast('settingsChanged', shownSettings(parts))
  }

  async function sync(): Promise<void> {
    const isMeeting = () => meeting.currentKind === 'meeting'
    if (launch.headless || isLooking) return
    if (isMeeting() && panel.isDue) {
      isLooking = true
      callArea = await areaOfCall(parts, meeting.call.bundleId)
      isLooking = false
      if (isMeeting() && !windows.app) windows.openApp('notes', 'inactive')
    }
    panel.sync(isMeeting())
  }

  /** Whether the window stands beside calls, this one too. */
  async function dock(on: boolean): Promise<void> {
    want(on)
    panel.wasClosed = false
    if (on) await sync()
    else if (panel.docked) panel.undock()
  }

  return { panel, sync, dock }
}

/** Only a Mac tells where another application's window stands. */
async function areaOfCall({ helper }: Parts, bundleId: string | null): Promise<Rect | null> {
  if (process.platform !== 'darwin' || !bundleId) return null
  const answer = await helper.manager.call('appWindowFrame', { bundleId }, FRAME_MS).catch(() => null)
  return answer ? screen.getDisplayMatching(answer.frame).workArea : null
}
