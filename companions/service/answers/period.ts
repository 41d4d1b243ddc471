/** A stretch of time that a question names, from its first millisecond to before its last. */
interface Period {
  /** As the question has it. */
  name: string
  from: number
  to: number
}

const WEEKDAYS = ['sunday', 'monday', 'tuesday', 'wednesday', 'thursday', 'friday', 'saturday']
const MONTHS = 'january february march april may june july august september october november december'.split(
  ' ',
)

const NAMED =
  /\b(?:(?<day>today|yesterday)|(?<which>this|last) (?<unit>week|month|year)|(?:on|last) (?<weekday>sunday|monday|tuesday|wednesday|thursday|friday|saturday)|(?:on |in )(?<month>january|february|march|april|may|june|july|august|september|october|november|december)(?: (?<date>\d{1,2}))?)\b/i

/** Reads a time in a question as the asker means it: by the calendar of their own time zone. */
export function periodIn(question: string, now: number, timeZone = 'UTC'): Period | null {
  const found = NAMED.exec(question)
  const { day, which, unit, weekday, month, date } = found?.groups ?? {}
  if (!found) return null
  const local = new Date(now + offsetAt(now, timeZone))
  const [year, thisMonth, today] = [local.getUTCFullYear(), local.getUTCMonth(), local.getUTCDate()]
  const at = (month: number, date: number) => {
    const midnight = Date.UTC(year, month, date)
    return midnight - offsetAt(midnight - offsetAt(midnight, timeZone), timeZone)
  }
  const period = (month: number, from: number, days: number) => ({
    name: found[0],
    from: at(month, from),
    to: at(month, from + days),
  })
  const back = which?.toLowerCase() === 'last' ? 1 : 0
  if (day) return period(thisMonth, today - (day.toLowerCase() === 'yesterday' ? 1 : 0), 1)
  // Weeks begin on Monday.
  if (unit?.toLowerCase() === 'week')
    return period(thisMonth, today - ((local.getUTCDay() + 6) % 7) - 7 * back, 7)
  if (unit?.toLowerCase() === 'year')
    return { ...period(0, 1, 0), from: at(-12 * back, 1), to: at(12 - 12 * back, 1) }
  if (unit)
    return { ...period(thisMonth, 1, 0), from: at(thisMonth - back, 1), to: at(thisMonth - back + 1, 1) }
  if (weekday) {
    const days = (local.getUTCDay() - WEEKDAYS.indexOf(weekday.toLowerCase()) + 7) % 7 || 7
    return period(thisMonth, today - days, 1)
  }
  const wanted = MONTHS.indexOf(month!.toLowerCase())
  const latest = wanted > thisMonth ? wanted - 12 : wanted
  if (date) return period(latest, Number(date), 1)
  return { ...period(latest, 1, 0), to: at(latest + 1, 1) }
}

/** How far the zone's clocks are ahead of UTC; one that nobody knows counts as UTC. */
function offsetAt(time: number, timeZone: string): number {
  try {
    const parts = new Intl.DateTimeFormat('en', {
      timeZone,
      hourCycle: 'h23',
      year: 'numeric',
      month: 'numeric',
      day: 'numeric',
      hour: 'numeric',
      minute: 'numeric',
    }).formatToParts(time)
    const part = (type: string) => Number(parts.find((it) => it.type === type)!.value)
    const local = Date.UTC(part('year'), part('month') - 1, part('day'), part('hour'), part('minute'))
    return local - Math.floor(time / 60_000) * 60_000
  } catch {
    return 0
  }
}
