import type { NoteCalendarEvent } from '../records/calendar'
import type { DetectedMeeting } from '../records/meeting'

/** What a note keeps of the meeting that was offered; null when that is nothing but a title. */
export function toNoteCalendarEvent(meeting: DetectedMeeting): NoteCalendarEvent | null {
  const { calendarEventId, title, startsAt, endsAt, meetingUrl, htmlLink } = meeting
  const names = (meeting.attendees ?? []).map((name) => ({ name }))
  const attendees = meeting.attendeeDetails?.length ? meeting.attendeeDetails : names
  if (!calendarEventId && !startsAt && !meetingUrl && !htmlLink && attendees.length === 0) return null
  return {
    id: calendarEventId ?? null,
    title,
    startsAt: startsAt ?? null,
    endsAt: endsAt ?? null,
    calendarColor: meeting.calendarColor ?? null,
    description: meeting.description ?? null,
    location: meeting.location ?? null,
    meetingUrl: meetingUrl ?? null,
    htmlLink: htmlLink ?? null,
    attendees,
  }
}
