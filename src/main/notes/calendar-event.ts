/*
 * Copies the known members of an untyped calendar event, each only when it has the right type, so
 * nothing else gets into a note. Only the title is required; a wrong optional member is dropped
 * without refusing the event.
 */
import type { CalendarAttendee } from '@ravvel/contract/calendar'
import type { NoteCalendarEvent } from '../../shared/records/calendar'

type Given = Record<string, unknown>

const TEXTS = ['id', 'calendarColor', 'description', 'location', 'meetingUrl', 'htmlLink'] as const
const TIMES = ['startsAt', 'endsAt'] as const

const isRecord = (value: unknown): value is Given => typeof value === 'object' && value !== null

/** The event of a note as a page gives it; null for anything else. */
export function cleanCalendarEvent(value: unknown): NoteCalendarEvent | null {
  if (!isRecord(value) || typeof value.title !== 'string') return null
  const texts = TEXTS.flatMap((name) => (typeof value[name] === 'string' ? [[name, value[name]]] : []))
  // `Number.isFinite` doesn't convert, so a time given as text is dropped just like NaN.
  const times = TIMES.flatMap((name) => (Number.isFinite(value[name]) ? [[name, value[name]]] : []))
  const people = Array.isArray(value.attendees) ? value.attendees.flatMap(attendeeIn) : []
  return {
    title: value.title,
    ...Object.fromEntries([...texts, ...times]),
    ...(people.length > 0 && { attendees: people }),
  }
}

/**
 * Returns a list of one or none, so that `flatMap` drops entries without a name.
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
