/*
 * Turns plain dictations and notes into the three shapes that Home and its insights read: time
 * saved with a grid of days, one row of sums per dictation, and a home summary. Each is worked out
 * afresh from the arguments and the computer's time zone, and nothing is kept between calls. Word
 * counts go through one function, so that the three agree on them.
 */
import type { CoreTimeSaved, DictationSums } from '@ravvel/contract/core-module'
import type { HomeSummaryResponse } from '@ravvel/contract/home'
import { DAY_MS, localDayNumber, MINUTE_MS } from '@ravvel/contract/home-counting'
import { computeHomeSummary, computeStreaks, dictationTimeSavedMs } from '@ravvel/contract/home-summary'
import { countWords, countWrittenNoteWords } from '@ravvel/contract/words'
import type { HistoryItem } from '../../shared/records/history'
import type { LocalNote } from '../../shared/records/notes'

// The core module counts what it keeps. While it is away, the same figures come from the plain History and the notes.

const GRID_DAYS = 731
/**
 * A shorter dictation still counts its words, but stays out of the timed figures.
 */
const LEAST_TIMED_MS = 500
/** How many words a day needs for each activity level above 0. */
const LEVELS = [1, 100, 500, 1500]

/**
 * An empty formatted text falls back to the raw one, as does a missing one.
 */
const wordsOf = ({ formatted, raw }: HistoryItem): number => countWords(formatted || raw)

const savingOf = (item: HistoryItem): number => dictationTimeSavedMs(wordsOf(item), item.durationMs)

/** The offset of the computer's own time zone, positive east of UTC. */
export const utcOffsetMinutes = (now: number): number => -new Date(now).getTimezoneOffset()

/**
 * The total and the first date cover all items passed in, even those older than the grid; the days
 * and the last seven come from the grid alone.
 */
export function timeSavedOf(items: readonly HistoryItem[], now: number): CoreTimeSaved {
  const offset = utcOffsetMinutes(now)
  const today = localDayNumber(now, offset)
  const byDay = new Map<number, HistoryItem[]>()
  for (const item of items) {
    const day = localDayNumber(item.createdAt, offset)
    const others = byDay.get(day)
    if (others) others.push(item)
    else byDay.set(day, [item])
  }
  const add = (some: readonly HistoryItem[], figure: (item: HistoryItem) => number) =>
    some.reduce((sum, item) => sum + figure(item), 0)
  // Runs from the oldest day to today: index 0 is today - 730 and index 730 is today, an order
  // that slice(-7) below relies on. A day without dictations still gets a row of zeros. The level
  // is the number of thresholds reached: 120 words pass 1 and 100, which gives level 2.
  const days = Array.from({ length: GRID_DAYS }, (_, index) => {
    const number = today - GRID_DAYS + 1 + index
    const some = byDay.get(number) ?? []
    const words = add(some, wordsOf)
    return {
      dayStartMs: number * DAY_MS - offset * MINUTE_MS,
      dictations: some.length,
      words,
      savedMs: add(some, savingOf),
      level: LEVELS.filter((least) => words >= least).length,
    }
  })
  return {
    totalMs: add(items, savingOf),
    sinceMs: items.reduce<number | null>(
      (first, { createdAt }) => Math.min(first ?? createdAt, createdAt),
      null,
    ),
    last7DaysMs: days.slice(-7).reduce((sum, { savedMs }) => sum + savedMs, 0),
    streakDays: computeStreaks(byDay.keys(), today).current,
    days,
  }
}

/**
 * Rows are not grouped by application. The timed words and the timed length become zero together,
 * so a rate taken from them compares the same dictations: 3 words in 400 ms add 3 to words and
 * nothing to either timed figure.
 */
export function sumsOf(items: readonly HistoryItem[]): DictationSums[] {
  return items.map((item) => {
    const words = wordsOf(item)
    const isTimed = item.durationMs >= LEAST_TIMED_MS && words > 0
    return {
      appName: item.appName ?? null,
      appBundleId: item.appBundleId ?? null,
      styleKind: item.styleKind ?? null,
      dictations: 1,
      words,
      durationMs: item.durationMs,
      timedWords: isTimed ? words : 0,
      timedMs: isTimed ? item.durationMs : 0,
    }
  })
}

export function summaryOf(
  items: readonly HistoryItem[],
  notes: readonly LocalNote[],
  listenRate: number,
  now: number,
): HomeSummaryResponse {
  // Only finished notes count. A note lasts from start to end when the end is later than the
  // start; with no end, or one at the same moment, recordedMs stands in. Notes without enhanced
  // lines count the words of an empty text.
  return computeHomeSummary({
    nowMs: now,
    utcOffsetMinutes: utcOffsetMinutes(now),
    listenRate,
    dictations: items.map((item) => ({
      createdAt: item.createdAt,
      wordCount: wordsOf(item),
      durationMs: item.durationMs,
    })),
    notes: notes
      .filter(({ status }) => status === 'done')
      .map(({ kind, startedAt, endedAt, recordedMs, enhancedLines }) => ({
        kind,
        writtenWords: countWrittenNoteWords((enhancedLines ?? []).map(({ text }) => text).join('\n')),
        durationMs: endedAt !== null && endedAt > startedAt ? endedAt - startedAt : recordedMs,
        atMs: endedAt ?? startedAt,
        startedAtMs: startedAt,
      })),
    listenItems: [],
  })
}
