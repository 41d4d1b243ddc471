import { useEffect } from 'react'
import { ravvel } from '../../kit/bridge'
import { useLive } from '../../kit/live'
import type { Go, ScreenName } from '../app'

/** Beside a call the window shrinks to a panel that shows nothing but the note. */
export function useMeetingPanel(screen: ScreenName, go: Go): void {
  const { value: docked } = useLive(ravvel.notes.meetingPanel, { pushes: ravvel.notes.onMeetingPanel })
  useEffect(() => {
    if (docked) document.documentElement.dataset.panel = 'meeting'
    else delete document.documentElement.dataset.panel
    // A page that begins anew there would leave the recording out of sight.
    if (docked && screen === 'home') go('notes')
  }, [docked])
}
