import { Script } from 'node:vm'
import type { CalendarAttendee, CalendarEvent } from '@ravvel/contract/calendar'
import ICAL from 'ical.js'
import { refuse } from '../refusal'
import { Calendar } from './zones'

/** A calendar from outside may repeat an event for ever. Each is followed so many times: a century of days. */
const MOST_TIMES = 36_600
/** Some rules name a day that never comes, and the search for it has no end. */
const SEARCH_MS = 2000
const MOST_EVENTS = 200

const LINKS: [platform: string, address: RegExp][] = [
  ['google_meet', /https:\/\/meet\.google\.com\/[^\s<>"]+/],
  ['zoom', /https:\/\/[\w.-]*zoom\.us\/(?:j|my|w)\/[^\s<>"]+/],
  ['teams', /https:\/\/teams\.(?:microsoft|live)\.com\/(?:l\/meetup-join|meet)\/[^\s<>"]+/],
  ['webex', /https:\/\/[\w.-]+\.webex\.com\/[^\s<>"]+/],
]

/** The last part of a link's path names the meeting. */
const meetingIn = (link: string): string => new URL(link).pathname.split('/').filter(Boolean).at(-1) ?? ''

export interface Wanted {
  from: number
  to: number
  /** The addresses under which the calendar's own person is invited. */
  own: string[]
}

export interface KnownEvent extends CalendarEvent {
  /** Somebody has declined, who may be the person: no address in it is known as theirs. */
  maybeDeclined: boolean
}

function calendarIn(file: string): ICAL.Component {
  try {
    const calendar = new Calendar(ICAL.parse(file))
    if (calendar.name === 'vcalendar') return calendar
  } catch {}
  return refuse('unsupported_format', 'This file is no calendar. Choose one that ends in .ics.')
}

/** The events of a stretch of time, with every repetition as an event of its own. Those that can't be read are left out. */
export function eventsIn(file: string, wanted: Wanted): KnownEvent[] {
  // Left to itself, each event takes the changed days of all the others.
  const alone = { exceptions: [] }
  const calendar = calendarIn(file)
  // That of one's work is often named after one's address there.
  const name = String(calendar.getFirstPropertyValue('x-wr-calname') ?? '')
  const own = [...wanted.own, name.trim().toLowerCase()]
  const all = calendar.getAllSubcomponents('vevent').map((it) => new ICAL.Event(it, alone))
  const changed = all.filter((event) => event.isRecurrenceException())
  return all
    .filter((event) => event.startDate && !isCancelled(event))
    .flatMap((event): KnownEvent[] => {
      try {
        // A changed day is an event of its own: it may be all that the person is invited to, and stand anywhere.
        if (event.isRecurrenceException() || !event.isRecurring()) {
          return [described(event, event.startDate, event.endDate, own)]
        }
        const days = changed.filter(({ uid }) => uid === event.uid)
        return within(SEARCH_MS, () => repetitionsOf(event, days, { ...wanted, own }))
      } catch {
        return []
      }
    })
    .filter(({ startsAt, endsAt }) => startsAt < wanted.to && endsAt > wanted.from)
    .sort((a, b) => a.startsAt - b.startsAt)
    .slice(0, MOST_EVENTS)
}

const toWork = new Script('work()')

/** Ends work that takes too long, wherever it is by then. */
const within = <T>(timeout: number, work: () => T): T => toWork.runInNewContext({ work }, { timeout })

const isCancelled = (event: ICAL.Event): boolean =>
  /^cancelled$/i.test(String(event.component.getFirstPropertyValue('status')))

/** A series is followed from its first day: begun later, a fortnightly meeting falls into the wrong week. */
function repetitionsOf(event: ICAL.Event, changed: ICAL.Event[], { from, to, own }: Wanted): KnownEvent[] {
  const found: KnownEvent[] = []
  const changedAt = new Set(changed.map(({ recurrenceId }) => recurrenceId.toUnixTime()))
  // Some hold for every later day, too.
  for (const day of changed) if (day.modifiesFuture()) event.relateException(day)
  const series = event.iterator()
  for (let times = 0; times < MOST_TIMES; times++) {
    const next = series.next()
    if (!next || next.toJSDate().getTime() >= to) break
    if (changedAt.has(next.toUnixTime())) continue
    const { item, startDate, endDate } = event.getOccurrenceDetails(next)
    if (isCancelled(item) || endDate.toJSDate().getTime() <= from) continue
    found.push({ ...described(item, startDate, endDate, own), id: idOf(event, next) })
  }
  return found
}

const idOf = ({ uid }: ICAL.Event, day: ICAL.Time | null): string =>
  day ? `${uid}_${day.toICALString()}` : uid

function described(event: ICAL.Event, start: ICAL.Time, end: ICAL.Time, own: string[]): KnownEvent {
  const text = (name: string) => event.component.getFirstPropertyValue(name)?.toString() || null
  const [description, location] = [text('description'), text('location')]
  const isOwn = (it: ICAL.Property) => own.includes(addressOf(it))
  const hosts = event.component.getAllProperties('organizer')
  const declined = event.attendees.filter(
    (it) => isPerson(it) && it.getFirstParameter('partstat') === 'DECLINED',
  )
  const people = guestsIn(event.attendees, hosts, isOwn).map((it) => attendee(it, isOwn(it)))
  const where = [text('x-google-conference'), text('url'), location, description].join('\n')
  const [platform = null, meetingUrl = null] =
    LINKS.map(([name, address]) => [name, address.exec(where)?.[0]] as const).find(([, link]) => link) ?? []
  return {
    id: idOf(event, event.recurrenceId),
    title: event.summary || '',
    startsAt: Math.max(0, start.toJSDate().getTime()),
    endsAt: Math.max(0, end.toJSDate().getTime()),
    allDay: start.isDate,
    attendees: people.filter(({ self, name }) => !self && name).map(({ name }) => name),
    attendeeDetails: people,
    description,
    location,
    meetingUrl,
    meetingPlatform: platform,
    meetingId: meetingUrl && meetingIn(meetingUrl),
    htmlLink: null,
    calendarColor: text('color'),
    icalUid: event.uid,
    selfDeclined: declined.some(isOwn),
    maybeDeclined: declined.length > 0 && ![...event.attendees, ...hosts].some(isOwn),
  }
}

/** Whoever is invited meets the host, too, who may be named as nothing else. */
function guestsIn(invited: ICAL.Property[], hosts: ICAL.Property[], isOwn: (it: ICAL.Property) => boolean) {
  const listed = new Set(invited.map(addressOf))
  const others = invited.some(isOwn) ? hosts.filter((host) => !listed.has(addressOf(host))) : []
  return [...invited, ...others].filter(isPerson)
}

/** Rooms are invited like people, and a shared calendar may be the host. */
const isPerson = (it: ICAL.Property): boolean =>
  !/^(?:room|resource)$/i.test(it.getFirstParameter('cutype') ?? '') &&
  !addressOf(it).endsWith('.calendar.google.com')

const addressOf = (attendee: ICAL.Property): string =>
  String(attendee.getFirstValue())
    .replace(/^mailto:/i, '')
    .toLowerCase()

const PRIVATE_MAIL = /^(?:gmail|googlemail|outlook|hotmail|live|icloud|me|yahoo|gmx|web|proton|protonmail)\./

function attendee(it: ICAL.Property, self: boolean): CalendarAttendee {
  const email = addressOf(it)
  const name = it.getFirstParameter('cn') || ''
  const domain = email.split('@')[1] ?? ''
  const org = PRIVATE_MAIL.test(domain) ? '' : (domain.split('.').at(-2) ?? '')
  return {
    name: name === email ? '' : name,
    ...(email.includes('@') && { email }),
    ...(org && { org: org.charAt(0).toUpperCase() + org.slice(1) }),
    ...(self && { self }),
  }
}
