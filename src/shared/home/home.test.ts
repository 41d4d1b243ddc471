/*
 * Tables of inputs and expected results pin down the home page's calculations: durations,
 * greeting, milestones, the one timely thing, resuming, shares, categories and insights. The
 * functions that depend on the time get it as an argument, and the tests pass one fixed local
 * time, so the day of the run doesn't matter. The expected labels are English, so the English
 * locale has to be active.
 */
import { expect, it } from 'vitest'
import { allocatePercentages, classifyDictation } from './categories'
import { formatDurationLabel, formatHomeDuration, savedFigure } from './durations'
import { firstName, habitGrid } from './home-view'
import { computeInsights, computeLongestStreak } from './insights'
import { homeResume, milestoneReached, nextThing } from './next-thing'

const HOUR = 3_600_000
const MINUTE = 60_000
/**
 * Months count from 0, so this is 17 June 2026, 14:00 local time. It has to stay a Wednesday,
 * because the two grid tests expect three days of the week to lie ahead.
 */
const NOW = new Date(2026, 5, 17, 14).getTime()
const NO_DAYS = { totalMs: 0, sinceMs: null, last7DaysMs: 0, streakDays: 0, days: [] }

it.each([
  [59_999, null, undefined],
  [60_000, '1', 'minute saved'],
  [9_540_000, '2 hr 39 min', 'saved'],
  [7_200_000, '2', 'hours saved'],
  [450_000_000, '125', 'hours saved'],
])('%d ms saved are shown as %s %s', (ms, n, unit) => {
  // Below a full minute there is no figure at all. 9,540,000 ms are 159 minutes, hence 2 hr 39
  // min; whole hours move the word "hours" into the unit instead.
  expect(savedFigure(ms)).toEqual(n === null ? null : expect.objectContaining({ n, unit }))
})

it.each([
  [59_999, null, '1 min'],
  [360_000, '6 min', '6 min'],
  [34_440_000, '9 h 34 min', '9 hr 34 min'],
  [36_000_000, '10 h', '10 hr'],
  [4_500_000_000, '1,250 h', '1,250 hr'],
])('%d ms are "%s", or "%s" on a card', (ms, long, label) => {
  expect(formatHomeDuration(ms)).toBe(long)
  if (ms >= MINUTE) expect(formatDurationLabel(ms)).toBe(label)
})

it.each([
  ['Jo Smith', null, 'Jo'],
  ['  ', 'jo.smith@example.com', 'Jo'],
  [null, '3d@example.com', null],
])('%s with the address %s is greeted as %s', (name, email, first) => {
  // A blank name falls back to the part of the address before the first dot, with a capital; a
  // part such as "3d" greets nobody.
  expect(firstName(name, email)).toBe(first)
})

it.each([
  [9.99, 0],
  [39.9, 10],
  [40, 40],
  [119, 80],
])('%d saved hours reach the milestone of %d', (hours, milestone) => {
  // Below 40 hours the only step is 10, so 39.9 still gives 10. From there on whole weeks of 40
  // count: 119 holds two of them, which makes 80.
  expect(milestoneReached(hours * HOUR)).toBe(milestone)
})

it('puts a meeting before fresh notes, these before a milestone, and that before an empty dictionary', () => {
  // Both arguments are minutes: the start relative to NOW, negative for the past, and the length.
  const at = (minutes: number, length = 30) => ({
    id: 'm',
    title: 'Plans',
    startsAt: NOW + minutes * MINUTE,
    endsAt: NOW + (minutes + length) * MINUTE,
    allDay: false,
    attendees: [],
  })
  // Every kind of thing is due at once here, so each step below takes away the winner and shows
  // what comes next.
  const all = {
    now: NOW,
    meeting: at(15),
    readyNote: { id: 'n', title: 'Yesterday' },
    totalSavedMs: 10 * HOUR,
    milestoneSeen: 0,
    wordsInLibrary: 0,
  }
  expect(nextThing(all)).toMatchObject({ kind: 'meeting', now: 'in 15 min' })
  // Began an hour ago and lasts 65 minutes, so it still runs for five.
  expect(nextThing({ ...all, meeting: at(-60, 65) })).toMatchObject({ kind: 'meeting', now: 'now' })
  // One minute too early, over for half an hour, and no meeting: each gives way to the notes.
  for (const meeting of [at(16), at(-60, 30), null])
    expect(nextThing({ ...all, meeting })?.kind).toBe('notes')
  const later = { ...all, meeting: null, readyNote: null }
  expect(nextThing(later)?.kind).toBe('milestone')
  // Ten hours were reached but also seen, and only a larger milestone is shown again.
  expect(nextThing({ ...later, milestoneSeen: 10 })?.kind).toBe('names')
  expect(nextThing({ ...later, milestoneSeen: 10, wordsInLibrary: 1 })).toBeNull()
})

it.each([
  [0.24, 0, null],
  [0.25, 0, 'Under a minute left'],
  [0.6, 0, '1 min left'],
  [5, -120, null],
  [5, 4, '5 min left'],
  [5, 6, null],
  [600, 0, '10 h left'],
])('%d minutes left, played %d minutes from now: %s', (leftMinutes, minutes, left) => {
  const item = { id: 'a', title: 'A', leftMinutes, updatedAt: NOW + minutes * MINUTE, progress: 0.5 }
  // Played a minute ago with two minutes left, so it always qualifies. It comes second and shows
  // only when the item before it is refused, as at exactly two hours ago or six minutes ahead of
  // the clock.
  const earlier = { ...item, leftMinutes: 2, updatedAt: NOW - MINUTE }
  expect(homeResume([item], NOW)?.left ?? null).toBe(left)
  expect(homeResume([item, earlier], NOW)?.left).toBe(left ?? '2 min left')
})

it('draws the days of this week up to today, a Wednesday', () => {
  const days = [1, 2, 3].map((level) => ({ dayStartMs: 0, dictations: 1, words: 1, savedMs: 0, level }))
  const grid = habitGrid({ ...NO_DAYS, days }, NOW)
  expect(grid.weeks).toHaveLength(27)
  // Weeks start on Sunday, which has no record and so level 0; the three recorded days end today,
  // and the days to come are null.
  expect(grid.weeks[26]!.days).toEqual([0, 1, 2, 3, null, null, null])
  expect(grid.weeks.some(({ month }) => month === 'Jun')).toBe(true)
})

it.each([
  [
    [1, 1, 1],
    [34, 33, 33],
  ],
  [
    [199, 1],
    [99, 1],
  ],
  [
    [997, 1, 1, 1],
    [97, 1, 1, 1],
  ],
  [
    [1, 1, 1, 1, 1, 1],
    [17, 17, 17, 17, 16, 16],
  ],
  [
    [2, 1],
    [67, 33],
  ],
])('%j are %j percent', (counts, shares) => {
  // The shares add up to 100, and a small count still gets 1: three counts of 1 in 1,000 take 1
  // each, which leaves 97 for the large one.
  expect(allocatePercentages(counts)).toEqual(shares)
})

it.each([
  [{ appName: 'Notion' }, 'work'],
  [{ appName: 'Notes', appBundleId: 'com.apple.Notes' }, 'docs'],
  [{ appName: 'Visual Studio Code' }, 'ai'],
  [{ appName: 'Wordle' }, 'other'],
  [{ styleKind: 'code' }, 'ai'],
  [{}, 'other'],
])('a dictation into %j is for %s', (into, category) => {
  // A style alone is enough when no application is named.
  expect(classifyDictation(into)).toBe(category)
})

it('tells speed, shares and applications from sums', () => {
  const sum = { styleKind: null, durationMs: 0, timedWords: 0, timedMs: 0, words: 0 }
  const sums = [
    {
      ...sum,
      appName: 'Mail',
      appBundleId: 'com.apple.mail',
      dictations: 7,
      timedWords: 60,
      timedMs: 20_000,
    },
    { ...sum, appName: null, appBundleId: '', dictations: 3, words: 160_000, durationMs: 30_400 },
  ]
  const view = computeInsights({ now: NOW, saved: NO_DAYS, sums, dictionaryCount: 2, hasPhone: true })
  // 60 timed words in 20 seconds are 180 a minute, more than a full gauge. The second sum has no
  // application, so its 3 of 10 dictations count as mobile and it adds nothing to the applications
  // used.
  expect(view).toMatchObject({
    wpm: 180,
    speedMultiple: 4.5,
    gaugeRatio: 1,
    topPercentile: 'Top 0.2%',
    milestoneText: "You've written an entire trilogy!",
    mobileSharePct: 30,
    desktopSharePct: 70,
    totalAppsUsed: 1,
    totalDictationLabel: '30 sec',
  })
  expect(view.weeks[17]!.days.map(({ future }) => future)).toEqual([
    false,
    false,
    false,
    false,
    true,
    true,
    true,
  ])
})

it('counts a night on which the clocks change as one day, and two days as a gap', () => {
  const at = (hours: number, words = 1) => ({
    dayStartMs: hours * HOUR,
    dictations: words,
    words,
    savedMs: 0,
    level: 0,
  })
  expect(computeLongestStreak([at(0), at(23), at(47)], 0)).toBe(3)
  expect(computeLongestStreak([at(0), at(24), at(72)], 0)).toBe(2)
  expect(computeLongestStreak([at(0), at(24, 0), at(48)], 0)).toBe(1)
})
