/*
 * Works out the figures for one time range from two sources, the home view and the insights, which
 * may still be null. It is a pure function: each figure takes the view's count first and turns to
 * the insights only where that is allowed and the view has nothing.
 */
import type { HomeTimeRange } from '@ravvel/contract/home'
import { DEFAULT_TYPING_WPM } from '@ravvel/contract/home-counting'
import { formatDurationLabel } from '../../../shared/home/durations'
import { percentileForWpm } from '../../../shared/home/insights'
import type { HomeView, InsightsView } from '../../../shared/records/home'

/** What the panel tells beside the time saved; a zero isn't shown. */
export interface Statistics {
  words: number
  speed: number
  /** How many times faster than typing. */
  multiple: number
  percentile: string | null
  currentStreak: number
  bestStreak: number
  activeDays: number
  talking: string | null
  dictations: number
}

/** The view counts each range. What it couldn't measure comes from the insights, which know all time alone. */
export function statisticsOf(
  { stats, timeSaved, words }: HomeView,
  insights: InsightsView | null,
  range: HomeTimeRange,
): Statistics {
  const here = stats[range]
  const isAll = range === 'all'
  // Tells whether the view has any timing at all. If it has, speed and talking time come from the
  // view, even when they are zero for this range.
  const isTimed =
    stats.all.durationMs > 0 || stats.all.wpm > 0 || stats.week.durationMs > 0 || stats.month.durationMs > 0
  const speed = isTimed || !isAll ? here.wpm : (insights?.wpm ?? 0)
  const typing = timeSaved.typingWpm > 0 ? timeSaved.typingWpm : DEFAULT_TYPING_WPM
  // Rounded to one decimal: 130 against 40 is 3.25 and becomes 3.3. The floor of 0.1 keeps a very
  // slow speed from rounding to zero and so being hidden.
  const measured = Math.max(0.1, Math.round((speed / typing) * 10) / 10)
  // The insights' current streak counts only when the view knows no streak at all, so a broken
  // streak stays 0.
  const hasStreak = stats.currentStreakDays > 0 || stats.longestStreakDays > 0
  const currentStreak = hasStreak ? stats.currentStreakDays : (insights?.streakDays ?? 0)
  return {
    words: isAll && here.words === 0 ? Math.max(words, insights?.totalWords ?? 0) : here.words,
    speed,
    multiple: speed > 0 ? (isTimed ? measured : (insights?.speedMultiple ?? measured)) : 0,
    percentile: percentileForWpm(speed),
    currentStreak,
    bestStreak: Math.max(currentStreak, stats.longestStreakDays, insights?.longestStreakDays ?? 0),
    activeDays: here.activeDays,
    talking: formatDurationLabel(isTimed || !isAll ? here.durationMs : (insights?.totalDictationMs ?? 0)),
    dictations: isAll && here.dictationCount === 0 ? (insights?.dictationCount ?? 0) : here.dictationCount,
  }
}
