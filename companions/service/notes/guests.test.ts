/*
 * Checks to whom a meeting's notes are mailed, by recording talks through a running service and
 * asking its attendee-send route for the recipients. Calendars are written straight into the
 * service's database, as events made by hand or read from calendar text. The tests share one
 * service and the variable anna, whose calendar each case replaces before it records. The mails
 * are only planned here, and what is compared is the plan.
 */
import { randomUUID } from 'node:crypto'
import type { CalendarEvent } from '@ravvel/contract/calendar'
import type { AttendeeSendState } from '@ravvel/contract/notes'
import { Database } from '@ravvel/database/sqlite'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { randomRuns } from '../../../scripts/random-runs'
import type { Someone } from '../accounts/testing'
import { eventsIn } from '../calendar/events'
import { Meetings } from './testing'

let meetings: Meetings
/**
 * Whoever records at the moment: the random runs below put new accounts in her place, and the
 * tests after them go on with the last one.
 */
let anna: Someone

beforeAll(async () => {
  meetings = await Meetings.start()
  anna = await meetings.service.signIn('anna@example.com')
})
afterAll(() => meetings.service.close())

const MINUTE = 60_000

type Planned = Partial<CalendarEvent> & { with: string }

/** An event from so many minutes before now to so many after it. */
const event = (title: string, from: number, to: number, who: string, more = {}): Planned => ({
  title,
  startsAt: meetings.service.now() + from * MINUTE,
  endsAt: meetings.service.now() + to * MINUTE,
  with: who,
  ...more,
})

/**
 * What a case gives comes last and so wins over the defaults, as allDay does for the fair. The
 * empty name is stored as null, which makes the route report the address instead, and that is what
 * the cases expect.
 */
const calendarHas = (events: Planned[]): void =>
  keepEvents(
    events.map(({ with: who, ...it }) => ({
      allDay: false,
      attendees: [],
      attendeeDetails: [{ name: '', email: `${who}@example.com` }],
      ...it,
    })),
  )

/**
 * Writes through a connection of its own to the service's data file. The values go by position, so
 * they must follow the order of the table's columns.
 */
function keepEvents(events: object[]): void {
  const db = new Database(meetings.service.dataFile)
  const now = meetings.service.now()
  const values = [anna.id, 'Work', '', now, JSON.stringify(events), now]
  db.run('INSERT OR REPLACE INTO calendar VALUES (?, ?, ?, ?, ?, ?)', ...values)
  db.close()
}

/**
 * The line with “>” makes this a talk with others. Without one, as in “Remember the milk.” below,
 * nobody is mailed.
 */
const TALK = ['Shall we begin?', '> We decided to launch in March.']

// The events are functions because the table is built before beforeAll has started the service
// whose clock they need. Minutes count from now, when the talk begins. A title that fits an event
// under way decides first, even if that event was declined: then nobody gets the notes, though
// another event would fit the time. “One on one” from -30 to 1 and from 0 to 30 are both under way
// at 0, so neither is taken.
it.each<[why: string, title: string, events: () => Planned[], to: string[]]>([
  ['the guests of the event that has just begun', '', () => [event('Plans', -5, 25, 'tom')], ['tom']],
  ['the guests of the event that is about to begin', '', () => [event('Plans', 1, 30, 'tom')], ['tom']],
  [
    'the guests of the one that begins last',
    '',
    () => [event('Standup', -14, 16, 'eve'), event('Plans', 0, 30, 'tom')],
    ['tom'],
  ],
  [
    'the guests of the one whose title it has, however long that is on',
    'Workshop',
    () => [event('Workshop', -180, 60, 'eve'), event('Plans', 0, 30, 'tom')],
    ['eve'],
  ],
  [
    'the guests of its own event, when another was declined',
    'Call with a recruiter',
    () => [
      event('Salary review', 0, 30, 'boss', { selfDeclined: true }),
      event('Call with a recruiter', 0, 30, 'recruiter'),
    ],
    ['recruiter'],
  ],
  ['nobody, when it was declined', '', () => [event('Plans', 0, 30, 'boss', { selfDeclined: true })], []],
  [
    'nobody, when it has the title of one that was declined',
    'Salary review',
    () => [event('Salary review', 0, 30, 'boss', { selfDeclined: true }), event('Plans', 0, 30, 'tom')],
    [],
  ],
  ['nobody of a workshop that began long ago', 'A call', () => [event('Workshop', -180, 60, 'eve')], []],
  ['nobody of a whole day', '', () => [event('Fair', 0, 600, 'eve', { allDay: true })], []],
  ['nobody, when two begin together', '', () => [event('A', 0, 30, 'tom'), event('B', 0, 30, 'eve')], []],
  [
    'nobody, when two have its title',
    'One on one',
    () => [event('One on one', -30, 1, 'tom'), event('One on one', 0, 30, 'eve')],
    [],
  ],
])('goes to %s', async (_why, title, events, to) => {
  calendarHas(events())
  expect(await mailedAfter(title)).toEqual(to.map((name) => `${name}@example.com`))
})

/** Records a talk, and answers whom its notes go to. */
async function mailedAfter(title = '', talk = TALK, begun = {}): Promise<string[]> {
  // The talk begins with the title of the case and is finished under another that no event has, so
  // a match by title shows that the first one counts.
  const { id } = await meetings.written(anna, talk, { title: 'Named afterwards' }, { title, ...begun })
  const { recipients } = await anna.call<AttendeeSendState>(`GET /v1/notes/${id}/attendee-send`)
  return recipients
}

/**
 * She signs in with the first address. The second is known to be hers only where the calendar is
 * named after it.
 */
const [ANNA, AT_WORK] = ['anna@example.com', 'anna@acme.com']
const guest = (address: string, answer = 'ACCEPTED') => `ATTENDEE;PARTSTAT=${answer}:mailto:${address}`
const host = (address: string) => `ORGANIZER:mailto:${address}`

// The calendar's name decides what a refusal means. If it is her work address, the refusal from
// there is hers. If it is “Work”, it may be hers, and nobody is mailed either. Once her own
// address is among the guests, a refusal by Tom is only his, and he still gets the notes.
it.each<[who: string, calendar: string, people: string[], to: string[]]>([
  ['every guest but the person', 'Work', [guest(ANNA), guest('tom@x.org')], ['tom@x.org']],
  [
    '… whom the calendar is named after',
    'Anna@acme.com',
    [guest(AT_WORK), guest('tom@x.org')],
    ['tom@x.org'],
  ],
  [
    'nobody whom the person has declined',
    'Anna@acme.com',
    [guest(AT_WORK, 'DECLINED'), guest('boss@x.org')],
    [],
  ],
  ['… or may have declined', 'Work', [guest(AT_WORK, 'DECLINED'), guest('boss@x.org')], []],
  ['a guest who has declined', 'Work', [guest(ANNA), guest('tom@x.org', 'DECLINED')], ['tom@x.org']],
  ['… also when the person is the host', 'Work', [host(ANNA), guest('tom@x.org', 'DECLINED')], ['tom@x.org']],
  ['the host, who invited the person', 'Work', [host('tom@x.org'), guest(ANNA)], ['tom@x.org']],
  ['no host who may be the person', 'Work', [host(AT_WORK), guest('tom@x.org')], ['tom@x.org']],
  [
    'no calendar',
    'Work',
    [host('c1@group.calendar.google.com'), guest(ANNA), guest('tom@x.org')],
    ['tom@x.org'],
  ],
])('goes to %s', async (_who, name, people, to) => {
  const now = meetings.service.now()
  // Gives the compact form that calendar files use: 03:04:05.678 becomes 030405. The lost fraction
  // puts the start up to a second before now, well within the window of a minute on either side.
  const stamp = (at: number) => new Date(at).toISOString().replace(/[-:]|\.\d+/g, '')
  const times = [`DTSTART:${stamp(now)}`, `DTEND:${stamp(now + 30 * MINUTE)}`]
  const event = ['BEGIN:VEVENT', 'UID:review', 'SUMMARY:Review', ...times, ...people, 'END:VEVENT']
  const file = ['BEGIN:VCALENDAR', `X-WR-CALNAME:${name}`, ...event, 'END:VCALENDAR'].join('\r\n')
  keepEvents(eventsIn(file, { from: now - MINUTE, to: now + MINUTE, own: [ANNA] }))
  expect(await mailedAfter()).toEqual(to)
})

it('goes to the guests of an event once, unless a talk bears its title', async () => {
  await randomRuns(4, async (chance) => {
    // A new account for each run, since earlier talks of the same person would count as having
    // been the event.
    anna = await meetings.service.signIn(`anna-${randomUUID()}@example.com`)
    // Starts lie 90 to 50 minutes back and lengths are 10 to 40 minutes, so the events often
    // overlap or leave gaps.
    const events = ['A', 'B', 'C'].map((title) => {
      const start = chance.between(-90, -50)
      return event(title, start, start + chance.between(10, 40), title)
    })
    calendarHas(events)
    let story = events.map(({ title, startsAt }) => `${title} at ${startsAt}`).join()
    const mailed: string[] = []
    // The talks are recorded in the order in which they begin, as the service looks only at
    // earlier ones to tell whether an event has had its talk.
    for (let minute = -95; minute < -30; minute += chance.between(1, 12)) {
      const title = chance.pick(['', '', '', 'A', 'B', 'C'])
      const talk = chance.pick([TALK, TALK, TALK, ['Remember the milk.']])
      const to = await mailedAfter(title, talk, { startedAt: meetings.service.now() + minute * MINUTE })
      story += `; “${title}” at ${minute} to ${to}`
      // Compares the very array that was picked, not its words. Talks with a title are left out of
      // the list, because they may rightly mail the same guests again.
      if (talk !== TALK) expect(to, story).toEqual([])
      else if (!title) mailed.push(...to)
    }
    expect(mailed, story).toEqual([...new Set(mailed)])
  })
})

it('goes to nobody once it is called off, even before the meeting is over', async () => {
  calendarHas([event('Plans', 0, 30, 'tom')])
  const id = await meetings.record(anna, TALK)
  // Leaves a cancelled row before any mail is planned. Finishing then finds that row and plans
  // none.
  await anna.call(`POST /v1/notes/${id}/attendee-send/cancel`)
  const body = { chunkCount: TALK.length, typedNotes: '', endedAt: meetings.service.now() }
  await anna.call(`POST /v1/notes/${id}/finish`, body)
  expect(await anna.call(`GET /v1/notes/${id}/attendee-send`)).toMatchObject({
    status: 'cancelled',
    count: 0,
  })
})

// A bare “>” is sound from the other side without words: the talk still counts as one with others,
// but its transcript is empty. A typed blank is trimmed away, so the last case has nothing to
// send.
it.each([
  ['said', '> We decided to launch in March.', '', 1],
  ['typed', '> ', 'Launch in March', 1],
  ['said or typed', '> ', ' ', 0],
])('goes only when something was %s', async (_what, line, typedNotes, count) => {
  calendarHas([event('Plans', 0, 30, 'tom')])
  const { id } = await meetings.written(anna, [line], { typedNotes })
  expect(await anna.call(`GET /v1/notes/${id}/attendee-send`)).toMatchObject({ count })
})
