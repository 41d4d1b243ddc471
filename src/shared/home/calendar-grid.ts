import { localeTag } from '../i18n'

/** A day of a grid: how long ago it is, negative for one still to come, and its midnight on this computer. */
export interface GridDay {
  ago: number
  date: Date
}

/** Columns of seven days, Sunday first; the last holds today. A column in which a month begins carries its short name. */
export function calendarGrid<T>(
  weeks: number,
  now: number,
  cell: (day: GridDay) => T,
): { month?: string; days: T[] }[] {
  const today = new Date(now)
  const month = new Intl.DateTimeFormat(localeTag(), { month: 'short' })
  const columns = Array.from({ length: weeks }, (_, column) => {
    const days = Array.from({ length: 7 }, (_, row): GridDay => {
      const ago = (weeks - 1 - column) * 7 + today.getDay() - row
      return { ago, date: new Date(today.getFullYear(), today.getMonth(), today.getDate() - ago) }
    })
    const first = days.find(({ ago, date }) => ago >= 0 && date.getDate() === 1)
    return { ...(first && { month: month.format(first.date) }), days }
  })
  const [oldest, next] = columns
  if (oldest && !oldest.month && !next?.month) oldest.month = month.format(oldest.days[0]!.date)
  return columns.map((column) => ({ ...column, days: column.days.map(cell) }))
}
