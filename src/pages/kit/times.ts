import { DEFAULT_LOCALE, formatDuration, PSEUDO_LOCALE, timeZoneOffsets } from '@ravvel/i18n'
import { getLocale, localeTag, t } from '../../shared/i18n'
import { capitalized } from './capitalized'

const DAY_MS = 86_400_000

export const midnight = (time: number) => new Date(time).setHours(0, 0, 0, 0)

/** "Today", "Yesterday", or the day with its date. */
export function dayHeading(time: number, now = Date.now()): string {
  // Days that begin or end summer time are an hour off.
  const days = Math.round((midnight(time) - midnight(now)) / DAY_MS)
  if (days !== 0 && days !== -1)
    return dates({ weekday: 'long', month: 'short', day: 'numeric' }).format(time)
  const name = relativeDays(undefined).format(days, 'day')
  return capitalized(name)
}

export const clockTime = (time: number): string => dates({ hour: 'numeric', minute: '2-digit' }).format(time)

/** "Mar 4". */
export const shortDay = (time: number): string => dates({ month: 'short', day: 'numeric' }).format(time)

/** "Today", "Yesterday", "Wed, Mar 4", and with its year when that is another one: shorter than a heading. */
export function dayWord(time: number, now = Date.now()): string {
  const days = Math.round((midnight(time) - midnight(now)) / DAY_MS)
  if (days === 0) return t('notes.date.today')
  if (days === -1) return t('notes.date.yesterday')
  const otherYear = new Date(time).getFullYear() !== new Date(now).getFullYear()
  const day = { weekday: 'short', month: 'short', day: 'numeric' } as const
  return dates(otherYear ? { ...day, year: 'numeric' } : day).format(time)
}

/** "Today 14:05". */
export const momentWord = (time: number, now?: number): string =>
  t('notes.date.when', { day: dayWord(time, now), time: clockTime(time) })

/** Lists ask for the same few formats for every row, and making one is slow. */
function keptFormat<Options, Format>(make: (tag: string, options: Options) => Format) {
  const made = new Map<string, Format>()
  return (options: Options): Format => {
    const key = localeTag() + timeZoneOffsets() + JSON.stringify(options)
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

/** "4:07", "1:04:07". */
export function clockText(seconds: number): string {
  const whole = Math.floor(Math.max(0, seconds))
  const [hours, minutes] = [Math.floor(whole / 3600), Math.floor(whole / 60) % 60]
  const end = String(whole % 60).padStart(2, '0')
  return hours ? `${hours}:${String(minutes).padStart(2, '0')}:${end}` : `${minutes}:${end}`
}

/** "45 sec", "2 min 10 sec". */
export function durationLabel(seconds: number): string {
  const locale = getLocale()
  return formatDuration(locale === PSEUDO_LOCALE ? DEFAULT_LOCALE : locale, Math.max(1, Math.round(seconds)))
}
