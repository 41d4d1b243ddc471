import type { CoreHomeSummary, CoreTimeSaved } from '@ravvel/contract/core-module'
import { type HomeSummaryResponse, type HomeWindowStats, parseHomeTimeRange } from '@ravvel/contract/home'
import {
  computeWpm,
  makeWindowStats,
  meetingNotesTimeSavedMs,
  toNonNegBigInt,
} from '@ravvel/contract/home-counting'

export const EMPTY_WINDOW_STATS: HomeWindowStats = makeWindowStats(0, 0n, 0n, 0)

/** The core module's summary, as the service answers it. */
export function coreHomeSummaryToResponse(core: CoreHomeSummary, nowMs: number): HomeSummaryResponse {
  const { week, month, allTime, sinceMs, typingWpm, listenRatePct, stats, ...rest } = core
  const { dictationCount, dictationWords: words, dictationDurationMs: durationMs } = core
  const wpm = computeWpm(toNonNegBigInt(words), toNonNegBigInt(durationMs))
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

const whole = (value: number | undefined): number => Math.max(0, Math.floor(value ?? 0))

/** What can be said without any summary: the saved time of the dictations, and what notes and Listen count. */
export function fallbackSummary(
  saved: CoreTimeSaved,
  notes: { done: number; durationMs: number; writtenWords: number; quickCount: number },
  listen: { listenedMs: number; wordsListened: number; articleCount?: number; savedCount?: number },
  now: number,
): HomeSummaryResponse {
  const add = (days: CoreTimeSaved['days'], field: 'savedMs' | 'dictations' | 'words') =>
    days.reduce((sum, day) => sum + whole(day[field]), 0)
  const week = whole(saved.last7DaysMs)
  const all = whole(saved.totalMs)
  const month = Math.min(all, Math.max(week, add(saved.days.slice(-30), 'savedMs')))
  const notesMs = meetingNotesTimeSavedMs(notes.writtenWords)
  const dictated = (ms: number) => ({ totalMs: ms, dictationMs: ms, listenMs: 0, notesMs: 0 })
  const stats = (days: CoreTimeSaved['days']): HomeWindowStats => ({
    dictationCount: add(days, 'dictations'),
    words: add(days, 'words'),
    durationMs: 0,
    wpm: 0,
    activeDays: days.filter((day) => day.dictations > 0 || day.words > 0).length,
  })
  const ever = stats(saved.days)
  const articleCount = whole(listen.articleCount ?? (listen.listenedMs >= 60_000 ? 1 : 0))
  return {
    timeSaved: {
      week: dictated(week),
      month: dictated(month),
      all: { ...dictated(all), notesMs, totalMs: all + notesMs },
      sinceMs: saved.sinceMs,
      typingWpm: 40,
      listenRate: 1,
    },
    notes: {
      meetingCount: whole(notes.done),
      meetingDurationMs: whole(notes.durationMs),
      writtenWords: whole(notes.writtenWords),
      quickNoteCount: whole(notes.quickCount),
    },
    listen: {
      listenedMs: whole(listen.listenedMs),
      wordsListened: whole(listen.wordsListened),
      articleCount,
      savedCount: Math.max(articleCount, whole(listen.savedCount)),
    },
    stats: {
      week: stats(saved.days.slice(-7)),
      month: stats(saved.days.slice(-30)),
      all: ever,
      currentStreakDays: whole(saved.streakDays),
      longestStreakDays: whole(saved.streakDays),
    },
    preferredRange: 'all',
    dictationCount: ever.dictationCount,
    dictationWords: ever.words,
    dictationDurationMs: 0,
    computedAt: now,
  }
}
