import { localeTag } from '../../../shared/i18n'
import type { HabitGrid, HeatmapWeek, HomeView, InsightsView } from '../../../shared/records/home'

export interface HeatColumn {
  month?: string
  /** Sunday first; null for a day still to come. */
  days: { level: number | null; today: boolean }[]
}

const WEEKS = 14

/** The weeks that Home draws; the insights know them exactly, the view's habits stand in for them. */
export function heatColumns({ grid }: Pick<HomeView, 'grid'>, insights: InsightsView | null): HeatColumn[] {
  if (insights) return fromInsights(insights.weeks.slice(-WEEKS))
  return grid ? fromHabits(grid) : []
}

/** A month's name stands over the first column whose Sunday lies in it. */
function fromInsights(weeks: HeatmapWeek[]): HeatColumn[] {
  const name = new Intl.DateTimeFormat(localeTag(), { month: 'short' })
  const sundays = weeks.map(({ days }) => new Date(days[0]?.dayStartMs ?? 0))
  return weeks.map(({ days }, index) => {
    const month = sundays[index]!.getMonth()
    const begins = month !== sundays[index - 1]?.getMonth()
    // Two names side by side would run into each other.
    const hasRoom = index > 0 || (sundays[1]?.getMonth() ?? month) === month
    return {
      ...(begins && hasRoom && { month: name.format(sundays[index]) }),
      days: days.map(({ level, future, today }) => ({ level: future ? null : level, today })),
    }
  })
}

function fromHabits({ weeks, today }: HabitGrid): HeatColumn[] {
  const first = Math.max(0, weeks.length - WEEKS)
  return weeks.slice(first).map(({ month, days }, column) => ({
    month,
    days: days.map((level, row) => ({ level, today: column + first === today.week && row === today.day })),
  }))
}

export const isActive = (columns: HeatColumn[]): boolean =>
  columns.some(({ days }) => days.some(({ level }) => (level ?? 0) > 0))
