import { shouldAutoStart } from '../../../shared/notes/meeting-apps'
import { toNoteCalendarEvent } from '../../../shared/notes/note-event'
import type { DetectedMeeting } from '../../../shared/records/meeting'
import type { MeetingController } from '../meeting'

export interface AutoStartDeps {
  recorder: Pick<MeetingController, 'current' | 'start'>
  /** The person wants it, and the other edition leaves meetings to this one. */
  isOn(): boolean
  began(noteId: string): void
  /** Nothing is recorded, though the person relies on it. */
  refused(meeting: DetectedMeeting): void
  log(line: string): void
}

/** Has the notes of calls that the calendar announced begin by themselves. */
export class AutoStart {
  /** By event: whoever stops such a recording doesn't want it again. */
  private readonly started = new Set<string>()

  constructor(private readonly deps: AutoStartDeps) {}

  /** Answers whether the notes of this meeting begin. */
  takes(meeting: DetectedMeeting): boolean {
    const { recorder, isOn, began, refused, log } = this.deps
    const { calendarEventId, meetingId, title } = meeting
    const { started } = this
    const isRecording = recorder.current !== null
    if (!calendarEventId || !shouldAutoStart(meeting, { enabled: isOn(), isRecording, started })) return false
    started.add(calendarEventId)
    const context = { meetingId, calendarEventId }
    void recorder.start('meeting', title, toNoteCalendarEvent(meeting), context).then((answer) => {
      log(`auto-start ${answer.ok ? 'started' : `refused: ${answer.message}`} for a calendar meeting`)
      if (answer.ok) began(answer.id)
      else refused(meeting)
    })
    return true
  }
}
