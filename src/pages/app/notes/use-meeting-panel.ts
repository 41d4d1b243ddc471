import { useEffect } from 'react'
import { ravvel } from '../../kit/bridge'
import { useLive } from '../../kit/live'

/** Beside a call the window shrinks to a panel that shows nothing but the note. */
export function useMeetingPanel(): void {
  const { value: docked } = useLive(ravvel.notes.meetingPanel, { pushes: ravvel.notes.onMeetingPanel })
  useEffect(() => {
    if (docked) document.documentElement.dataset.panel = 'meeting'
    else delete document.documentElement.dataset.panel
  }, [docked])
}
