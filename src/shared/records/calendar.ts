import type { CalendarAttendee, CalendarState } from '@ravvel/contract/calendar'

/** The calendar that the person connected at the service; without `configured`, none can be connected yet. */
export type ConnectedCalendar = Pick<CalendarState, 'configured' | 'connected' | 'account'>

/** The computer's own calendar; "unavailable" where there is none that we can read. */
export interface AppleCalendarState {
  status: 'authorized' | 'denied' | 'notDetermined' | 'unavailable'
  eventCount: number
}

/** The meeting in the calendar that a note belongs to. An attendee added by hand, or a title alone, can make one. */
export interface NoteCalendarEvent {
  /** The calendar's own id, not a UUID. */
  id?: string | null
  title: string
  startsAt?: number | null
  endsAt?: number | null
  /** As the calendar gives it: "#0ea5e9". */
  calendarColor?: string | null
  /** May hold HTML. */
  description?: string | null
  location?: string | null
  /** Where the call takes place. */
  meetingUrl?: string | null
  /** The event's page in the calendar. */
  htmlLink?: string | null
  /** The person too, as `self`, when the calendar tells. */
  attendees?: CalendarAttendee[]
}
