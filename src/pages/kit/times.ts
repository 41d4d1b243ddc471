import { DEFAULT_LOCALE, formatDuration, PSEUDO_LOCALE } from '@ravvel/i18n'
import { getLocale, localeTag } from '../../shared/i18n'

const DAY_MS = 86_400_000

export const midnight = (time: number) => new Date(time).setHours(0, 0, 0, 0)

/** "Today", "Yesterday", or the day with its date. */
export function dayHeading(time: number, now = Date.now()): string {
  // Days that begin or end summer time are an hour off.
  const days = Math.round((midnight(time) - midnight(now)) / DAY_MS)
  if (days !== 0 && days !== -1)
    return dates({ weekday: 'long', month: 'short', day: 'numeric' }).format(time)
  const name = relativeDays(undefined).format(days, 'day')
  return name.charAt(0).toLocaleUpperCase(localeTag()) + name.slice(1)
}

export const clockTime = (time: number): string => dates({ hour: 'numeric', minute: '2-digit' }).format(time)

/** "Mar 4". */
export const shortDay = (time: number): string => dates({ month: 'short', day: 'numeric' }).format(time)

/** Lists ask for the same few formats for every row, and making one is slow. */
function keptFormat<Options, Format>(make: (tag: string, options: Options) => Format) {
  const made = new Map<string, Format>()
  return (options: Options): Format => {
    const key = localeTag() + JSON.stringify(options)
    const format = made.get(key) ?? make(localeTag(), options)
    made.set(key, format)
    return format
  }
}

const dates = keptFormat((tag, options: Intl.DateTimeFormatOptions) => new Intl.DateTimeFormat(tag, options))
const relativeDays = keptFormat((tag, _: undefined) => new Intl.RelativeTimeFormat(tag, { numeric: 'auto' }))

/** Making the first formats loads the language's data, which takes as long as drawing a whole list. */
export function warmUpDates(): void {
  requestIdleCallback(() => dayHeading(0) + dayHeading(Date.now()) + clockTime(0))
}

/** "m:ss"; a position never runs ahead of the sound, and a total is never shown as nothing. */
export function formatMinSec(seconds: number, form: 'position' | 'total' = 'position'): string {
  const whole = form === 'total' ? Math.max(1, Math.round(seconds)) : Math.floor(Math.max(0, seconds))
  return `${Math.floor(whole / 60)}:${String(whole % 60).padStart(2, '0')}`
}

/** "45 sec", "2 min 10 sec". */
export function durationLabel(seconds: number): string {
  const locale = getLocale()
  return formatDuration(locale === PSEUDO_LOCALE ? DEFAULT_LOCALE : locale, Math.max(1, Math.round(seconds)))
}
