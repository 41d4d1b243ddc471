/*
 * Draws Home's tiles, all through one shared button with a heading, a main line and a smaller line
 * below. One group follows the layout's flags and words each tile by what the person already has,
 * from a real outcome down to an invitation; the other lists what there is to try before anything
 * was done. The tiles keep no state, and a click leaves through the navigation functions handed
 * in.
 */
import './jump-tiles.css'
import type { ReactNode } from 'react'
import { formatHomeDuration } from '../../../shared/home/durations'
import { homeEmptyAlsoItems } from '../../../shared/home/outcomes'
import { t } from '../../../shared/i18n'
import type { HomeView } from '../../../shared/records/home'
import { BrandMark } from '../../kit/brand'
import { Icon, type IconName } from '../../kit/icons'
import { columns } from './grid'
import type { HomeGo } from './home-page'
import { hasListened, hasNotes, type Layout } from './layout'
import { rangeCaption, sourceLabel } from './saved-panel'
import { effectiveTimeRange, mainSource, shownTimeRanges } from './time-saved'

interface TileProps {
  test: string
  /**
   * A string is taken as the name of an icon, and anything else is drawn as it comes, so plain
   * text can't be passed here.
   */
  icon: IconName | ReactNode
  /**
   * Goes to the heading as a data attribute for styling; React leaves the attribute out when this
   * is undefined.
   */
  pillar?: 'notes' | 'listen'
  title: string
  line: string
  lineTest?: string
  meta: string
  onOpen: () => void
}

/**
 * The click handler is attached directly and so receives the click event. Callers wrap their
 * navigation in an arrow function, or the event would arrive as the id to open.
 */
function JumpTile({ test, icon, pillar, title, line, lineTest, meta, onOpen }: TileProps) {
  return (
    <button type="button" className="home-card jump-tile" data-test={test} onClick={onOpen}>
      <span className="jump-head home-tint" data-pillar={pillar}>
        {typeof icon === 'string' ? <Icon name={icon as IconName} size={14} /> : icon}
        <span>{title}</span>
        <Icon name="chevronRight" size={14} />
      </span>
      <strong data-test={lineTest}>{line}</strong>
      <small>{meta}</small>
    </button>
  )
}

interface Props {
  view: HomeView
  layout: Layout
  go: HomeGo
}

/** The ways to the other products, each with what came of it. */
export function JumpTiles({ view, layout, go }: Props) {
  // Flags that are off leave false in the list. Filtering them out matters for the count below,
  // which sets the columns: two tiles get two, while four get three and the last one wraps.
  const tiles = [
    layout.savedTile && <SavedTile key="saved" view={view} go={go} />,
    layout.notesTile && <NotesTile key="notes" view={view} onOpen={() => go.notes()} />,
    layout.listenTile && <ListenTile key="listen" view={view} onOpen={() => go.listen()} />,
    view.dictated && <HistoryTile key="history" count={view.historyCount} onOpen={() => go.history()} />,
  ].filter(Boolean)
  return (
    <nav className="home-grid" aria-label={t('home.jumps.aria')} style={columns(Math.min(3, tiles.length))}>
      {tiles}
    </nav>
  )
}

/**
 * A total that isn't found gives an empty value and word instead of failing.
 */
function totalChip({ totals }: HomeView, to: 'notes' | 'listen'): string {
  const { value = '', word = '' } = totals.find((total) => total.to === to) ?? {}
  return t('home.totals.chip', { value, word })
}

function NotesTile({ view, onOpen }: { view: HomeView; onOpen: () => void }) {
  const { line, meta, hasContent } = view.notesOutcome
  const has = hasNotes(view)
  // An outcome with content goes first, then the bare total, then the invitation. In the middle
  // case hasNotes was true without content, so a total was surely found for the chip.
  const [first, second] = hasContent
    ? [line, meta]
    : has
      ? [totalChip(view, 'notes'), t('home.notesOutcome.written')]
      : [t('home.empty.also.notes.title'), t('home.empty.also.notes.detail')]
  return (
    <JumpTile
      test={has ? 'home-total-notes' : 'home-jump-notes'}
      icon="notes"
      pillar="notes"
      title={t('home.jumps.notes.title')}
      line={first}
      meta={second}
      onOpen={onOpen}
    />
  )
}

function ListenTile({ view, onOpen }: { view: HomeView; onOpen: () => void }) {
  const { line, meta, hasContent } = view.listenOutcome
  // Also decides the test name, so a tile that shows real listening can be told from one that
  // merely invites.
  const has = hasListened(view)
  const [first, second] = hasContent
    ? [line, meta]
    : has
      ? [totalChip(view, 'listen'), t('home.listenOutcome.savedInListen')]
      : [t('home.empty.also.listen.title'), t('home.empty.also.listen.detail')]
  return (
    <JumpTile
      test={has ? 'home-total-listen' : 'home-jump-listen'}
      icon="headphones"
      pillar="listen"
      title={t('home.jumps.listen.title')}
      line={first}
      meta={second}
      onOpen={onOpen}
    />
  )
}

/**
 * The tile depends on having dictated, not on the count, so a count of 0 can occur and gets its
 * own text.
 */
function HistoryTile({ count, onOpen }: { count: number; onOpen: () => void }) {
  return (
    <JumpTile
      test="home-jump-history"
      icon="history"
      title={t('home.jumps.history.title')}
      line={count > 0 ? t('home.jumps.history.dictations', { count }) : t('home.jumps.history.empty')}
      meta={t('home.jumps.history.meta')}
      onOpen={onOpen}
    />
  )
}

/** The time saved, for somebody who hasn't dictated yet. */
function SavedTile({ view: { timeSaved }, go }: { view: HomeView; go: HomeGo }) {
  // Asks for the whole time and falls back to another range only if that one isn't shown.
  const range = effectiveTimeRange('all', shownTimeRanges(timeSaved))
  // The layout sets this tile only when at least one range is shown; the check covers the case
  // without any and satisfies the types.
  if (!range) return null
  // With a single source the small line names it; with several it names the range instead, since
  // one name would credit the whole sum to it.
  const { source, alone } = mainSource(timeSaved[range])
  // Picks the function by source and calls it without an id. It is called apart from its object,
  // so these functions must not rely on this.
  const open = { dictation: go.history, listen: go.listen, notes: go.notes }[source]
  return (
    <JumpTile
      test="home-saved-tile"
      icon={<BrandMark size={14} />}
      title={t('home.saved.title')}
      line={formatHomeDuration(timeSaved[range].totalMs) ?? ''}
      lineTest="home-figure"
      meta={alone ? sourceLabel(source) : rangeCaption(range)}
      onOpen={() => open()}
    />
  )
}

/**
 * The titles are functions so that the text is looked up at each render, in the language of that
 * moment, and not once when the module loads.
 */
const ALSO = {
  notes: { icon: 'notes', title: () => t('home.jumps.notes.title') },
  listen: { icon: 'headphones', title: () => t('home.jumps.listen.title') },
} as const

/** What else there is, before anything has been done. */
export function AlsoTiles({ also, go }: { also: HomeView['also']; go: HomeGo }) {
  // An empty list falls back to the standard items. The dictionary is taken out of either list, as
  // it has no tile here.
  const items = (also.length > 0 ? also : homeEmptyAlsoItems()).filter(({ id }) => id !== 'dictionary')
  return (
    <section className="home-also" data-test="home-also">
      <h2>{t('home.empty.alsoHeading')}</h2>
      <div className="home-grid" style={columns(items.length)}>
        {items.map(({ id, title, detail }) => {
          // Every id other than listen is drawn and opened as notes.
          const pillar = id === 'listen' ? 'listen' : 'notes'
          return (
            <JumpTile
              key={id}
              test={`home-also-${id}`}
              icon={ALSO[pillar].icon}
              pillar={pillar}
              title={ALSO[pillar].title()}
              line={title}
              meta={detail}
              onOpen={() => go[pillar]()}
            />
          )
        })}
      </div>
    </section>
  )
}
