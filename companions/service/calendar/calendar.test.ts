import type { CalendarConnect, CalendarEvents, CalendarState, NextMeeting } from '@ravvel/contract/calendar'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { type Someone, TestService } from '../accounts/testing'
import { eventsIn } from './events'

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

const WEEKLY = `
UID:weekly
SUMMARY:Team meeting
DTSTART;TZID=Europe/Berlin:20260302T100000
DTEND;TZID=Europe/Berlin:20260302T103000
RRULE:FREQ=WEEKLY
EXDATE;TZID=Europe/Berlin:20260330T100000
DESCRIPTION:Join: https://meet.google.com/abc-defg-hij today
ATTENDEE;CN=Tom Reed;PARTSTAT=ACCEPTED:mailto:tom@acme.com
ATTENDEE;PARTSTAT=DECLINED:MAILTO:Anna@example.com`
const MOVED = `
UID:weekly
RECURRENCE-ID;TZID=Europe/Berlin:20260406T100000
SUMMARY:Team meeting, later
DTSTART;TZID=Europe/Berlin:20260406T150000
DTEND;TZID=Europe/Berlin:20260406T153000`

const period = (from: string, to: string) => ({
  from: Date.parse(from),
  to: Date.parse(to),
  own: 'anna@example.com',
})

it('follows a series through clock changes, exceptions and moves', () => {
  const events = eventsIn(file(WEEKLY, MOVED), period('2026-03-20', '2026-04-08'))
  expect(events.map(({ title, startsAt }) => [title, new Date(startsAt).toISOString()])).toEqual([
    ['Team meeting', '2026-03-23T09:00:00.000Z'],
    ['Team meeting, later', '2026-04-06T13:00:00.000Z'],
  ])
  expect(events[0]).toMatchObject({
    meetingUrl: 'https://meet.google.com/abc-defg-hij',
    meetingPlatform: 'google_meet',
    meetingId: 'abc-defg-hij',
    selfDeclined: true,
    attendees: ['Tom Reed'],
    attendeeDetails: [{ name: 'Tom Reed', email: 'tom@acme.com', org: 'Acme' }, { self: true }],
  })
})

it.each(['FREQ=SECONDLY', 'FREQ=YEARLY;BYMONTH=2;BYMONTHDAY=31', 'FREQ=DAILY;INTERVAL=0'])(
  'ends, whatever a calendar repeats: %s',
  (rule) => {
    const event = `UID:x\nSUMMARY:X\nDTSTART:19700101T000000Z\nDTEND:19700101T000001Z\nRRULE:${rule}`
    // The processor's time: other programs may keep this one waiting.
    const began = process.cpuUsage()
    try {
      eventsIn(file(event), period('2026-03-20', '2026-04-08'))
    } catch {}
    const { user, system } = process.cpuUsage(began)
    expect((user + system) / 1000).toBeLessThan(3000)
  },
)

let service: TestService
let anna: Someone
beforeAll(async () => {
  service = await TestService.start()
  anna = await service.signIn('anna@example.com')
})
afterAll(() => service.close())

it('is given as a file on the page that the application opens', async () => {
  const stamp = (ms: number) => new Date(service.now() + ms).toISOString().replace(/[-:]|\.\d+/g, '')
  const soon = `UID:soon\nSUMMARY:Soon\nDTSTART:${stamp(3_600_000)}\nDTEND:${stamp(7_200_000)}`
  const { url } = await anna.call<CalendarConnect>('POST /v1/calendar/connect')
  const give = async (text: string) => {
    const form = new FormData()
    form.set('file', new File([text], 'Work.ics'))
    return (await fetch(url, { method: 'POST', body: form })).text()
  }
  expect(await (await fetch(url)).text()).toContain('type="file"')
  expect(await give('no calendar')).toContain('This file is no calendar')
  expect(await give(file(soon))).toContain('Your calendar is connected')
  expect(await give(file(soon))).toContain('This link has ended')

  expect(await anna.call<CalendarState>('GET /v1/calendar')).toMatchObject({
    connected: true,
    account: 'Work',
  })
  expect(await anna.call<CalendarEvents>('GET /v1/calendar/events')).toMatchObject({
    events: [{ id: 'soon' }],
  })
  expect(await anna.call<NextMeeting>('GET /v1/calendar/next')).toMatchObject({ event: { title: 'Soon' } })
  await anna.call('DELETE /v1/calendar')
  expect(await anna.call<CalendarState>('GET /v1/calendar')).toMatchObject({ connected: false, events: [] })
})
