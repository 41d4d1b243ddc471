/*
 * Turns the saved time by day and the dictation sums by application into the figures of the
 * insights view. computeInsights adds up both sources and hands the totals to small pure helpers
 * for speed, rank, milestone, categories, streak and heatmap. The sums cover only the newest
 * dictations and the days are a separate record, so where both count the same thing the larger
 * total wins. Nothing is kept between calls, and the current time comes in with the input.
 */
import type { CoreTimeSaved, DictationSums } from '@ravvel/contract/core-module'
import { DEFAULT_TYPING_WPM } from '@ravvel/contract/home-counting'
import { localeTag, t } from '../i18n'
import type { HeatmapWeek, InsightsCategoryId, InsightsView } from '../records/home'
import { calendarGrid } from './calendar-grid'
import { categoriesOf, classifyDictation } from './categories'
import { compactSaved, formatDurationLabel, pulseLine, savedFigure } from './durations'

/**
 * The gauge is full from this speed on; 80 words a minute fill half of it.
 */
const FULL_GAUGE_WPM = 160
const HEATMAP_WEEKS = 18
/** Longer than a day with a change of clocks, shorter than two days. */
const NEXT_DAY_MS = 1.6 * 86_400_000

export interface InsightsInput {
  now: number
  saved: CoreTimeSaved
  /** The newest dictations, added up by application and style. */
  sums: readonly DictationSums[]
  dictionaryCount: number
  /**
   * Without a phone the mobile share is 0, whatever the sums hold.
   */
  hasPhone: boolean
}

export function computeInsights({
  now,
  saved,
  sums,
  dictionaryCount,
  hasPhone,
}: InsightsInput): InsightsView {
  const add = (field: 'dictations' | 'words' | 'durationMs' | 'timedWords' | 'timedMs') =>
    sums.reduce((total, it) => total + it[field], 0)
  // A negative count in one day is taken as 0, so that it can't reduce the other days.
  const addDays = (field: 'dictations' | 'words') =>
    saved.days.reduce((total, day) => total + Math.max(0, day[field]), 0)
  // Words and time are added up before dividing, so a long dictation weighs more than a short one.
  const wpm = speakingSpeed(add('timedWords'), add('timedMs'))
  const totalWords = Math.max(addDays('words'), add('words'))
  const totalDictationMs = add('durationMs')
  const counted = add('dictations')
  // Imported dictations are taken off here but stay in `counted`, so they end up in the desktop
  // share: 3 mobile of 10 with 1 imported make 20%.
  const mobile = sums.filter(isMobile).reduce((total, it) => total + it.dictations - (it.imported ?? 0), 0)
  const mobileSharePct = hasPhone && counted > 0 ? Math.round((mobile / counted) * 100) : 0
  const active = saved.days.filter(isActive)
  const streakDays = Math.max(0, saved.streakDays)
  const figure = savedFigure(saved.totalMs)
  const compact = compactSaved(saved.totalMs)
  // A gauge of 0 means that no speed was measured; 20 words a minute already give 0.125, and 180
  // are capped at 1. The desktop share is what the mobile one leaves, so the two always make 100.
  // Active days are never fewer than the streak, even if the list of days is shorter.
  return {
    wpm,
    speedMultiple: Math.round((wpm / DEFAULT_TYPING_WPM) * 10) / 10,
    topPercentile: percentileForWpm(wpm),
    gaugeRatio: wpm && Math.min(1, Math.max(0.12, wpm / FULL_GAUGE_WPM)),
    totalWords,
    milestoneText: milestoneForWords(totalWords),
    desktopSharePct: 100 - mobileSharePct,
    mobileSharePct,
    hasPhone,
    saved: figure && compact ? { ...figure, compact, pulse: pulseLine(saved.last7DaysMs) } : null,
    totalDictationMs,
    totalDictationLabel: formatDurationLabel(totalDictationMs),
    dictionaryCount: Math.max(0, Math.floor(dictionaryCount)),
    dictationCount: Math.max(counted, addDays('dictations')),
    categories: categoriesOf(countsByCategory(sums)),
    totalAppsUsed: new Set(sums.map(appOf).filter(Boolean)).size,
    streakDays,
    longestStreakDays: computeLongestStreak(saved.days, streakDays),
    activeDays: Math.max(active.length, streakDays),
    weeks: buildHeatmap(saved, now),
  }
}

/**
 * Gives 0 for "not measured" when there are no words or less than half a second. Otherwise the
 * speed is kept within 20 and 260: 10 words in 500 ms would be 1,200 and become 260.
 */
function speakingSpeed(words: number, ms: number): number {
  if (ms < 500 || words <= 0) return 0
  return Math.min(260, Math.max(20, Math.round((words * 60_000) / ms)))
}

/** Words a minute, and the share of people who speak at least as fast. */
const TIERS = [
  [145, 0.002],
  [125, 0.005],
  [110, 0.01],
  [95, 0.03],
  [80, 0.08],
  [60, 0.18],
  [1, 0.3],
] as const

export function percentileForWpm(wpm: number): string | null {
  // The tiers fall from fast to slow, so the first match is the best one: 130 passes 145 and stops
  // at 125. A speed of 0 matches none.
  const tier = TIERS.find(([least]) => wpm >= least)
  if (!tier) return null
  // Without the fraction digit 0.002 would be shown as 0%.
  const percent = new Intl.NumberFormat(localeTag(), { style: 'percent', maximumFractionDigits: 1 })
  return t('home.insights.topPercentile', { percent: percent.format(tier[1]) })
}

/**
 * Must stay in falling order, since the first entry that is reached wins: 60,000 words give the
 * novel. No words at all give the key "zero".
 */
const MILESTONES = [
  [150_000, 'trilogy'],
  [90_000, 'podcasts'],
  [50_000, 'novel'],
  [20_000, 'novella'],
  [7500, 'shortStory'],
  [2500, 'chapter'],
  [500, 'essay'],
  [1, 'firstPage'],
] as const

const milestoneForWords = (words: number): string =>
  t(`home.insights.milestone.${MILESTONES.find(([least]) => words >= least)?.[1] ?? 'zero'}`)

/**
 * The bundle id goes before the name, and lower case makes two spellings one application. The
 * result is empty when neither is known, and such sums are left out of the count of applications.
 */
const appOf = ({ appName, appBundleId }: DictationSums): string =>
  ((appBundleId ?? '').trim() || (appName ?? '').trim()).toLowerCase()

/** Phones name no application that a computer would know. */
const isMobile = ({ appName, appBundleId }: DictationSums): boolean =>
  /^$|^(ios|ipados|iphone|ipad|mobile)[:.\-_\s]/i.test((appBundleId ?? '').trim()) ||
  /^(iphone|ipad)$/i.test((appName ?? '').trim())

function countsByCategory(sums: readonly DictationSums[]): Map<InsightsCategoryId, number> {
  const counts = new Map<InsightsCategoryId, number>()
  for (const it of sums) {
    const category = classifyDictation(it)
    counts.set(category, (counts.get(category) ?? 0) + it.dictations)
  }
  return counts
}

type Day = CoreTimeSaved['days'][number]

const isActive = ({ dictations, words, level }: Day): boolean => dictations > 0 || words > 0 || level > 0

/**
 * Starts from the current streak, so the result is never below it even when `days` doesn't reach
 * back that far. The days are sorted in a copy, and each should appear once.
 */
export function computeLongestStreak(days: readonly Day[], current: number): number {
  let longest = current
  let row = 0
  // No comparison with NaN is true, so the first active day starts a row of 1.
  let previous = Number.NaN
  for (const day of [...days].sort((a, b) => a.dayStartMs - b.dayStartMs)) {
    // `previous` stays untouched, so the next gap is measured from the last active day and an idle
    // day breaks the row.
    if (!isActive(day)) continue
    row = day.dayStartMs - previous <= NEXT_DAY_MS ? row + 1 : 1
    previous = day.dayStartMs
    longest = Math.max(longest, row)
  }
  return longest
}

/** The days of `saved` follow each other without a gap, and the last is today. */
const buildHeatmap = ({ days }: CoreTimeSaved, now: number): HeatmapWeek[] =>
  calendarGrid(HEATMAP_WEEKS, now, ({ ago, date }) => {
    // Today is the last entry, yesterday the one before it. Without the check for days to come, an
    // `ago` of -1 would read entry 0, the oldest day.
    const day = ago < 0 ? undefined : days.at(-1 - ago)
    return {
      level: Math.min(4, Math.max(0, day?.level ?? 0)),
      future: ago < 0,
      words: Math.max(0, day?.words ?? 0),
      dayStartMs: date.getTime(),
      today: ago === 0,
    }
  })
