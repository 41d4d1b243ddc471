import { HomeTimeRange, type HomeTimeSavedWindows, type TimeSavedBreakdown } from '@ravvel/contract/home'
import { formatHomeDuration, MINUTE } from '../../../shared/home/durations'
import { t } from '../../../shared/i18n'

const RANGES = HomeTimeRange.options

export const SOURCES = ['dictation', 'listen', 'notes'] as const
export type Source = (typeof SOURCES)[number]

export const savedBy = (saved: TimeSavedBreakdown, source: Source): number => saved[`${source}Ms`]

/** The ranges that have something to tell; one that says the same as the next larger one is left out. */
export function shownTimeRanges(saved: HomeTimeSavedWindows): HomeTimeRange[] {
  const told = RANGES.map((range) => ({ range, text: formatHomeDuration(saved[range].totalMs) })).filter(
    ({ text }) => text !== null,
  )
  return told.filter(({ text }, index) => text !== told[index + 1]?.text).map(({ range }) => range)
}

/** The wanted range, or else the next larger one that shows. */
export function effectiveTimeRange(wanted: HomeTimeRange, shown: HomeTimeRange[]): HomeTimeRange | undefined {
  return RANGES.slice(RANGES.indexOf(wanted)).find((range) => shown.includes(range)) ?? shown.at(-1)
}

export function breakdownValue(ms: number): string {
  if (!(ms > 0) || !Number.isFinite(ms)) return '—'
  return formatHomeDuration(ms) ?? t('home.duration.underMinute')
}

/** Where the time was saved most, for a tile that leads there. */
export function mainSource(saved: TimeSavedBreakdown): { source: Source; alone: boolean } {
  const sources = SOURCES.filter((source) => savedBy(saved, source) >= MINUTE)
  if (sources.length === 1) return { source: sources[0]!, alone: true }
  if (sources.includes('dictation')) return { source: 'dictation', alone: false }
  return { source: saved.listenMs >= saved.notesMs ? 'listen' : 'notes', alone: false }
}
