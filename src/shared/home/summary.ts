/*
 * Reshapes the core module's summary into the service's response: the time fields are grouped,
 * missing statistics are filled in, and the remaining fields pass through as they are.
 */
import type { CoreHomeSummary } from '@ravvel/contract/core-module'
import { type HomeSummaryResponse, type HomeWindowStats, parseHomeTimeRange } from '@ravvel/contract/home'
import { computeWpm, makeWindowStats, toNonNegBigInt } from '@ravvel/contract/home-counting'

/**
 * Week and month can both point to this one object, so it must not be changed in place.
 */
const EMPTY_WINDOW_STATS: HomeWindowStats = makeWindowStats(0, 0n, 0n, 0)

/** The core module's summary, as the service answers it. */
export function coreHomeSummaryToResponse(core: CoreHomeSummary, nowMs: number): HomeSummaryResponse {
  // A field named here no longer passes through `rest`; any other field of the core's summary
  // reaches the response under its own name.
  const { week, month, allTime, sinceMs, typingWpm, listenRatePct, stats, ...rest } = core
  const { dictationCount, dictationWords: words, dictationDurationMs: durationMs } = core
  const wpm = computeWpm(toNonNegBigInt(words), toNonNegBigInt(durationMs))
  // The rate turns from percent into a factor, 150 into 1.5. Without statistics only the all-time
  // window can be filled from the core's totals.
  return {
    ...rest,
    timeSaved: {
      week,
      month,
      all: allTime,
      sinceMs: sinceMs ?? null,
      typingWpm,
      listenRate: listenRatePct / 100,
    },
    stats: stats
      ? {
          week: stats.week,
          month: stats.month,
          all: stats.allTime,
          currentStreakDays: stats.currentStreakDays,
          longestStreakDays: stats.longestStreakDays,
        }
      : {
          week: EMPTY_WINDOW_STATS,
          month: EMPTY_WINDOW_STATS,
          all: { dictationCount, words, durationMs, wpm, activeDays: 0 },
          currentStreakDays: 0,
          longestStreakDays: 0,
        },
    preferredRange: parseHomeTimeRange(core.preferredRange),
    computedAt: Math.floor(nowMs),
  }
}
