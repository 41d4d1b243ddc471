/*
 * Writes numbers and durations as a language does, through `Intl` and the tag that `localeInfo`
 * gives for it.
 */
import { type Locale, localeInfo } from './locales'

export function localeNativeName(code: Locale): string {
  return localeInfo(code).nativeName
}

export function formatLocaleNumber(code: Locale, value: number, options?: Intl.NumberFormatOptions): string {
  return new Intl.NumberFormat(localeInfo(code).bcp47, options).format(value)
}

/** "1 hr 2 min", "45 sec": hours never come with seconds, and nothing but zero shows a zero. */
export function formatDuration(
  code: Locale,
  seconds: number,
  width: 'short' | 'long' | 'narrow' = 'short',
): string {
  const tag = localeInfo(code).bcp47
  // Rounding comes before the split, so 59.6 becomes 1 minute and not 60 seconds; 3725 gives 1
  // hour and 2 minutes, and its 5 seconds are dropped.
  const whole = Math.max(0, Math.round(seconds))
  const parts = [
    { unit: 'hour', value: Math.floor(whole / 3600) },
    { unit: 'minute', value: Math.floor((whole % 3600) / 60) },
    { unit: 'second', value: whole < 3600 ? whole % 60 : 0 },
  ].filter(({ value }) => value > 0)
  // Without this, zero would give an empty text.
  if (parts.length === 0) parts.push({ unit: 'second', value: 0 })

  const texts = parts.map(({ unit, value }) =>
    new Intl.NumberFormat(tag, { style: 'unit', unit, unitDisplay: width }).format(value),
  )
  return new Intl.ListFormat(tag, { type: 'unit', style: width === 'long' ? 'long' : 'narrow' }).format(texts)
}
