/*
 * Checks the counting rules against a table of calls with exact answers, picked where rounding,
 * clamping and fallbacks change the result. One loop runs the table, and a second test covers how
 * stored range texts are read.
 */
import { expect, test } from 'vitest'
import { parseHomeTimeRange } from './home'
import {
  clampSafeNumber,
  computeWpm,
  DAY_MS,
  effectiveListenRatePct,
  effectiveTypingWpm,
  estimateListenMs,
  listenTimeSavedMs,
  localDayNumber,
  MAX_SAFE_BIG,
  makeBreakdown,
  meetingNotesTimeSavedMs,
  toNonNegBigInt,
} from './home-counting'

const MAX = Number.MAX_SAFE_INTEGER

/**
 * Each row is a function, its arguments and its answer; the never[] parameters let functions of
 * different signatures share the table. Some rows straddle an edge: computeWpm(1n, 120_000n) gives
 * (60_000 + 60_000) / 120_000 = 1, and one millisecond more gives 0.
 */
const FIGURES: Array<[figure: (...args: never[]) => unknown, args: unknown[], answer: unknown]> = [
  [effectiveTypingWpm, [4.9], 40],
  [effectiveTypingWpm, [5.9], 5],
  [effectiveTypingWpm, [300.9], 300],
  [effectiveTypingWpm, [301], 40],
  [effectiveTypingWpm, ['80'], 40],
  [effectiveListenRatePct, [0], 100],
  [effectiveListenRatePct, [0.5], 80],
  [effectiveListenRatePct, [0.795], 80],
  [effectiveListenRatePct, [1.5], 150],
  [effectiveListenRatePct, [3.2], 300],
  [listenTimeSavedMs, [238, 0], 60_000],
  [listenTimeSavedMs, [238, 70_000], 0],
  [listenTimeSavedMs, [1, 0], 252],
  [estimateListenMs, [170, 2], 30_000],
  [estimateListenMs, [170, 10], 20_000],
  [meetingNotesTimeSavedMs, [40], 60_000],
  [toNonNegBigInt, [2 ** 60], MAX_SAFE_BIG],
  [toNonNegBigInt, [Number.POSITIVE_INFINITY], 0n],
  [toNonNegBigInt, [3.7], 3n],
  [toNonNegBigInt, [-5n], 0n],
  [clampSafeNumber, [2n ** 64n], MAX],
  [clampSafeNumber, [-1n], 0],
  [localDayNumber, [0], 0],
  [localDayNumber, [-1, 0], -1],
  [localDayNumber, [DAY_MS - 840 * 60_000, 900], 1],
  [localDayNumber, [90 * 60_000, -90.7], 0],
  [localDayNumber, [0, Number.NaN], 0],
  [computeWpm, [1n, 120_000n], 1],
  [computeWpm, [1n, 120_001n], 0],
  [computeWpm, [5n, 0n], 0],
  [makeBreakdown, [2n ** 60n, 2n ** 60n, 5n], { totalMs: MAX, dictationMs: MAX, listenMs: MAX, notesMs: 5 }],
]

test('counts alike on every device', () => {
  for (const [figure, args, answer] of FIGURES) {
    // args.join() writes big integers as plain text, where JSON.stringify would throw.
    expect(figure(...(args as never[])), `${figure.name}(${args.join()})`).toEqual(answer)
  }
})

// 'constructor' must read as all time; a lookup in a plain object would find an inherited property
// instead.
test.each([
  [' 7D ', 'week'],
  ['30days', 'month'],
  ['year', 'all'],
  ['constructor', 'all'],
  [null, 'all'],
] as const)('reads the range %j as %s', (stored, range) => {
  expect(parseHomeTimeRange(stored)).toBe(range)
})
