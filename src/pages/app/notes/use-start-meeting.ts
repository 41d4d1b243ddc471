import { useEffect, useEffectEvent } from 'react'
import type { MeetingContext } from '../../../shared/records/meeting'
import type { Move } from '../app'
import { type NotesPlace, notesPlace } from './place'

/** Begins the recording for which the prompt, the tray, the bar or another screen has sent the person here. */
export function useStartMeeting(
  { startMeeting }: NotesPlace,
  move: Move<NotesPlace>,
  start: (context: MeetingContext | null) => void,
): void {
  const begin = useEffectEvent(start)
  useEffect(() => {
    if (startMeeting.count === 0) return
    move({ startMeeting: notesPlace.start.startMeeting })
    begin(startMeeting.context)
  }, [startMeeting])
}
