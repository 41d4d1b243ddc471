/*
 * Checks how transcript lines become turns and how an invitation becomes a one-line brief, a full
 * agenda and a calendar colour. The brief cases feed partial meetings through `meetingBrief` and
 * join its parts into one string, so wording and bold names are compared together. Expected
 * sentences are in English.
 */
import type { TranscriptLine } from '@ravvel/contract/notes'
import { expect, it } from 'vitest'
import type { DetectedMeeting } from '../records/meeting'
import { agendaOf, calendarColor, meetingBrief } from './brief'
import { mergeTurns } from './turns'

/**
 * Each line lasts one second, so the pause between two lines is the difference of their starts
 * less 1000.
 */
const line = (speaker: 'You' | 'Them', startMs: number, text: string, voice?: string) =>
  ({ speaker, startMs, endMs: startMs + 1000, text, chunk: 0, ...(voice && { voice }) }) as TranscriptLine

it('reads as turns: one for each speaker, until they pause for two seconds', () => {
  // Given out of order. For s1 the pauses are 3999 − 2000 = 1999 ms, which still joins, and 6999 −
  // 4999 = 2000 ms, which starts a new turn.
  const lines = [
    line('Them', 3999, 'is ours.', 's1'),
    line('Them', 1000, ' The date', 's1'),
    line('Them', 6999, 'Good.', 's1'),
    line('Them', 7100, 'Fine.', 's2'),
    line('You', 7200, 'Yes.'),
  ]
  expect(mergeTurns(lines).map(({ text }) => text)).toEqual(['The date is ours.', 'Good.', 'Fine.', 'Yes.'])
})

const people = (...names: string[]) => ({ attendees: names })
/**
 * The paragraph tags put "Join Zoom Meeting" on a line of its own, and the text is cut there, so
 * the second "Ana" must not show up. The address shrinks to its site but keeps the full stop.
 */
const ZOOM = 'Ana brings samples.<br>See https://x.org/a?b=1.<p>Join Zoom Meeting</p>Ana dials in'

it.each<[Partial<DetectedMeeting>, string | null]>([
  [{ ...people('Ana'), description: ZOOM }, '*Ana* brings samples. See x.org.'],
  [{ ...people('Ana', 'Ben'), description: '<a>https://x.org/j</a>' }, 'With *Ana* and *Ben*.'],
  [people('Ana', 'Ben', 'Cleo', 'Dan', 'Eve'), 'With *Ana*, *Ben*, *Cleo* and 2 more.'],
  [
    {
      attendeeDetails: [
        { name: 'Me', org: 'Mine', self: true },
        { name: 'Ana', org: 'Fernhill' },
      ],
      location: 'Room 2',
    },
    'With *Ana* at *Fernhill* · Room 2.',
  ],
  [{ location: 'https://x.org' }, null],
  [{ isImpromptu: true }, 'Active call detected in *Zoom*. Open Ravvel to record and transcribe live.'],
])('tells what a meeting is about', (given, expected) => {
  const meeting = { appName: 'Zoom', isImpromptu: false, ...given } as DetectedMeeting
  const brief = meetingBrief(meeting)?.map(({ text, isBold }) => (isBold ? `*${text}*` : text))
  expect(brief?.join('') ?? null).toBe(expected)
})

it('shows an agenda as long as it is, with its lines and addresses', () => {
  // Thirty points run far beyond the 220 characters at which a brief is cut.
  const points = Array.from({ length: 30 }, (_, at) => `${at + 1}. See https://x.org/${at}?b=1`)
  const plan = '<a target="_blank" href="https://x.org/plan?a=1&amp;b=2">The plan</a>'
  const description = `<b>Agenda</b><br><br><br>${plan}<br>${points.join('<br>')}<p>Join Zoom Meeting</p>https://zoom.us/j/1`
  expect(agendaOf(description)).toBe(
    ['Agenda', '', 'The plan https://x.org/plan?a=1&b=2', ...points].join('\n'),
  )
})

// #8e24aa has a hue of about 287, inside the replaced range of 230 to 325; #f80 is about 32 and
// keeps its short form.
it.each([
  ['#0B8043', '#0B8043'],
  ['#f80', '#f80'],
  ['#8e24aa', '#0ea5e9'],
  ['purple', '#0ea5e9'],
  [null, '#0ea5e9'],
])('draws a calendar’s colour %s as %s', (given, expected) => {
  expect(calendarColor(given)).toBe(expected)
})
