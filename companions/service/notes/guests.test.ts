import type { CalendarEvent } from '@ravvel/contract/calendar'
import type { AttendeeSendState } from '@ravvel/contract/notes'
import { Database } from '@ravvel/database/sqlite'
import { afterAll, beforeAll, expect, it } from 'vitest'
import type { Someone } from '../accounts/testing'
import { Meetings } from './testing'

let meetings: Meetings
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

function calendarHas(events: Planned[]): void {
  const whole = events.map(({ with: who, ...it }) => ({
    allDay: false,
    attendees: [],
    attendeeDetails: [{ name: '', email: `${who}@example.com` }],
    ...it,
  }))
  const db = new Database(meetings.service.dataFile)
  const now = meetings.service.now()
  const values = [anna.id, 'Work', '', now, JSON.stringify(whole), now]
  db.run('INSERT OR REPLACE INTO calendar VALUES (?, ?, ?, ?, ?, ?)', ...values)
  db.close()
}

const TALK = ['Shall we begin?', '> We decided to launch in March.']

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
  const { id } = await meetings.written(anna, TALK, { title: 'Named afterwards' }, { title })
  const { recipients } = await anna.call<AttendeeSendState>(`GET /v1/notes/${id}/attendee-send`)
  expect(recipients).toEqual(to.map((name) => `${name}@example.com`))
})

it.each([
  ['said', '> We decided to launch in March.', '', 1],
  ['typed', '> ', 'Launch in March', 1],
  ['said or typed', '> ', ' ', 0],
])('goes only when something was %s', async (_what, line, typedNotes, count) => {
  calendarHas([event('Plans', 0, 30, 'tom')])
  const { id } = await meetings.written(anna, [line], { typedNotes })
  expect(await anna.call(`GET /v1/notes/${id}/attendee-send`)).toMatchObject({ count })
})
