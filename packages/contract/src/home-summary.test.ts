/*
 * Pins the summary arithmetic, first in the helpers for dictation, listening and streaks, then in
 * one whole summary whose records fall into different windows.
 */
import { expect, it } from 'vitest'
import {
  computeHomeSummary,
  computeStreaks,
  dictationTimeSavedMs,
  wordsListenedForItem,
} from './home-summary'

/**
 * Noon UTC with no offset passed below, so moving by whole days stays clear of midnight.
 */
const NOW = Date.UTC(2026, 5, 15, 12)
const DAY = 86_400_000

// At the default 40 words a minute, 100 words take 150_000 ms to type, less 20_000 ms of talking.
it.each([
  [100, 20_000, undefined, 130_000],
  [100, 200_000, undefined, 0],
  [100, 0, 60, 100_000],
])('%d words said in %d ms save time beside typing', (words, ms, wpm, saved) => {
  expect(dictationTimeSavedMs(words, ms, wpm)).toBe(saved)
})

it.each([
  [2500, false, 500],
  [6000, false, 1000],
  [0, false, 0],
  [0, true, 1000],
])(
  'a text at %d of 5000 characters, finished: %s, was heard for %d words',
  (positionChars, finished, heard) => {
    expect(wordsListenedForItem({ wordCount: 1000, bodyUtf16Length: 5000, positionChars, finished })).toBe(
      heard,
    )
  },
)

// Today is missing from the second row, yet yesterday still carries the streak; day 8 alone is too
// old.
it.each([
  [[8, 9, 10], 3, 3],
  [[8, 9], 2, 2],
  [[8], 0, 1],
  [[], 0, 0],
  [[1, 2, 3, 9], 1, 3],
])('the days %j, today being the 10th', (days, current, longest) => {
  expect(computeStreaks(days, 10)).toEqual({ current, longest })
})

it('counts windows, keeps what a deleted dictation saved, and leaves tomorrow to all time', () => {
  const said = { wordCount: 100, durationMs: 20_000 }
  const summary = computeHomeSummary({
    nowMs: NOW,
    dictations: [
      { ...said, createdAt: NOW },
      { ...said, createdAt: NOW - 10 * DAY, deleted: true },
      { ...said, createdAt: NOW + DAY },
    ],
    notes: [
      { kind: 'meeting', writtenWords: 400, durationMs: 60_000, atMs: NOW - 20 * DAY },
      { kind: 'voice', atMs: NOW },
    ],
    listenItems: [{ wordsListened: 1000, listeningMs: 200_000, atMs: NOW }, { atMs: NOW }],
  })
  // Listening saves 1000 * 60_000 / 238 = 252_100 ms of reading less 200_000 ms heard. The deleted
  // dictation adds its 130_000 ms to month and all, tomorrow's to all alone.
  expect(summary.timeSaved).toMatchObject({
    week: { dictationMs: 130_000, listenMs: 52_100, notesMs: 0, totalMs: 182_100 },
    month: { dictationMs: 260_000, notesMs: 600_000 },
    all: { dictationMs: 390_000, totalMs: 390_000 + 52_100 + 600_000 },
    sinceMs: NOW - 20 * DAY,
  })
  // The deleted dictation is out of these counts; today and tomorrow make the 2 active days and
  // the streak of 2.
  expect(summary).toMatchObject({
    dictationCount: 2,
    stats: {
      week: { dictationCount: 1, wpm: 300, activeDays: 1 },
      all: { activeDays: 2 },
      longestStreakDays: 2,
    },
    notes: { meetingCount: 1, writtenWords: 400, quickNoteCount: 1 },
    listen: { articleCount: 1, savedCount: 2, listenedMs: 200_000 },
  })
})
