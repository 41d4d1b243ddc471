import { localeTag, t } from '../i18n'
import type { SavedFigure } from '../records/home'

export const MINUTE = 60_000
export const HOUR = 3_600_000

/** Whole hours, and the whole minutes that are left. */
const split = (ms: number) => ({ hours: Math.floor(ms / HOUR), minutes: Math.floor((ms % HOUR) / MINUTE) })

export const formatNumber = (value: number): string => new Intl.NumberFormat(localeTag()).format(value)

/** "45 min", as the language shortens it. */
export const formatUnit = (unit: 'hour' | 'minute' | 'second', value: number): string =>
  new Intl.NumberFormat(localeTag(), { style: 'unit', unit, unitDisplay: 'short' }).format(value)

/** "2 hr 39 min"; a part that is zero is left out. */
const formatUnitPair = (hours: number, minutes: number): string =>
  new Intl.ListFormat(localeTag(), { style: 'narrow', type: 'unit' }).format([
    ...(hours > 0 ? [formatUnit('hour', hours)] : []),
    ...(minutes > 0 ? [formatUnit('minute', minutes)] : []),
  ])

/** "9 h 34 min"; null below a minute. */
export function formatHomeDuration(ms: number): string | null {
  if (!Number.isFinite(ms) || ms < MINUTE) return null
  const { hours, minutes } = split(ms)
  if (hours === 0) return t('home.duration.minutes', { minutes })
  if (hours < 10 && minutes > 0) return t('home.duration.hoursMinutes', { hours, minutes })
  return t('home.duration.hours', { hours })
}

/** A time to the second while it is short: "32 sec", "45 min", "2 hr 15 min"; null for none. */
export function formatDurationLabel(ms: number): string | null {
  if (!(ms >= 500)) return null
  if (ms < MINUTE) return formatUnit('second', Math.max(1, Math.round(ms / 1000)))
  const { hours, minutes } = split(ms)
  if (hours === 0) return formatUnit('minute', minutes)
  return hours >= 10 ? formatUnit('hour', hours) : formatUnitPair(hours, minutes)
}

/** The time saved, in large. Null below a minute: Home never shows a zero. */
export function savedFigure(totalMs: number): SavedFigure | null {
  if (!(totalMs >= MINUTE)) return null
  const { hours, minutes } = split(totalMs)
  if (hours === 0)
    return {
      n: formatNumber(minutes),
      unit: t('home.saved.unitMinutes', { count: minutes }),
      kind: 'minutes',
    }
  if (hours < 10 && minutes > 0)
    return { n: formatUnitPair(hours, minutes), unit: t('home.saved.unitSaved'), kind: 'mixed' }
  return { n: formatNumber(hours), unit: t('home.saved.unitHours', { count: hours }), kind: 'hours' }
}

/** The same in a few letters, for a card. */
export function compactSaved(totalMs: number): string | null {
  if (!(totalMs >= MINUTE)) return null
  const { hours, minutes } = split(totalMs)
  if (hours === 0) return t('home.insights.savedCompactMinutes', { count: minutes })
  if (hours < 10 && minutes > 0) return formatUnitPair(hours, minutes)
  return t('home.insights.savedCompactHours', { count: hours })
}

/** How much of the time was saved in the last days; null below a minute. */
export function pulseLine(last7DaysMs: number): string | null {
  if (!(last7DaysMs >= MINUTE)) return null
  const { hours, minutes } = split(last7DaysMs)
  return t('home.saved.pulse', { duration: formatUnitPair(hours, minutes) })
}

export function sinceLine(sinceMs: number, now: number): string {
  const since = new Date(sinceMs)
  const today = new Date(now)
  if (since.toDateString() === today.toDateString()) return t('home.saved.sinceToday')
  const name = (options: Intl.DateTimeFormatOptions) =>
    new Intl.DateTimeFormat(localeTag(), options).format(since)
  if (since.getFullYear() === today.getFullYear())
    return t('home.saved.sinceMonth', { month: name({ month: 'long' }) })
  return t('home.saved.sinceMonthYear', { monthYear: name({ month: 'long', year: 'numeric' }) })
}
