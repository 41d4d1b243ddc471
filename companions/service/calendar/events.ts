import type { CalendarAttendee, CalendarEvent } from '@ravvel/contract/calendar'
import ICAL from 'ical.js'

/** Repeating events are followed so many times; a calendar from outside may repeat one for ever. */
const MOST_TIMES = 20_000
const MOST_EVENTS = 200

const LINKS: [platform: string, address: RegExp][] = [
  ['google_meet', /https:\/\/meet\.google\.com\/[^\s<>"]+/],
  ['zoom', /https:\/\/[\w.-]*zoom\.us\/(?:j|my|w)\/[^\s<>"]+/],
  ['teams', /https:\/\/teams\.(?:microsoft|live)\.com\/(?:l\/meetup-join|meet)\/[^\s<>"]+/],
  ['webex', /https:\/\/[\w.-]+\.webex\.com\/[^\s<>"]+/],
]

/** The last part of a link's path names the meeting. */
const meetingIn = (link: string): string => new URL(link).pathname.split('/').filter(Boolean).at(-1) ?? ''

interface Wanted {
  from: number
  to: number
  /** The addresses under which the calendar's own person is invited. */
  own: string
}

export function calendarIn(file: string): ICAL.Component {
  const calendar = new ICAL.Component(ICAL.parse(file))
  if (calendar.name !== 'vcalendar') throw new Error('This is no calendar')
  return calendar
}

/** The events of a stretch of time, with every repetition as an event of its own. */
export function eventsIn(file: string, { from, to, own }: Wanted): CalendarEvent[] {
  const calendar = calendarIn(file)
  for (const zone of calendar.getAllSubcomponents('vtimezone')) {
    const timezone = new ICAL.Timezone(zone)
    if (timezone.tzid) ICAL.TimezoneService.register(timezone, timezone.tzid)
  }
  const all = calendar.getAllSubcomponents('vevent').map((it) => new ICAL.Event(it))
  const changed = all.filter((event) => event.isRecurrenceException())
  let times = 0
  const found = all
    .filter((event) => !event.isRecurrenceException() && event.startDate)
    .flatMap((event): CalendarEvent[] => {
      if (!event.isRecurring()) return [described(event, event.startDate, event.endDate, own)]
      for (const other of changed) if (other.uid === event.uid) event.relateException(other)
      const repeated: CalendarEvent[] = []
      const series = event.iterator()
      while (times++ < MOST_TIMES) {
        const next = series.next()
        if (!next || next.toJSDate().getTime() >= to) break
        const { item, startDate, endDate } = event.getOccurrenceDetails(next)
        if (endDate.toJSDate().getTime() <= from) continue
        repeated.push({
          ...described(item, startDate, endDate, own),
          id: `${event.uid}_${next.toICALString()}`,
        })
      }
      return repeated
    })
  return found
    .filter(({ startsAt, endsAt }) => startsAt < to && endsAt > from)
    .sort((a, b) => a.startsAt - b.startsAt)
    .slice(0, MOST_EVENTS)
}

function described(event: ICAL.Event, start: ICAL.Time, end: ICAL.Time, own: string): CalendarEvent {
  const text = (name: string) => event.component.getFirstPropertyValue(name)?.toString() || null
  const [description, location] = [text('description'), text('location')]
  const people = event.attendees.map((it) => attendee(it, own))
  const mine = event.attendees.find((it) => addressOf(it) === own)
  const where = [text('x-google-conference'), text('url'), location, description].join('\n')
  const [platform = null, meetingUrl = null] =
    LINKS.map(([name, address]) => [name, address.exec(where)?.[0]] as const).find(([, link]) => link) ?? []
  return {
    id: event.uid,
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
    selfDeclined: mine?.getFirstParameter('partstat') === 'DECLINED',
  }
}

const addressOf = (attendee: ICAL.Property): string =>
  String(attendee.getFirstValue())
    .replace(/^mailto:/i, '')
    .toLowerCase()

const PRIVATE_MAIL = /^(?:gmail|googlemail|outlook|hotmail|live|icloud|me|yahoo|gmx|web|proton|protonmail)\./

function attendee(it: ICAL.Property, own: string): CalendarAttendee {
  const email = addressOf(it)
  const name = it.getFirstParameter('cn') || ''
  const domain = email.split('@')[1] ?? ''
  const org = PRIVATE_MAIL.test(domain) ? '' : (domain.split('.').at(-2) ?? '')
  return {
    name: name === email ? '' : name,
    ...(email.includes('@') && { email }),
    ...(org && { org: org.charAt(0).toUpperCase() + org.slice(1) }),
    ...(email === own && { self: true }),
  }
}
