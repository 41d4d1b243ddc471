import * as z from 'zod'
import { count, record } from './values'

/** The synced setting that holds the person's Home range, as JSON text. */
export const HOME_TIME_RANGE_SETTING_KEY = 'home_time_range'

/** The last 7 days, the last 30 days, or all time. */
export const HomeTimeRange = z.enum(['week', 'month', 'all'])
export type HomeTimeRange = z.infer<typeof HomeTimeRange>

/** The time saved by dictating, listening, and notes that were written up. */
export const TimeSavedBreakdown = record(() => ({
  totalMs: count,
  dictationMs: count,
  listenMs: count,
  notesMs: count,
}))
export type TimeSavedBreakdown = z.infer<typeof TimeSavedBreakdown>

export const HomeTimeSavedWindows = record(() => ({
  week: TimeSavedBreakdown,
  month: TimeSavedBreakdown,
  all: TimeSavedBreakdown,
  /** When the earliest counted item began; null when nothing counts yet. */
  sinceMs: z.int().nullable(),
  /** The speeds that the figures assume. */
  typingWpm: z.int().min(5).max(300),
  listenRate: z.number().min(0.8).max(3),
}))
export type HomeTimeSavedWindows = z.infer<typeof HomeTimeSavedWindows>

export const HomeNotesSummary = record(() => ({
  meetingCount: count,
  meetingDurationMs: count,
  writtenWords: count,
  quickNoteCount: count,
}))
export type HomeNotesSummary = z.infer<typeof HomeNotesSummary>

export const HomeListenSummary = record(() => ({
  listenedMs: count,
  wordsListened: count,
  /** Items of which at least one word was heard. */
  articleCount: count,
  savedCount: count,
}))
export type HomeListenSummary = z.infer<typeof HomeListenSummary>

/** The dictations of one window. */
export const HomeWindowStats = record(() => ({
  dictationCount: count,
  words: count,
  durationMs: count,
  wpm: count,
  activeDays: count,
}))
export type HomeWindowStats = z.infer<typeof HomeWindowStats>

export const HomeStatsWindows = record(() => ({
  week: HomeWindowStats,
  month: HomeWindowStats,
  all: HomeWindowStats,
  /** Active days in a row up to today, or yesterday. */
  currentStreakDays: count,
  longestStreakDays: count,
}))
export type HomeStatsWindows = z.infer<typeof HomeStatsWindows>

export const SetHomeTimeRangeRequest = record(() => ({ range: HomeTimeRange }))
export type SetHomeTimeRangeRequest = z.infer<typeof SetHomeTimeRangeRequest>

export const HomeSummaryResponse = record(() => ({
  timeSaved: HomeTimeSavedWindows,
  notes: HomeNotesSummary,
  listen: HomeListenSummary,
  stats: HomeStatsWindows,
  preferredRange: HomeTimeRange,
  dictationCount: count,
  dictationWords: count,
  dictationDurationMs: count,
  computedAt: z.int(),
}))
export type HomeSummaryResponse = z.infer<typeof HomeSummaryResponse>

export function hasHomeActivity(home: HomeSummaryResponse): boolean {
  return (
    home.dictationCount > 0 ||
    home.timeSaved.all.totalMs > 0 ||
    home.notes.meetingCount > 0 ||
    home.listen.articleCount > 0
  )
}

const RANGE_NAMES = new Map<string, HomeTimeRange>([
  ['week', 'week'],
  ['7d', 'week'],
  ['7days', 'week'],
  ['month', 'month'],
  ['30d', 'month'],
  ['30days', 'month'],
])

/** The range that a stored text names; all time when it names none. */
export function parseHomeTimeRange(stored: string | null | undefined): HomeTimeRange {
  return RANGE_NAMES.get((stored ?? '').trim().toLowerCase()) ?? 'all'
}
