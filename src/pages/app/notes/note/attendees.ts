/*
 * Turns typed text into a person, gathers a note's attendees from the invitation and the write-up,
 * and groups them by organisation. An address supplies a name where none was typed, and an
 * organisation unless its domain is a free mail one. Grouping looks at the address again, so
 * guests who came without an organisation can still get one.
 */
import type { CalendarAttendee } from '@ravvel/contract/calendar'
import { localeTag, t } from '../../../../shared/i18n'
import type { LocalNote } from '../../../../shared/records/notes'
import { capitalized } from '../../../kit/capitalized'

/** Addresses there say nothing about where somebody works. */
const FREE_MAIL_DOMAINS = new Set([
  'gmail.com',
  'googlemail.com',
  'icloud.com',
  'me.com',
  'mac.com',
  'outlook.com',
  'hotmail.com',
  'live.com',
  'yahoo.com',
  'proton.me',
  'protonmail.com',
])

/** "Fernhill" for "ana@fernhill.example". */
function orgFromEmail(email: string | null | undefined): string | undefined {
  const domain = email?.split('@')[1]?.trim().toLowerCase()
  if (!domain || FREE_MAIL_DOMAINS.has(domain)) return undefined
  return capitalized(domain.split('.')[0]!) || undefined
}

const ADDRESS = '[^\\s@<>]+@[^\\s@<>]+\\.[^\\s@<>]+'
const NAME_AND_ADDRESS = new RegExp(`^(.*?)\\s*<\\s*(${ADDRESS})\\s*>$`)
const ONLY_ADDRESS = new RegExp(`^${ADDRESS}$`)

/** What somebody typed to add a person: a name, an address, or "Ana Ruiz <ana@fernhill.example>". */
export function parseAttendeeText(typed: string): CalendarAttendee | null {
  const text = typed.trim()
  if (!text) return null
  // Without a match, named is '' and given is undefined, and the whole text is then tried as a
  // bare address.
  const [, named = '', given] = NAME_AND_ADDRESS.exec(text) ?? []
  const email = given ?? (ONLY_ADDRESS.test(text) ? text : undefined)
  if (!email) return { name: text }
  const org = orgFromEmail(email)
  return { name: named.trim() || nameFromEmail(email), email, ...(org && { org }) }
}

const nameFromEmail = (email: string) =>
  email
    .split('@')[0]!
    .split(/[._-]+/)
    .filter(Boolean)
    .map(capitalized)
    .join(' ') || email

/** Who was invited, and then who else the write-up names. */
export function noteAttendees({
  calendarEvent,
  writeup,
}: Pick<LocalNote, 'calendarEvent' | 'writeup'>): CalendarAttendee[] {
  const seen = new Set<string>()
  // Answers and records in one go: the same key gives true once and false from then on. A blank
  // key is never new.
  const isNew = (key: string) => {
    const folded = key.trim().toLowerCase()
    if (!folded || seen.has(folded)) return false
    seen.add(folded)
    return true
  }
  // Guests are told apart by address, and by name only without one, so two Anas with different
  // addresses both stay.
  const invited = (calendarEvent?.attendees ?? []).filter(({ name, email }) => isNew(email || name))
  // The write-up often knows only first names.
  for (const { name } of invited) for (const known of [name, name.trim().split(/\s/)[0]!]) isNew(known)
  const others = (writeup?.people ?? []).filter((name) => name !== 'You' && isNew(name))
  return [...invited, ...others.map((name) => ({ name }))]
}

/** By where they work; those of whom nobody knows come last. */
export function groupByOrg(
  attendees: readonly CalendarAttendee[],
): Array<[org: string, people: CalendarAttendee[]]> {
  const rest = t('notes.meta.attendeesGroup')
  const groups = new Map<string, CalendarAttendee[]>()
  for (const attendee of attendees) {
    const org = attendee.org?.trim() || orgFromEmail(attendee.email) || rest
    groups.set(org, [...(groups.get(org) ?? []), attendee])
  }
  const { compare } = new Intl.Collator(localeTag())
  // The group for the rest compares as 1 against 0 and so goes last; two others give 0 there and
  // fall to the collator.
  return [...groups].sort(([a], [b]) => Number(a === rest) - Number(b === rest) || compare(a, b))
}
