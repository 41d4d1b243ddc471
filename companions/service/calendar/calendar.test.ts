/*
 * Checks the calendar at two levels. Most tests build the text of a calendar file, hand it to
 * eventsIn with a period and compare the titles and times that come out; the last one runs a whole
 * service and goes through giving, rereading and removing a file. Small helpers write the events,
 * so that a case shows only what is special about it. Times are compared in UTC, which keeps the
 * results apart from the zone of the machine.
 */
import type { Session } from '@ravvel/contract/account'
import type { CalendarConnect, CalendarState, NextMeeting } from '@ravvel/contract/calendar'
import { Database } from '@ravvel/database/sqlite'
import { expect, it } from 'vitest'
import { SpeakingService } from '../../../tests/service'
import { eventsIn } from './events'

/**
 * Europe/Berlin is the one zone defined here, with its change to summer time on the last Sunday of
 * March. Any other zone in an event is therefore merely named.
 */
const file = (...events: string[]) =>
  [
    'BEGIN:VCALENDAR',
    'VERSION:2.0',
    'BEGIN:VTIMEZONE',
    'TZID:Europe/Berlin',
    'BEGIN:STANDARD',
    'DTSTART:19701025T030000',
    'RRULE:FREQ=YEARLY;BYMONTH=10;BYDAY=-1SU',
    'TZOFFSETFROM:+0200',
    'TZOFFSETTO:+0100',
    'END:STANDARD',
    'BEGIN:DAYLIGHT',
    'DTSTART:19700329T020000',
    'RRULE:FREQ=YEARLY;BYMONTH=3;BYDAY=-1SU',
    'TZOFFSETFROM:+0100',
    'TZOFFSETTO:+0200',
    'END:DAYLIGHT',
    'END:VTIMEZONE',
    ...events.map((event) => `BEGIN:VEVENT\n${event.trim()}\nEND:VEVENT`),
    'END:VCALENDAR',
  ].join('\r\n')

/**
 * Mondays at 10:00 in Berlin, without 30 March. The person's own address is written with capitals
 * on purpose, as it has to match the lower-case one in period.
 */
const WEEKLY = `
UID:weekly
SUMMARY:Team meeting
DTSTART;TZID=Europe/Berlin:20260302T100000
DTEND;TZID=Europe/Berlin:20260302T103000
RRULE:FREQ=WEEKLY
EXDATE;TZID=Europe/Berlin:20260330T100000
DESCRIPTION:Join: https://meet.google.com/abc-defg-hij today
ATTENDEE;CN=Tom Reed;PARTSTAT=ACCEPTED:mailto:tom@acme.com
ATTENDEE;CUTYPE=RESOURCE;CN=Room Twelve:mailto:room12@acme.com
ATTENDEE;PARTSTAT=DECLINED:MAILTO:Anna@example.com`
/**
 * Shares its UID with the series and takes the place of 6 April at 10:00. The new start, 15:00 in
 * summer time, is 13:00 UTC.
 */
const MOVED = `
UID:weekly
RECURRENCE-ID;TZID=Europe/Berlin:20260406T100000
SUMMARY:Team meeting, later
DTSTART;TZID=Europe/Berlin:20260406T150000
DTEND;TZID=Europe/Berlin:20260406T153000`

/**
 * A bare date is midnight UTC, and an event that starts at the end of the period is already
 * outside it.
 */
const period = (from: string, to: string) => ({
  from: Date.parse(from),
  to: Date.parse(to),
  own: ['anna@example.com'],
})

it('follows a series through clock changes, exceptions and moves', () => {
  // Three Mondays fall into this period. 23 March is still winter time, so 10:00 becomes 09:00
  // UTC; 30 March is excepted; 6 April appears once, at its new time.
  const events = eventsIn(file(WEEKLY, MOVED), period('2026-03-20', '2026-04-08'))
  expect(events.map(({ title, startsAt }) => [title, new Date(startsAt).toISOString()])).toEqual([
    ['Team meeting', '2026-03-23T09:00:00.000Z'],
    ['Team meeting, later', '2026-04-06T13:00:00.000Z'],
  ])
  // A list must match in length, too, so the two entries also prove that the room was left out.
  // The person counts as self and is missing from the plain names.
  expect(events[0]).toMatchObject({
    meetingUrl: 'https://meet.google.com/abc-defg-hij',
    meetingPlatform: 'google_meet',
    meetingId: 'abc-defg-hij',
    selfDeclined: true,
    attendees: ['Tom Reed'],
    attendeeDetails: [{ name: 'Tom Reed', email: 'tom@acme.com', org: 'Acme' }, { self: true }],
  })
})

/**
 * Within the period of the table below, such a series falls on 23 and 30 March at 10:00 UTC.
 */
const series = (uid: string, more = '') =>
  `UID:${uid}\nSUMMARY:${uid}\nDTSTART:20260302T100000Z\nDTEND:20260302T103000Z\nRRULE:FREQ=WEEKLY\n${more}`
/**
 * The second argument starts with its own colon or semicolon, so that a case can add a zone or a
 * range before the day that is replaced.
 */
const day = (uid: string, which: string, at: string, more = '') =>
  `UID:${uid}\nRECURRENCE-ID${which}\nSUMMARY:${uid}, changed\nDTSTART:${at}\nDURATION:PT30M\n${more}`

// Expected entries are in order of start; at the same start, the order of the file holds, which
// puts a before b on 30 March. A changed day counts by where it now lies: the one of 4 May is
// found on 1 April. With THISANDFUTURE, the move from 10:00 to 11:00 carries over to 30 March as
// well.
it.each<[what: string, events: string[], expected: string[]]>([
  [
    'a cancelled meeting',
    ['UID:x\nSUMMARY:x\nDTSTART:20260325T100000Z\nDTEND:20260325T110000Z\nSTATUS:CANCELLED'],
    [],
  ],
  [
    'a cancelled day, of one series alone',
    [series('a'), day('a', ':20260323T100000Z', '20260323T100000Z', 'STATUS:CANCELLED'), series('b')],
    ['b 03-23T10:00', 'a 03-30T10:00', 'b 03-30T10:00'],
  ],
  [
    'an invitation to one day of a series',
    [day('a', ';TZID=Europe/Berlin:20260323T100000', '20260324T100000Z')],
    ['a, changed 03-24T10:00'],
  ],
  [
    'a day that was moved here from later weeks',
    [series('a', 'EXDATE:20260323T100000Z'), day('a', ':20260504T100000Z', '20260401T120000Z')],
    ['a 03-30T10:00', 'a, changed 04-01T12:00'],
  ],
  [
    'a series that changed from one day on',
    [series('a'), day('a', ';RANGE=THISANDFUTURE:20260323T100000Z', '20260323T110000Z')],
    ['a, changed 03-23T11:00', 'a, changed 03-30T11:00'],
  ],
  [
    'a series that ends with a cancelled day',
    [series('a'), day('a', ';RANGE=THISANDFUTURE:20260330T100000Z', '20260330T100000Z', 'STATUS:CANCELLED')],
    ['a 03-23T10:00'],
  ],
])('shows what takes place: %s', (_what, events, expected) => {
  const found = eventsIn(file(...events), period('2026-03-20', '2026-04-05'))
  expect(
    found.map(({ title, startsAt }) => `${title} ${new Date(startsAt).toISOString().slice(5, 16)}`),
  ).toEqual(expected)
  // Repetitions share a UID, so their day has to be part of the id. A changed day and its series
  // must not end up with the same one.
  expect(new Set(found.map(({ id }) => id)).size).toBe(expected.length)
})

// The call begins in January but is looked at in April, so the offset has to be that of the day
// itself: 10:00 in New York is 15:00 UTC in winter and 14:00 in summer. Kolkata tells whether half
// hours count.
it.each([
  ['America/New_York', '14:00'],
  ['/example.org/20070129_1/America/New_York', '14:00'],
  ['Eastern Standard Time', '14:00'],
  ['"Asia/Kolkata"', '04:30'],
  ['Europe/Berlin', '08:00'],
])('tells the time in a zone that the file only names: %s', (zone, expected) => {
  const call = `UID:x\nDTSTART;TZID=${zone}:20260105T100000\nDURATION:PT1H\nRRULE:FREQ=WEEKLY`
  const [event] = eventsIn(file(call), period('2026-04-06', '2026-04-07'))
  expect(new Date(event!.startsAt).toISOString()).toBe(`2026-04-06T${expected}:00.000Z`)
})

it('knows every meeting of a full calendar, also those that began long ago', () => {
  // Ten years of repetitions lie before the period, and each series is followed through them from
  // 4 January 2016.
  const begun = (uid: string, rule: string) =>
    `UID:${uid}\nSUMMARY:X\nDTSTART:20160104T100000Z\nDTEND:20160104T103000Z\nRRULE:${rule}`
  // Fifty series with two Mondays each, and one fortnightly day, make 101 events, which stays
  // below the limit of 200 that eventsIn returns.
  const weekly = Array.from({ length: 50 }, (_, at) => begun(`weekly${at}`, 'FREQ=WEEKLY'))
  const fortnightly = begun('fortnightly', 'FREQ=WEEKLY;INTERVAL=2')
  const events = eventsIn(file(...weekly, fortnightly), period('2026-03-02', '2026-03-16'))
  const days = (name: string) =>
    events.filter(({ id }) => id.startsWith(name)).map(({ startsAt }) => new Date(startsAt).getUTCDate())
  // Sorted by start, all of 2 March come before all of 9 March. The meetings of 16 March begin
  // after the period has ended at midnight.
  expect(days('weekly')).toEqual([...Array(50).fill(2), ...Array(50).fill(9)])
  // 2 March 2026 is 530 weeks after the first day, an even number, so the fortnightly meeting
  // falls on it and not on the 9th.
  expect(days('fortnightly')).toEqual([2])
})

it.each([
  'FREQ=SECONDLY',
  'FREQ=YEARLY;BYMONTH=2;BYMONTHDAY=31',
  'FREQ=DAILY;INTERVAL=0',
  'FREQ=DAILY;BYMONTH=2;BYMONTHDAY=30',
])('ends, whatever a calendar repeats, and knows the rest: %s', (rule) => {
  // A repetition each second from 1970 reaches the limit of 36,600 after about ten hours of that
  // first day, far from the period asked for.
  const odd = `UID:x\nSUMMARY:X\nDTSTART:19700101T000000Z\nDTEND:19700101T000001Z\nRRULE:${rule}`
  // The processor's time: other programs may keep this one waiting.
  const began = process.cpuUsage()
  const events = eventsIn(file(odd, WEEKLY), period('2026-03-20', '2026-03-28'))
  // The odd event comes first in the file, so this shows that its failure or its limit costs the
  // others nothing.
  expect(events.map(({ title }) => title)).toContain('Team meeting')
  const { user, system } = process.cpuUsage(began)
  // The usage is in microseconds. Three seconds leave room for the two that the search for one
  // event may take.
  expect((user + system) / 1000).toBeLessThan(3000)
})

it('is given as a file, which is read again the next day, and whatever it repeats keeps nobody waiting', async () => {
  const service = await SpeakingService.start()
  let headers = {}
  // The headers are looked up at each call, so those set after the sign-in count for every later
  // one.
  const call = async <T>(signature: string, body?: object): Promise<T> =>
    (await service.ask(signature, body, headers)).json() as Promise<T>
  const { accessToken } = await call<Session>('POST /test/sign-in', { email: 'anna@example.com' })
  headers = { Authorization: `Bearer ${accessToken}` }

  // Gives the short form of a calendar: 2026-03-20T10:00:00.123Z becomes 20260320T100000Z.
  const stamp = (ms: number) => new Date(Date.now() + ms).toISOString().replace(/[-:]|\.\d+/g, '')
  const soon = `UID:soon\nSUMMARY:Soon\nDTSTART:${stamp(3_600_000)}\nDTEND:${stamp(7_200_000)}`
  const never = `UID:never\nDTSTART:20260101T100000Z\nRRULE:FREQ=DAILY;BYMONTH=2;BYMONTHDAY=30`
  const { url } = await call<CalendarConnect>('POST /v1/calendar/connect')
  const give = async (text: string) => {
    const form = new FormData()
    form.set('file', new File([text], 'Work.ics'))
    return (await fetch(url, { method: 'POST', body: form })).text()
  }
  expect(await (await fetch(url)).text()).toContain('type="file"')
  // A file that is refused leaves the link usable, which the next upload needs.
  expect(await give('no calendar')).toContain('This file is no calendar')
  // Not awaited yet: the health check must be answered while the file is still being read. If the
  // upload won the race, its page, a string, would fail the match.
  const given = give(file(soon, never))
  expect(await Promise.race([given, call('GET /health')])).toMatchObject({ ok: true })
  expect(await given).toContain('Your calendar is connected')
  expect(await give(file(soon))).toContain('This link has ended')

  // A single event also means that the one that never comes has added nothing.
  const state = { connected: true, account: 'Work', events: [{ id: 'soon' }] }
  // Makes the last reading look old while the service is stopped, then asks for the calendar,
  // which reads it again. What it returns is the age of the reading before that, taken before the
  // change, so each call reports on the previous step.
  const nextDay = async (change: string) => {
    await service.stop()
    const db = new Database(service.dataFile)
    const { read_at } = db.get<{ read_at: number }>('SELECT read_at FROM calendar')!
    db.run(`UPDATE calendar SET read_at = 0, ${change}`)
    db.close()
    await service.start()
    expect(await call<CalendarState>('GET /v1/calendar')).toMatchObject(state)
    return Date.now() - read_at
  }
  const HOUR = 3_600_000
  // The broken file can't be read, and the events must survive that. The age returned here still
  // belongs to the upload; the failed attempt shows in the next call, as 23 hours and 45 minutes.
  expect(await nextDay("file = 'no ' || file")).toBeLessThan(HOUR)
  // It couldn't be read, and is soon tried again.
  expect(await nextDay("file = substr(file, 4), events = '[]'")).toBeGreaterThan(23 * HOUR)
  expect(await call<NextMeeting>('GET /v1/calendar/next')).toMatchObject({ event: { title: 'Soon' } })
  await call('DELETE /v1/calendar')
  expect(await call<CalendarState>('GET /v1/calendar')).toMatchObject({ connected: false, events: [] })
  await service.close()
})
