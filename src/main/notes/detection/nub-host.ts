/*
 * Keeps the floating recording pill in step with the meeting. Live states come in through
 * follow(), which pushes them to a visible pill and then lets update() decide, by isWanted(),
 * whether it shows at all. What is pushed joins the live state with the stored note, read afresh
 * each time. Button presses come back through act() and end in calls on the meeting controller.
 */
import { titleOf } from '../../../shared/notes/titles'
import type { MeetingLiveState, NubAction, NubState } from '../../../shared/records/meeting'
import type { LocalNote } from '../../../shared/records/notes'
import { messageOf } from '../../message-of'
import { FloatingPage } from '../../windows/floating-page'
import type { OpenWindows } from '../../windows/open-windows'
import { push } from '../../windows/push'
import { placeNub } from '../../windows/windows'
import type { MeetingController } from '../meeting'
import type { MeetingPanel } from '../panel'
import type { NotesStore } from '../store'

export interface NubHostDeps {
  windows: OpenWindows
  meeting: MeetingController
  store: Pick<NotesStore, 'get'>
  panel: Pick<MeetingPanel, 'docked'>
  /** What the app window shows. */
  page(): string
  /** The application is quitting, or it is a test run. */
  staysHidden(): boolean
  log(line: string): void
}

const LINES = 60

/** The pill at the screen's edge, which shows that a recording goes on while the app window doesn't. */
export class NubHost {
  private readonly page: FloatingPage
  /**
   * The `secs` of the last placement, or -1 for no recording. A null state gives undefined, which
   * never equals -1, so the end of a recording always reaches update().
   */
  private placedAt = -1

  constructor(private readonly deps: NubHostDeps) {
    this.page = new FloatingPage(deps.windows, 'nub', () => this.pushState())
  }

  /** The recording has something new to tell. */
  follow(state: MeetingLiveState | null): void {
    // This goes before the check of `secs`: ten states within second 12 are ten pushes, so the
    // levels keep moving, but one placement.
    if (this.page.isVisible) this.pushState()
    // It comes along to the screen on which the person works, but not ten times a second.
    if (state?.secs === this.placedAt) return
    this.placedAt = state?.secs ?? -1
    this.update()
  }

  pushState(): void {
    if (this.page.window) push(this.page.window, 'nubState', this.state())
  }

  update(): void {
    if (this.isWanted()) {
      this.page
        .show(placeNub, () => this.isWanted())
        .catch((error) => this.deps.log(`the recording pill can’t be shown: ${messageOf(error)}`))
    } else if (this.page.isVisible) this.page.hide()
  }

  act(action: NubAction): void {
    const { meeting, windows } = this.deps
    const open = () => windows.openApp('notes', 'focus', meeting.current ?? undefined)
    const acts: Record<NubAction, () => unknown> = {
      open,
      stop() {
        // open() reads meeting.current, so it has to run before stop() can change it.
        open()
        return meeting.stop()
      },
      pause: () => meeting.pause(),
      resume: () => meeting.resumeRecording(),
      cancelAutoStop: () => meeting.cancelAutoStop(),
      stillHere: () => meeting.confirmStillHere(),
    }
    // Without the check, a name such as 'toString' would be found on the prototype and called.
    if (Object.hasOwn(acts, action)) acts[action]()
  }

  setInteractive(on: boolean): void {
    this.page.setInteractive(on)
  }

  private isWanted(): boolean {
    const { meeting, windows, panel, page, staysHidden } = this.deps
    if (meeting.current === null || staysHidden()) return false
    const { app } = windows
    if (!app?.isVisible() || app.isMinimized()) return true
    // A window that is visible behind others still makes the pill unnecessary if it shows the
    // notes with the panel docked. On another page the pill is wanted until the window has the
    // focus.
    return !app.isFocused() && !(panel.docked && page() === 'notes')
  }

  private state(): NubState | null {
    const { liveState } = this.deps.meeting
    const note = liveState && this.deps.store.get(liveState.id)
    return note && nubState(note, liveState)
  }
}

export function nubState(note: LocalNote, live: MeetingLiveState): NubState {
  const { id, secs, levels, paused, quiet, clamshellClosed } = live
  // Only a sole other attendee can be named as the remote speaker: with two there is no telling
  // who talks, and a blank name becomes null.
  const others = note.calendarEvent?.attendees?.filter(({ self }) => !self) ?? []
  return {
    id,
    secs,
    levels,
    paused,
    quiet,
    ...(clamshellClosed && { clamshellClosed }),
    title: titleOf(note),
    autoStopCountdownSecs: live.autoStopCountdownSecs ?? null,
    inactivityWarning: live.inactivityWarning ?? null,
    transcript: note.transcript.slice(-LINES),
    remoteSpeaker: (others.length === 1 && others[0]!.name.trim()) || null,
  }
}
