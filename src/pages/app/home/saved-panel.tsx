/*
 * Draws Home's card of the time saved in one range: the figure, its breakdown by source and tiles
 * of statistics. `TimeSavedPanel` settles the range first, because the saved time, the rows and
 * the statistics are all looked up with it. The range belongs to the caller: the tabs report a
 * pick through `onRangeChange` and wait for new props. `Figure` holds the state of its own
 * breakdown. When `tellStatistics` yields no tile, the panel turns compact and lists the sources
 * in the card instead.
 */
import './saved-panel.css'
import type { HomeTimeRange } from '@ravvel/contract/home'
import { type ReactNode, useEffect, useId, useRef, useState } from 'react'
import { formatHomeDuration, formatNumber } from '../../../shared/home/durations'
import { localeTag, t, tParts } from '../../../shared/i18n'
import type { HomeView, InsightsView } from '../../../shared/records/home'
import { BrandMark } from '../../kit/brand'
import { type Statistics, statisticsOf } from './statistics'
import { breakdownValue, effectiveTimeRange, SOURCES, savedBy } from './time-saved'

/**
 * Functions rather than strings, so that `t` runs at each render and not once while the module
 * loads.
 */
const RANGE_LABELS = {
  week: () => t('home.range.week'),
  month: () => t('home.range.month'),
  all: () => t('home.range.all'),
}

export const rangeCaption = (range: HomeTimeRange): string => t(`home.range.caption.${range}`)

export const sourceLabel = (source: (typeof SOURCES)[number]): string => t(`home.breakdown.${source}`)

interface Props {
  view: HomeView
  insights: InsightsView | null
  /** The ranges worth a tab; at least one. */
  ranges: HomeTimeRange[]
  range: HomeTimeRange
  onRangeChange: (range: HomeTimeRange) => void
  onHistory: () => void
}

export function TimeSavedPanel({ view, insights, ranges, range: wanted, onRangeChange, onHistory }: Props) {
  // The assertion leans on `ranges` having at least one entry. Below here use `range` and not
  // `wanted`, so that tabs and figures agree.
  const range = effectiveTimeRange(wanted, ranges)!
  const saved = view.timeSaved[range]
  const rows = SOURCES.map((source) => ({
    source,
    label: sourceLabel(source),
    value: breakdownValue(savedBy(saved, source)),
  }))
  const statistics = statisticsOf(view, insights, range)
  const shown = tellStatistics(statistics, range, insights, onHistory)
  // A dash stands for no value. The compact list leaves such sources out, while `Figure` gets all
  // the rows, dashes included.
  const sources = rows.filter(({ value }) => value !== '—')
  return (
    <section
      className="home-card home-saved"
      data-test="home-saved"
      data-range={range}
      data-compact={shown.length === 0 || undefined}
    >
      <header className="home-card-head">
        <h2>
          <BrandMark size={18} />
          {t('home.saved.title')}
        </h2>
        {ranges.length > 1 && <RangeTabs ranges={ranges} range={range} onPick={onRangeChange} />}
      </header>
      <Figure text={formatHomeDuration(saved.totalMs) ?? ''} rows={rows} />
      <p className="home-caption" data-test="home-since">
        {rangeCaption(range)}
      </p>
      {shown.length === 0 && sources.length > 0 && (
        <dl className="home-sources" data-test="home-saved-parts">
          {sources.map(({ source, label, value }) => (
            <div key={source} data-test={`home-part-${source}`}>
              <dt>{label}</dt>
              {sources.length > 1 && <dd>{value}</dd>}
            </div>
          ))}
        </dl>
      )}
      {shown.length > 0 && <div className="home-statistics">{shown}</div>}
    </section>
  )
}

/** One Tab stop; the arrow keys go from range to range. */
function RangeTabs({
  ranges,
  range,
  onPick,
}: {
  ranges: HomeTimeRange[]
  range: HomeTimeRange
  onPick: (range: HomeTimeRange) => void
}) {
  const list = useRef<HTMLDivElement>(null)
  const step = (by: number) => {
    // Adding the length keeps the index from going negative, as `%` keeps the sign: with three
    // ranges, left from index 0 gives (0 - 1 + 3) % 3 = 2, and right from 2 gives 0.
    const next = ranges[(ranges.indexOf(range) + by + ranges.length) % ranges.length]!
    onPick(next)
    // The button is already in the list, so it can take the focus before the new range is
    // rendered. A `tabIndex` of -1 bars the Tab key but not `focus()`.
    list.current?.querySelector<HTMLElement>(`[data-range="${next}"]`)?.focus()
  }
  return (
    <div
      ref={list}
      className="home-tabs"
      role="tablist"
      aria-label={t('home.saved.periodAria')}
      data-test="home-time-range"
    >
      {ranges.map((it) => (
        <button
          key={it}
          type="button"
          role="tab"
          className="home-tab"
          aria-selected={it === range}
          tabIndex={it === range ? 0 : -1}
          data-range={it}
          data-test={`home-range-${it}`}
          onClick={() => onPick(it)}
          onKeyDown={(event) => {
            if (event.key === 'ArrowRight') step(1)
            if (event.key === 'ArrowLeft') step(-1)
          }}
        >
          {RANGE_LABELS[it]()}
        </button>
      ))}
    </div>
  )
}

/** The time saved. Where it comes from shows while the pointer is there, and stays when the figure is pressed. */
function Figure({ text, rows }: { text: string; rows: { source: string; label: string; value: string }[] }) {
  const [hovered, setHovered] = useState(false)
  const [pinned, setPinned] = useState(false)
  const area = useRef<HTMLDivElement>(null)
  const id = useId()
  useEffect(() => {
    // The document is listened to just while the figure is pinned; the cleanup takes the listeners
    // off on unpinning and on unmount.
    if (!pinned) return
    const onPress = (event: PointerEvent) => {
      // A press inside the area is left to the button. Otherwise it would unpin first, and the
      // click that follows could find `pinned` false and pin it again.
      if (!area.current?.contains(event.target as Node)) setPinned(false)
    }
    const onKey = (event: KeyboardEvent) => event.key === 'Escape' && setPinned(false)
    document.addEventListener('pointerdown', onPress)
    document.addEventListener('keydown', onKey)
    return () => {
      document.removeEventListener('pointerdown', onPress)
      document.removeEventListener('keydown', onKey)
    }
  }, [pinned])
  // Unpinning leaves the breakdown open while the pointer is still over the area.
  const open = hovered || pinned
  return (
    <div
      ref={area}
      className="home-figure-area"
      onPointerEnter={() => setHovered(true)}
      onPointerLeave={() => setHovered(false)}
    >
      <button
        type="button"
        className="home-figure"
        data-test="home-figure-btn"
        aria-expanded={open}
        aria-controls={open ? id : undefined}
        onClick={() => setPinned(!pinned)}
      >
        <span data-test="home-figure">{text}</span>
      </button>
      {open && (
        <section
          id={id}
          className="home-breakdown"
          aria-label={t('home.saved.breakdownAria')}
          data-test="home-saved-breakdown"
        >
          <dl className="home-sources">
            {rows.map(({ source, label, value }) => (
              <div key={source} data-test={`home-break-${source}`}>
                <dt>{label}</dt>
                <dd>{value}</dd>
              </div>
            ))}
          </dl>
        </section>
      )}
    </div>
  )
}

const WINDOW_DAYS = { week: 7, month: 30, all: 30 }

const formatMultiple = (value: number) =>
  new Intl.NumberFormat(localeTag(), { maximumFractionDigits: 1 }).format(value)

/**
 * Builds the tiles in display order and skips figures with nothing to tell, so the result may be
 * empty. The two streak tiles share one key, which works because their range conditions exclude
 * each other.
 */
function tellStatistics(
  it: Statistics,
  range: HomeTimeRange,
  insights: InsightsView | null,
  onHistory: () => void,
): ReactNode[] {
  const shown: ReactNode[] = []
  // This tile is a button because it leads to the history, so it can't go through `add`, which
  // makes plain boxes.
  if (it.words > 0) {
    shown.push(
      <button
        key="words"
        type="button"
        className="home-statistic"
        data-test="home-total-history"
        title={insights?.milestoneText}
        onClick={onHistory}
      >
        <strong>{formatNumber(it.words)}</strong>
        <small>{t('home.stats.wordsDictated')}</small>
      </button>,
    )
  }
  const add = (test: string, figure: ReactNode, line: string) =>
    shown.push(
      <div key={test} className="home-statistic" data-test={test}>
        <strong>{figure}</strong>
        <small>{line}</small>
      </div>,
    )
  if (it.speed > 0) {
    const figure = (
      <>
        <WordsPerMinute wpm={it.speed} />
        {it.percentile && (
          <span className="home-percentile" data-test="home-speed-percentile">
            {it.percentile}
          </span>
        )}
      </>
    )
    add('home-speed', figure, t('home.stats.fasterThanTyping', { multiple: formatMultiple(it.multiple) }))
  }
  if (range === 'all' && it.currentStreak > 0) {
    // The best streak is named just when it beats the current one: 4 now and 9 at best shows both,
    // 9 and 9 shows the current one alone.
    const best = it.bestStreak > it.currentStreak
    add(
      'home-streak',
      t('home.stats.daysCount', { count: it.currentStreak }),
      best ? t('home.stats.currentStreakWithBest', { count: it.bestStreak }) : t('home.stats.currentStreak'),
    )
  }
  // A week with 3 active days reads 3 of 7, and a running streak moves to the second line.
  if (range !== 'all' && it.activeDays > 0) {
    add(
      'home-streak',
      t('home.stats.activeOfWindowDays', { active: it.activeDays, total: WINDOW_DAYS[range] }),
      it.currentStreak > 0
        ? t('home.stats.activeDaysWithStreak', { count: it.currentStreak })
        : t('home.stats.activeDays'),
    )
  }
  if (it.talking)
    add('home-dictation-time', it.talking, t('home.stats.dictationTimeWithCount', { count: it.dictations }))
  return shown
}

/** The number stands out from the unit, on whichever side of it the language puts that. */
const WordsPerMinute = ({ wpm }: { wpm: number }) => (
  <span className="home-wpm">
    {tParts('home.stats.wpm', { wpm: <span key="wpm">{formatNumber(wpm)}</span> }).map((piece) =>
      typeof piece === 'string' ? piece.trim() && <small key={piece}>{piece.trim()}</small> : piece,
    )}
  </span>
)
