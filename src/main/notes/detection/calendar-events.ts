import { BEGUN_EARLY_MS, type CalendarAttendee, eventJoinedAt, isJoinedAt } from '@ravvel/contract/calendar'
import type { LocalCalendarEvent } from '@ravvel/contract/helper'
import { isRecord } from '@ravvel/contract/record'
import { cleanGuests } from '../../../shared/attendee-send'
import { attendeeIn } from '../../../shared/notes/note-event'
import type { LocalNote } from '../../../shared/records/notes'
import { extractMeetingIdentity, normalizePlatform, ownLink } from './meeting-links'

/** An event of either calendar; the computer's own may give it no id. */
export type DetectorCalendarEvent = Omit<LocalCalendarEvent, 'id'> & { id?: string }

const MINUTE = 60_000

const isText = (value: unknown): value is string => typeof value === 'string'
const textOrNull = (value: unknown): string | null => (isText(value) ? value : null)

/** An event as a calendar gives it; null without a time. */
export function parseCalendarEvent(value: unknown): DetectorCalendarEvent | null {
  if (!isRecord(value)) return null
  const { startsAt, endsAt, attendees, attendeeDetails, guests } = value
  if (!Number.isFinite(startsAt) || !Number.isFinite(endsAt)) return null
  return {
    ...(isText(value.id) && { id: value.id }),
    title: textOrNull(value.title) ?? '',
    startsAt: startsAt as number,
    endsAt: endsAt as number,
    allDay: value.allDay === true,
    attendees: Array.isArray(attendees) ? attendees.filter(isText) : [],
    ...(Array.isArray(attendeeDetails) && { attendeeDetails: attendeeDetails.flatMap(attendeeIn) }),
    description: textOrNull(value.description),
    location: textOrNull(value.location),
    meetingUrl: textOrNull(value.meetingUrl),
    meetingPlatform: textOrNull(value.meetingPlatform),
    meetingId: textOrNull(value.meetingId),
    htmlLink: textOrNull(value.htmlLink),
    calendarColor: textOrNull(value.calendarColor),
    icalUid: textOrNull(value.icalUid),
    selfDeclined: value.selfDeclined === true,
    cancelled: value.cancelled === true || value.status === 'cancelled',
    guests: cleanGuests(guests),
  }
}

export const parseCalendarEvents = (values: unknown): DetectorCalendarEvent[] =>
  Array.isArray(values) ? values.flatMap((value) => parseCalendarEvent(value) ?? []) : []

/** Finds where the event takes place, wherever its author wrote it. */
function enrichEvent(event: DetectorCalendarEvent): DetectorCalendarEvent {
  const found =
    extractMeetingIdentity(event.meetingUrl) ??
    extractMeetingIdentity(event.description) ??
    extractMeetingIdentity(event.location)
  return {
    ...event,
    meetingUrl: ownLink(event.meetingUrl) ?? found?.meetingUrl ?? null,
    meetingPlatform: normalizePlatform(event.meetingPlatform) || found?.platform || null,
    meetingId: event.meetingId?.trim().toLowerCase() || found?.meetingId || null,
  }
}

/** The same in every copy of an event; a single date of a series carries its own ending. */
const uidOf = ({ icalUid }: DetectorCalendarEvent): string =>
  icalUid
    ?.trim()
    .replace(/RID=\d+$/i, '')
    .toLowerCase() ?? ''

const titleKey = ({ title }: DetectorCalendarEvent) => title.trim().toLowerCase()

/** Names an event for as long as it stays at its time. */
export const eventKey = ({ title, startsAt }: DetectorCalendarEvent): string => `cal:${title}:${startsAt}`

export const eventTrackId = (event: DetectorCalendarEvent): string =>
  event.id || uidOf(event) || `title:${titleKey(event)}`

/** The events of both calendars in the order of their start, each once. */
export function mergeAndDeduplicateEvents(
  local: DetectorCalendarEvent[],
  cloud: DetectorCalendarEvent[],
): DetectorCalendarEvent[] {
  const merged = new Map<string, DetectorCalendarEvent>()
  for (const event of [...local, ...cloud].map(enrichEvent)) {
    const key = `${uidOf(event) || titleKey(event)}::${event.startsAt}`
    const known = merged.get(key)
    merged.set(key, known ? mergeEvent(known, event) : event)
  }
  return [...merged.values()].sort((a, b) => a.startsAt - b.startsAt)
}

const KEPT_UNLESS_GIVEN = [
  'description',
  'location',
  'meetingUrl',
  'meetingPlatform',
  'meetingId',
  'htmlLink',
  'calendarColor',
  'icalUid',
] as const

function mergeEvent(known: DetectorCalendarEvent, more: DetectorCalendarEvent): DetectorCalendarEvent {
  const details = mergeAttendees([...(known.attendeeDetails ?? []), ...(more.attendeeDetails ?? [])])
  const { attendeeDetails: _, ...rest } = { ...known, ...more }
  return {
    ...rest,
    ...Object.fromEntries(KEPT_UNLESS_GIVEN.map((field) => [field, more[field] || known[field] || null])),
    id: more.id || known.id,
    title: more.title || known.title,
    endsAt: Math.max(known.endsAt, more.endsAt),
    allDay: known.allDay && more.allDay,
    selfDeclined: known.selfDeclined || more.selfDeclined,
    cancelled: known.cancelled || more.cancelled,
    guests: cleanGuests([...(known.guests ?? []), ...(more.guests ?? [])]),
    attendees: [...new Set([...known.attendees, ...more.attendees])],
    ...(details.length > 0 && { attendeeDetails: details }),
  }
}

function mergeAttendees(all: CalendarAttendee[]): CalendarAttendee[] {
  const people = new Map<string, CalendarAttendee>()
  for (const person of all) {
    const key = (person.email || person.name).toLowerCase()
    const known = people.get(key)
    people.set(key, { ...known, ...person, ...((known?.self || person.self) && { self: true }) })
  }
  return [...people.values()]
}

/** Whether the event takes place, at a time, with this person. */
const isHeld = ({ allDay, cancelled, selfDeclined }: DetectorCalendarEvent): boolean =>
  !allDay && !cancelled && !selfDeclined

export const isUpcoming = (event: DetectorCalendarEvent, now: number): boolean =>
  isHeld(event) && event.endsAt > now

/** A meeting worth offering has somebody to talk to. */
export function isEligibleScheduledEvent(event: DetectorCalendarEvent): boolean {
  const { title, startsAt, endsAt, attendees, attendeeDetails, meetingUrl } = event
  const others = attendeeDetails ? attendeeDetails.filter(({ self }) => !self) : attendees
  const hasCompany = others.length > 0 || !!meetingUrl
  return title.trim() !== '' && isHeld(event) && endsAt > startsAt && hasCompany
}

/** The event that somebody who joins a call at this moment most likely joins: the latest that is on, or about to be. */
const eventAt = (events: DetectorCalendarEvent[], at: number): DetectorCalendarEvent | null =>
  events.filter((event) => isJoinedAt(event, at)).at(-1) ?? null

interface CallClues {
  bundleId: string
  meetingId: string | null
  platform: string
}

export interface CallTimes {
  now: number
  /** When each application's call was first seen. */
  since: ReadonlyMap<string, number>
  /** By the key of an event whose call was recorded: the application. */
  recordedIn: ReadonlyMap<string, string>
}

/**
 * The event that announced a call: by the meeting's id when that is clear, else by the time. Then it is none that was
 * recorded in another application, and none that only begins while an earlier call goes on: the notes would go to the
 * guests of another call.
 */
export function matchEventForApp(
  events: DetectorCalendarEvent[],
  { bundleId, meetingId, platform }: CallClues,
  { now, since, recordedIn }: CallTimes,
): DetectorCalendarEvent | null {
  const held = events.filter(isHeld)
  const own = normalizePlatform(platform)
  const same = held.filter(
    (event) =>
      meetingId !== null &&
      event.meetingId?.toLowerCase() === meetingId &&
      (!own || !event.meetingPlatform || event.meetingPlatform === own) &&
      event.startsAt <= now + 60 * MINUTE &&
      event.endsAt >= now - 60 * MINUTE,
  )
  if (same.length === 1) return same[0]!
  const joinedAt = since.get(bundleId) ?? now
  const open = held.filter(
    (event) =>
      event.startsAt <= joinedAt + BEGUN_EARLY_MS &&
      (recordedIn.get(eventKey(event)) ?? bundleId) === bundleId,
  )
  return eventAt(open, now)
}

/**
 * The event that a note was recorded in. Where that is told by the time alone, another talk since the event began may
 * have been the one.
 */
export async function eventForMeeting(
  events: DetectorCalendarEvent[],
  { startedAt, calendarEvent }: Pick<LocalNote, 'startedAt' | 'calendarEvent'>,
  hasTalkedSince: (since: number) => Promise<boolean>,
): Promise<DetectorCalendarEvent | null> {
  const held = events.filter(isHeld)
  const own = calendarEvent?.id && held.find(({ id }) => id === calendarEvent.id)
  if (own) return own
  const event = eventJoinedAt(mergeAndDeduplicateEvents(held, []), startedAt)
  return event && (await hasTalkedSince(event.startsAt - BEGUN_EARLY_MS)) ? null : event
}
