import * as z from 'zod'
import { record, time, url } from './values'

export const CalendarProviderId = z.enum(['google'])
export type CalendarProviderId = z.infer<typeof CalendarProviderId>

export const CalendarAttendee = record(() => ({
  name: z.string(),
  email: z.string().optional(),
  /** An organisation's name, taken from the e-mail domain. */
  org: z.string().optional(),
  /** The calendar's own person. */
  self: z.boolean().optional(),
}))
export type CalendarAttendee = z.infer<typeof CalendarAttendee>

const detail = z.string().nullish()

export const CalendarEvent = record(() => ({
  id: z.string(),
  title: z.string(),
  startsAt: time,
  endsAt: time,
  allDay: z.boolean(),
  /** The names of the other people invited; whoever has none is left out. */
  attendees: z.array(z.string()),
  description: detail,
  location: detail,
  meetingUrl: detail,
  meetingPlatform: detail,
  meetingId: detail,
  htmlLink: detail,
  calendarColor: detail,
  icalUid: detail,
  selfDeclined: z.boolean().optional(),
  attendeeDetails: z.array(CalendarAttendee).optional(),
}))
export type CalendarEvent = z.infer<typeof CalendarEvent>

const MINUTE = 60_000
/** Whoever joins this late still joins the same meeting. */
const LATE_MS = 15 * MINUTE
const EARLY_MS = 90_000

/** Notes are begun from an event up to so long before it. */
export const BEGUN_EARLY_MS = 10 * MINUTE

type Times = Pick<CalendarEvent, 'startsAt' | 'endsAt'>

/** Whether somebody who joins a call at this time may come for the event: it has just begun, or is about to. */
export const isJoinedAt = ({ startsAt, endsAt }: Times, at: number): boolean =>
  startsAt <= at ? startsAt >= at - LATE_MS && endsAt >= at : startsAt <= at + EARLY_MS

/** The event that a meeting was, told by when it began: the latest. Where two begin together, it may be either. */
export function eventJoinedAt<Event extends Times>(events: Event[], at: number): Event | null {
  const joined = events.filter((event) => isJoinedAt(event, at))
  const latest = Math.max(...joined.map(({ startsAt }) => startsAt))
  const [event = null, rival] = joined.filter(({ startsAt }) => startsAt === latest)
  return rival ? null : event
}

export const CalendarEvents = record(() => ({ events: z.array(CalendarEvent) }))
export type CalendarEvents = z.infer<typeof CalendarEvents>

export const CalendarState = record(() => ({
  /** False until the service's operator has set up its client at the provider. */
  configured: z.boolean(),
  connected: z.boolean(),
  provider: CalendarProviderId.nullable(),
  account: z.string().nullable(),
  syncedAt: time.nullable(),
  events: z.array(CalendarEvent),
}))
export type CalendarState = z.infer<typeof CalendarState>

export const NextMeeting = record(() => ({ event: CalendarEvent.nullable() }))
export type NextMeeting = z.infer<typeof NextMeeting>

/** The address to open in the browser to connect a calendar. */
export const CalendarConnect = record(() => ({ url }))
export type CalendarConnect = z.infer<typeof CalendarConnect>
