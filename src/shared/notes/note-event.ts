/*
 * Builds the calendar event that a note stores, from either of two sources. `toNoteCalendarEvent`
 * copies a typed meeting and writes null for what is absent, while `cleanCalendarEvent` takes an
 * unknown value and leaves out each optional field whose type does not fit. Both return null when
 * there is no event to keep.
 */
import type { CalendarAttendee } from '@ravvel/contract/calendar'
import { isRecord } from '@ravvel/contract/record'
import type { NoteCalendarEvent } from '../records/calendar'
import type { DetectedMeeting } from '../records/meeting'

/** What a note keeps of the meeting that was offered; null when that is nothing but a title. */
export function toNoteCalendarEvent(meeting: DetectedMeeting): NoteCalendarEvent | null {
  const { calendarEventId, title, startsAt, endsAt, meetingUrl, htmlLink } = meeting
  const names = (meeting.attendees ?? []).map((name) => ({ name }))
  // An empty list of details falls back to the bare names, too.
  const attendees = meeting.attendeeDetails?.length ? meeting.attendeeDetails : names
  // A description, location or end time alone does not make an event worth keeping.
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

const TEXTS = ['id', 'calendarColor', 'description', 'location', 'meetingUrl', 'htmlLink'] as const
const TIMES = ['startsAt', 'endsAt'] as const

/**
 * Infinity and numbers beyond the range of Date are refused as well as NaN, since they give an
 * invalid date.
 */
const isMoment = (value: unknown): boolean =>
  typeof value === 'number' && !Number.isNaN(new Date(value).getTime())

/** The event of a note as a page or another computer gives it; null for anything else. */
export function cleanCalendarEvent(value: unknown): NoteCalendarEvent | null {
  // The title is the one field without which the whole event is dropped.
  if (!isRecord(value) || typeof value.title !== 'string') return null
  const texts = TEXTS.flatMap((name) => (typeof value[name] === 'string' ? [[name, value[name]]] : []))
  const times = TIMES.flatMap((name) => (isMoment(value[name]) ? [[name, value[name]]] : []))
  const people = Array.isArray(value.attendees) ? value.attendees.flatMap(attendeeIn) : []
  return {
    title: value.title,
    ...Object.fromEntries([...texts, ...times]),
    ...(people.length > 0 && { attendees: people }),
  }
}

/**
 * Returns a list of one or none so that `flatMap` drops unusable entries without losing the
 * others. Properties not named here are not carried over, and `self` survives only as a literal
 * true.
 */
export function attendeeIn(value: unknown): CalendarAttendee[] {
  if (!isRecord(value) || typeof value.name !== 'string') return []
  const { name, email, org, self } = value
  return [
    {
      name,
      ...(typeof email === 'string' && { email }),
      ...(typeof org === 'string' && { org }),
      ...(self === true && { self }),
    },
  ]
}
