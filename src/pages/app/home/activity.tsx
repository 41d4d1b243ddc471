/*
 * Draws two cards for Home: a heat map of the active days, and the share of dictation that went to
 * each category of application. The heat map gets its columns ready-made from the caller and lays
 * a column of weekday letters before them. Insights may still be null for the heat map, whose
 * caption then falls back on the view, whereas the card of categories requires them.
 */
import './activity.css'
import { localeTag, t } from '../../../shared/i18n'
import type { HomeView, InsightsCategoryId, InsightsView } from '../../../shared/records/home'
import { Icon, type IconName } from '../../kit/icons'
import type { HeatColumn } from './heat-columns'

const LEVELS = [0, 1, 2, 3, 4]

/** The first letters of the weekdays, Sunday first. */
function weekdayLetters(): string[] {
  // Formatter and dates both use UTC. In a local zone west of it, midnight UTC on that Sunday
  // would still be Saturday, and the letters would shift by one.
  const narrow = new Intl.DateTimeFormat(localeTag(), { weekday: 'narrow', timeZone: 'UTC' })
  // The fourth of January 1970 was a Sunday.
  return Array.from({ length: 7 }, (_, day) => narrow.format(Date.UTC(1970, 0, 4 + day)))
}

function activityLine({ stats, grid }: HomeView, insights: InsightsView | null): string {
  const { activeDays, dictationCount } = stats.all
  // The view's own totals come first. One of the two counts is enough, so 5 dictations with 0
  // active days still show a count of 0 rather than falling through to the insights.
  if (activeDays > 0 || dictationCount > 0) return t('home.activity.activeDays', { count: activeDays })
  // The last resort is the streak text of the grid, then an empty caption.
  return insights ? t('home.activity.activeDays', { count: insights.activeDays }) : (grid?.streak ?? '')
}

export function ActivityHeatMap({
  view,
  insights,
  columns,
}: {
  view: HomeView
  insights: InsightsView | null
  columns: HeatColumn[]
}) {
  // Fourteen columns give "auto repeat(14, 1fr)", the auto one being for the letters. Its empty
  // first span fills the row of the month names, so that letters and days line up. Letters appear
  // at odd positions only: Monday, Wednesday and Friday. A null level leaves its attribute out
  // while 0 keeps it; a false today is turned into undefined because React would write "false"
  // into a data attribute.
  return (
    <section className="home-card home-activity" data-test="home-habit">
      <header className="home-card-head">
        <div>
          <h2>{t('home.activity.title')}</h2>
          <small>{activityLine(view, insights)}</small>
        </div>
        <div className="heat-legend" role="img" aria-label={t('home.activity.legendAria')}>
          {t('home.activity.less')}
          {LEVELS.map((level) => (
            <i key={level} className="heat-cell" data-level={level} />
          ))}
          {t('home.activity.more')}
        </div>
      </header>
      <div
        className="heat-map"
        role="img"
        aria-label={t('home.activity.gridAria', { count: columns.length })}
        style={{ gridTemplateColumns: `auto repeat(${columns.length}, 1fr)` }}
      >
        <div className="heat-column">
          <span />
          {weekdayLetters().map((letter, day) => (
            <span key={day}>{day % 2 === 1 && letter}</span>
          ))}
        </div>
        {columns.map(({ month, days }, column) => (
          <div key={column} className="heat-column">
            <span>{month}</span>
            {days.map(({ level, today }, day) => (
              <i
                key={day}
                className="heat-cell"
                data-level={level ?? undefined}
                data-today={today || undefined}
              />
            ))}
          </div>
        ))}
      </div>
    </section>
  )
}

/**
 * The Record type makes the compiler ask for an icon and a colour as soon as a category is added.
 */
const CATEGORIES: Record<InsightsCategoryId, { icon: IconName; color: string }> = {
  ai: { icon: 'sparkle', color: 'var(--blue)' },
  work: { icon: 'people', color: 'var(--green)' },
  email: { icon: 'mail', color: 'var(--solar)' },
  personal: { icon: 'speech', color: 'var(--sky)' },
  docs: { icon: 'notes', color: 'var(--amber)' },
  other: { icon: 'terminal', color: 'var(--fg-4)' },
}

/** So that one percent still shows. */
const LEAST_WIDTH = 3

export function WhereCard({ insights: { categories, totalAppsUsed } }: { insights: InsightsView }) {
  // The style expects a fraction, hence pct / 100 below, while the width of the bar uses pct as it
  // is. A pct of 1 reads as 1% but draws a bar of 3%.
  const percent = new Intl.NumberFormat(localeTag(), { style: 'percent', maximumFractionDigits: 0 })
  return (
    <section className="home-card home-where" data-test="home-where">
      <header className="home-card-head">
        <h2>{t('home.where.title')}</h2>
        <small>{t('home.where.appsCount', { count: totalAppsUsed })}</small>
      </header>
      <ul className="home-categories">
        {categories.map(({ id, pct }) => (
          <li key={id} data-test={`home-cat-${id}`}>
            <Icon name={CATEGORIES[id].icon} size={14} />
            <span>{t(`home.insights.category.${id}`)}</span>
            <span className="visually-hidden">, </span>
            <span>{percent.format(pct / 100)}</span>
            <span className="home-track">
              <i style={{ width: `${Math.max(LEAST_WIDTH, pct)}%`, background: CATEGORIES[id].color }} />
            </span>
          </li>
        ))}
      </ul>
    </section>
  )
}
