/*
 * Draws the share cards as page elements for the dialog, plus the tiny SVG thumbnails that stand
 * for them. InsightCard takes a card id, looks up its backdrop and its content component, and adds
 * the parts common to the cards: ground, watermark and footer. The content components read a
 * single InsightsView, hold no state, and get much of their wording and number formatting from
 * ./texts. The thumbnails are fixed drawings that depend on the id alone, not on the person's
 * figures.
 */
import './preview.css'
import type { CSSProperties, ReactNode } from 'react'
import { formatNumber } from '../../../../shared/home/durations'
import { t } from '../../../../shared/i18n'
import type { InsightsView } from '../../../../shared/records/home'
import { BRAND_BARS, BRAND_GRID } from './canvas'
import { BACKDROPS, CATEGORY_COLORS, cssBackdrop, HEAT_COLORS, type ShareCardId } from './cards'
import {
  activityStreak,
  highlightTiles,
  percent,
  shareLabels,
  speedFigure,
  speedLine,
  streakFacts,
  WEB_ADDRESS,
} from './texts'

/**
 * Each bar is a tuple of x, y, width and height on a square grid of BRAND_GRID units. The x
 * doubles as the React key, so two bars must not start at the same x. The fill follows the
 * surrounding text colour, and with no opacity given the attribute is left out.
 */
const BrandLogo = ({ size, opacity }: { size: string; opacity?: number }) => (
  <svg
    viewBox={`0 0 ${BRAND_GRID} ${BRAND_GRID}`}
    style={{ width: size, height: size }}
    fill="currentColor"
    opacity={opacity}
    aria-hidden="true"
  >
    {BRAND_BARS.map(([x, y, width, height]) => (
      <rect key={x} {...{ x, y, width, height }} rx="18" />
    ))}
  </svg>
)

/**
 * The Record type makes the compiler demand an entry for each ShareCardId, so a new card can't be
 * added without its content. The components are function declarations further down; hoisting is
 * what lets this table name them before they appear.
 */
const CONTENT: Record<ShareCardId, (props: { view: InsightsView }) => ReactNode> = {
  highlights: Highlights,
  words: Words,
  streak: Streak,
  speed: Speed,
  activity: Activity,
  where: Where,
}

/** A card as the picture will show it, at the size that there is. */
export function InsightCard({ view, id }: { view: InsightsView; id: ShareCardId }) {
  // Where a flag is written as `|| undefined`, React drops the attribute. A plain false would be
  // written out as data-light="false", and a CSS selector that only asks for [data-light] would
  // still match it.
  const backdrop = BACKDROPS[id]
  // The capital letter matters: JSX reads a lowercase name as an HTML tag. Another id gives
  // another component type, so React builds the content anew rather than updating it.
  const Content = CONTENT[id]
  // The logo sizes are in cqw, hundredths of the query container's width, so they scale with the
  // card: in a container 400px wide, 51cqw comes to 204px.
  return (
    <div
      className="insight-card"
      data-card={id}
      data-light={backdrop.light || undefined}
      data-test={`insight-card-${id}`}
    >
      <div className="insight-ground" style={{ background: cssBackdrop(backdrop) }} />
      <div className="insight-watermark">
        <BrandLogo size="51cqw" opacity={backdrop.watermark.preview} />
      </div>
      <Content view={view} />
      <footer className="insight-foot">
        <span className="insight-foot-mark">
          <BrandLogo size="2.7cqw" />
        </span>
        <strong>Ravvel</strong>
        <code>{WEB_ADDRESS}</code>
      </footer>
    </div>
  )
}

/**
 * The accent colour is both the dot's fill and the React key, so highlightTiles must give each
 * tile a colour of its own.
 */
function Highlights({ view }: { view: InsightsView }) {
  return (
    <div className="insight-highlights">
      <small>{t('home.share.highlights.kicker')}</small>
      <h3>{t('home.share.highlights.heading')}</h3>
      <div className="insight-tiles">
        {highlightTiles(view).map(({ accent, label, value, line }) => (
          <section key={accent} className="insight-tile">
            <small>
              <i style={{ background: accent }} />
              {label}
            </small>
            <strong>{value}</strong>
            <p>{line}</p>
          </section>
        ))}
      </div>
    </div>
  )
}

/**
 * The two bar segments take their widths straight from the view's percentages, on a scale of 0 to
 * 100. With no words at all there is nothing to divide, so the bar stays empty while both labels
 * below it are still shown.
 */
function Words({ view }: { view: InsightsView }) {
  const { desktop, mobile } = shareLabels(view)
  return (
    <div className="insight-plate insight-centre">
      <b className="insight-badge">{t('home.share.words.badge')}</b>
      <strong className="insight-figure">{formatNumber(view.totalWords)}</strong>
      <p>{view.milestoneText}</p>
      <div className="insight-shares">
        {view.totalWords > 0 && (
          <>
            <i style={{ width: `${view.desktopSharePct}%`, background: '#059669' }} />
            <i style={{ width: `${view.mobileSharePct}%`, background: '#10B981' }} />
          </>
        )}
      </div>
      <div className="insight-share-labels">
        <span>{desktop}</span>
        <span>{mobile}</span>
      </div>
    </div>
  )
}

/**
 * The object from streakFacts goes to t whole, so its field names have to match the placeholders
 * in the translated summary.
 */
function Streak({ view }: { view: InsightsView }) {
  return (
    <div className="insight-plate insight-centre insight-narrow">
      <b className="insight-badge">{t('home.share.streak.badge')}</b>
      <strong className="insight-figure">{formatNumber(view.streakDays)}</strong>
      <p>{t('home.share.streak.daysInARow', { count: view.streakDays })}</p>
      <b className="insight-badge" data-grey>
        {t('home.share.streak.longestSummary', streakFacts(view))}
      </b>
    </div>
  )
}

/**
 * The badge appears only when the view has a percentile text. With no measured speed the card
 * still stands: speedFigure gives a dash, speedLine gives an invitation, and a gauge ratio of 0
 * leaves just the grey track.
 */
function Speed({ view }: { view: InsightsView }) {
  return (
    <div className="insight-plate insight-speed">
      <header>
        <small>{t('home.share.speed.kicker')}</small>
        {view.topPercentile && <b className="insight-badge">{view.topPercentile}</b>}
      </header>
      <div className="insight-gauge">
        <SpeedGauge ratio={view.gaugeRatio} prefix="share-speed" />
        <strong>{speedFigure(view)}</strong>
        <small>{t('home.share.speed.wpmLabel')}</small>
      </div>
      <p>{speedLine(view)}</p>
    </div>
  )
}

function SpeedGauge({ ratio, prefix }: { ratio: number; prefix: string }) {
  // The gauge is the upper half of a circle, from π at the left end to 2π at the right. The ratio
  // is held between 0.06 and 1, so a tiny value still shows a visible stroke and one above 1 stops
  // at the right end.
  const angle = Math.PI + Math.PI * Math.min(1, Math.max(0.06, ratio))
  // The centre is (130, 114) and the radius 92, which must agree with the track's path from 38 to
  // 222. A ratio of 0.5 gives the angle 1.5π and so the point (130, 22), the top of the arc,
  // because y grows downwards in SVG.
  const [x, y] = [130 + 92 * Math.cos(angle), 114 + 92 * Math.sin(angle)]
  // SVG ids count for the whole document, so two gauges on one page need different prefixes, or
  // both would point at the same gradient. In the coloured path the large-arc flag can stay 0, as
  // the sweep is at most half a circle.
  const id = `${prefix}-arc`
  return (
    <svg viewBox="0 0 260 130" fill="none" strokeWidth="14" strokeLinecap="round" aria-hidden="true">
      <defs>
        <linearGradient id={id}>
          <stop offset="0%" stopColor="#0070F3" />
          <stop offset="52%" stopColor="#0EA5E9" />
          <stop offset="100%" stopColor="#10B981" />
        </linearGradient>
      </defs>
      <path d="M38 114A92 92 0 0 1 222 114" stroke="#E9EEF4" />
      {ratio > 0 && (
        <>
          <path d={`M38 114A92 92 0 0 1 ${x.toFixed(2)} ${y.toFixed(2)}`} stroke={`url(#${id})`} />
          <circle cx={x} cy={y} r="5.5" fill="#fff" stroke="#0B0D12" strokeWidth="2.2" />
        </>
      )}
    </svg>
  )
}

/**
 * The weeks are flattened into one list, and each day gets its cell explicitly: week index 3 and
 * day index 0 land in column 4, row 1, since grid lines count from 1. dayStartMs is the key across
 * all the weeks, so it must not repeat. Future days carry no level and no colour. For the others,
 * level is an index into HEAT_COLORS, the same list that the legend draws.
 */
function Activity({ view }: { view: InsightsView }) {
  return (
    <div className="insight-plate insight-activity">
      <header>
        <div>
          <small>{t('home.share.activity.kicker')}</small>
          <h3>{t('home.activity.activeDays', { count: view.activeDays })}</h3>
        </div>
        <em>{activityStreak(view)}</em>
      </header>
      <div className="insight-weeks" role="img" aria-label={t('home.share.activity.heatmapAria')}>
        {view.weeks.flatMap(({ days }, week) =>
          days.map(({ level, future, today, dayStartMs }, day) => (
            <i
              key={dayStartMs}
              data-l={future ? undefined : level}
              data-future={future || undefined}
              data-today={today || undefined}
              style={{
                gridColumn: week + 1,
                gridRow: day + 1,
                background: future ? undefined : HEAT_COLORS[level],
              }}
            />
          )),
        )}
      </div>
      <div className="insight-legend">
        <span>{t('home.share.activity.weeksLabel')}</span>
        <div role="img" aria-label={t('home.share.activity.legendAria')}>
          {t('home.activity.less')}
          {HEAT_COLORS.map((color) => (
            <i key={color} style={{ background: color }} />
          ))}
          {t('home.activity.more')}
        </div>
      </div>
    </div>
  )
}

/**
 * Takes the first five categories in the order they come, without sorting them. A bar is at least
 * 4% wide so that a small share can still be seen: a pct of 1 draws a 4% bar, while the label
 * still says 1%.
 */
function Where({ view: { categories, totalAppsUsed } }: { view: InsightsView }) {
  return (
    <div className="insight-plate insight-where">
      <header>
        <div>
          <small>{t('home.share.where.kicker')}</small>
          <h3>{t('home.share.where.heading')}</h3>
        </div>
        <small>{t('home.share.where.appsUsed', { count: totalAppsUsed })}</small>
      </header>
      {categories.length === 0 && <p>{t('home.share.where.empty')}</p>}
      <ul>
        {categories.slice(0, 5).map(({ id, pct }) => (
          <li key={id}>
            <span>{t(`home.insights.category.${id}`)}</span>
            <b>{percent(pct)}</b>
            <div className="insight-track">
              <i style={{ width: `${Math.max(4, pct)}%`, background: CATEGORY_COLORS[id] }} />
            </div>
          </li>
        ))}
      </ul>
    </div>
  )
}

/**
 * Bars for the `where` thumbnail. The width is a fraction of 24 units, which is the 30-unit board
 * less a margin of 3 on either side: 0.84 gives 20.16 units.
 */
const BARS = [
  { y: 7, width: 0.84, color: '#0070F3' },
  { y: 13, width: 0.58, color: '#10B981' },
  { y: 19, width: 0.36, color: '#F97316' },
]

/**
 * Counts the cells row by row. With 3 columns and 2 rows, place 4 gives column 1, row 1.
 */
const cells = (columns: number, rows: number) =>
  Array.from({ length: columns * rows }, (_, place) => ({
    column: place % columns,
    row: Math.floor(place / columns),
  }))

/**
 * Drawn for the 42 by 28 view box of InsightThumbArt. Shapes without a fill of their own take the
 * white set there, so the arc of `speed` must say fill="none" or it would be filled in. In
 * `highlights` the last tile starts at (22, 15) and ends at (34, 22), which leaves the same
 * margins as the first one has.
 */
const THUMBS: Record<ShareCardId, ReactNode> = {
  highlights: cells(2, 2).map(({ column, row }) => (
    <rect key={`${column} ${row}`} x={8 + column * 14} y={6 + row * 9} width="12" height="7" rx="1.5" />
  )),
  words: <rect x="8" y="7" width="26" height="14" rx="2" />,
  streak: <rect x="13" y="6" width="16" height="16" rx="2" />,
  speed: <path d="M12 19a9 9 0 0 1 18 0" fill="none" stroke="#fff" strokeWidth="3" strokeLinecap="round" />,
  activity: (
    <>
      <rect x="8" y="6" width="26" height="16" rx="2" />
      {cells(3, 2).map(({ column, row }) => (
        <rect
          key={`${column} ${row}`}
          x={12 + column * 7}
          y={9 + row * 6}
          width="4.5"
          height="4.5"
          rx="1"
          fill="#10B981"
        />
      ))}
    </>
  ),
  where: (
    <>
      <rect x="6" y="4" width="30" height="20" rx="2" />
      {BARS.map(({ y, width, color }) => (
        <rect key={color} x="9" y={y} width={24 * width} height="3" rx="1.5" fill={color} />
      ))}
    </>
  ),
}

/**
 * Uses the same backdrop as the full card, so the two stay alike when a backdrop is changed. It is
 * hidden from screen readers, so whatever holds it has to supply the name in text.
 */
export const InsightThumbArt = ({ id }: { id: ShareCardId }) => (
  <svg
    className="share-thumb-art"
    viewBox="0 0 42 28"
    style={{ background: cssBackdrop(BACKDROPS[id]) } as CSSProperties}
    fill="#fff"
    aria-hidden="true"
  >
    {THUMBS[id]}
  </svg>
)
