import './history.css'
import { useId, useMemo, useRef } from 'react'
import { t, tParts } from '../../../shared/i18n'
import type { HistoryItem, HistorySources } from '../../../shared/records/history'
import { matchLine } from '../../../shared/search'
import { TargetAppIcon } from '../../kit/app-icon'
import { ravvel } from '../../kit/bridge'
import { IconButton, KeyCap } from '../../kit/controls'
import { Icon } from '../../kit/icons'
import { useLive } from '../../kit/live'
import { Menu, MenuItem, MenuRule } from '../../kit/menu'
import { SearchHighlight, SearchNoMatches, SearchResultCount } from '../../kit/search-field'
import { clockTime } from '../../kit/times'
import { scrollToTop, VirtualList } from '../../kit/virtual-list'
import { dictationOneLine } from '../library/dictation-text'
import {
  dayRowHeading,
  groupHistoryByDay,
  type HistoryListRow,
  historyExampleItems,
  historyRowPreview,
  historySourceLabel,
} from './rows'

export type RowAction = 'copy' | 'repolish' | 'word' | 'delete'

interface Props {
  /** Null until the first page has arrived. */
  items: HistoryItem[] | null
  query: string
  hotkey: string
  copiedId: string | null
  onOpen: (id: string) => void
  onAct: (id: string, action: RowAction) => void
  menuFor: string | null
  onMenu: (id: string | null) => void
  hasMore: boolean
  loading: boolean
  onMore: () => void
  memoryKey: string
  total: number | undefined
  onClearQuery: () => void
}

const HEIGHTS = { firstDay: 26, day: 50, row: 86 }

const estimate = (row: HistoryListRow) =>
  row.kind === 'row' ? HEIGHTS.row : row.first ? HEIGHTS.firstDay : HEIGHTS.day

export function HistoryList(props: Props) {
  const { items, query, hasMore, loading, total, menuFor, copiedId } = props
  const sources = useHistorySources()
  const example = items?.length === 0 && !query && !hasMore
  const rows = useMemo(
    () => groupHistoryByDay(example ? historyExampleItems() : (items ?? []), example),
    [items, example],
  )

  if (!items) return <HistorySkeleton />
  const searching = query !== '' && items.length === 0 && (hasMore || loading)
  const draw = (row: HistoryListRow) =>
    row.kind === 'day' ? (
      <h2 className="history-day" data-first={row.first || undefined}>
        {dayRowHeading(row.time)}
      </h2>
    ) : (
      <div className="history-card" data-top={row.top || undefined} data-bottom={row.bottom || undefined}>
        {example ? (
          <ExampleRow item={row.item} />
        ) : (
          <HistoryRow
            item={row.item}
            query={query}
            source={historySourceLabel(row.item, sources)}
            copied={row.item.id === copiedId}
            menu={row.item.id === menuFor}
            onOpen={props.onOpen}
            onAct={props.onAct}
            onMenu={props.onMenu}
          />
        )}
      </div>
    )

  return (
    <div className="history" data-search-for={query}>
      {example && <EmptyHistory hotkey={props.hotkey} />}
      {searching && (
        <p className="search-count" role="status">
          {t('library.history.searching')}
        </p>
      )}
      {query !== '' && items.length === 0 && !searching && (
        <SearchNoMatches
          what={t('library.history.noMatchWhat')}
          query={query}
          test="history-none"
          onClear={props.onClearQuery}
        />
      )}
      {query !== '' && items.length > 0 && (
        <SearchResultCount count={total ?? items.length} more={total === undefined && hasMore} />
      )}
      <div inert={example} className={example ? 'history-examples' : undefined}>
        <VirtualList
          rows={rows}
          estimate={estimate}
          draw={draw}
          hasMore={hasMore}
          onEnd={props.onMore}
          memoryKey={props.memoryKey}
          test="history-list"
        />
      </div>
      {hasMore && items.length > 0 && loading && <HistorySkeleton />}
    </div>
  )
}

export const historyRowId = (dictation: string) => `dictation-${dictation}`

interface RowProps {
  item: HistoryItem
  query: string
  source: string
  copied: boolean
  menu: boolean
  onOpen: Props['onOpen']
  onAct: Props['onAct']
  onMenu: Props['onMenu']
}

function HistoryRow({ item, query, source, copied, menu, onOpen, onAct, onMenu }: RowProps) {
  const more = useRef<HTMLButtonElement>(null)
  const [about, text] = [useId(), useId()]
  const found = query && matchLine([dictationOneLine(item.formatted), item.raw], query)
  return (
    // A row holds buttons of its own, so that it can't be one.
    // biome-ignore lint/a11y/useSemanticElements: see above.
    <div
      className="history-row"
      id={historyRowId(item.id)}
      role="button"
      tabIndex={0}
      aria-labelledby={`${about} ${text}`}
      data-testid="history-row"
      data-search-result
      data-on={menu || undefined}
      onClick={() => onOpen(item.id)}
      onKeyDown={(event) => {
        if (event.target !== event.currentTarget) return
        if (event.key === 'Enter' || event.key === ' ') onOpen(item.id)
        else if (!walkRows(event.key, event.currentTarget)) return
        event.preventDefault()
      }}
    >
      <div id={about} className="history-meta">
        <TargetAppIcon name={item.appName} bundleId={item.appBundleId} size={18} />
        <span className="history-origin">
          <time>{clockTime(item.createdAt)}</time>
          {source && (
            <>
              {' · '}
              <span data-test="history-row-source">{source}</span>
            </>
          )}
        </span>
      </div>
      <p id={text} className="history-text">
        <SearchHighlight text={found || historyRowPreview(item.formatted)} query={query} />
      </p>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: only keeps clicks on its buttons from opening the row. */}
      <div
        className="history-actions"
        data-copied={copied || undefined}
        onClick={(event) => event.stopPropagation()}
        onKeyDown={(event) => event.stopPropagation()}
      >
        {copied ? (
          <span className="copied" role="status" data-test="history-row-copied">
            <Icon name="check" size={14} />
            {t('common.copied')}
          </span>
        ) : (
          <IconButton
            icon="copy"
            label={t('common.copy')}
            test="history-row-copy-btn"
            onClick={() => onAct(item.id, 'copy')}
          />
        )}
        <IconButton
          ref={more}
          icon="more"
          label={t('library.common.more')}
          test="history-row-more"
          aria-haspopup="menu"
          aria-expanded={menu}
          onClick={() => onMenu(menu ? null : item.id)}
        />
        {menu && (
          <HistoryRowMenu
            trigger={more}
            onClose={() => onMenu(null)}
            onAct={(action) => onAct(item.id, action)}
          />
        )}
      </div>
    </div>
  )
}

interface RowMenuProps {
  trigger: React.RefObject<HTMLButtonElement | null>
  onClose: () => void
  onAct: (action: RowAction) => void
}

function HistoryRowMenu({ trigger, onClose, onAct }: RowMenuProps) {
  return (
    <Menu trigger={trigger} label={t('library.common.more')} onClose={onClose}>
      <MenuItem icon="copy" test="history-row-copy" onClick={() => onAct('copy')}>
        {t('common.copy')}
      </MenuItem>
      <MenuItem icon="sparkle" test="history-row-repolish" onClick={() => onAct('repolish')}>
        {t('library.history.menu.repolish')}
      </MenuItem>
      <MenuItem icon="bookPlus" test="history-row-word" onClick={() => onAct('word')}>
        {t('library.dictionary.dialog.addTitle')}
      </MenuItem>
      <MenuRule />
      <MenuItem icon="trash" danger test="history-row-delete" onClick={() => onAct('delete')}>
        {t('common.delete')}
      </MenuItem>
    </Menu>
  )
}

function ExampleRow({ item }: { item: HistoryItem }) {
  return (
    <div className="history-row" data-testid="history-row">
      <div className="history-meta">
        <TargetAppIcon name={item.appName} size={18} />
        <span data-test="history-row-source">{item.appName}</span>
      </div>
      <p className="history-text">{item.formatted}</p>
    </div>
  )
}

function EmptyHistory({ hotkey }: { hotkey: string }) {
  return (
    <section className="history-empty" data-test="history-empty">
      <Icon name="history" size={20} />
      <p>
        <strong>{t('library.history.empty.title')}</strong>{' '}
        {tParts('library.history.empty.body', { hotkey: <KeyCap key="hotkey">{hotkey}</KeyCap> })}
      </p>
    </section>
  )
}

function HistorySkeleton() {
  return (
    <div className="history-skeleton" data-test="history-loading" aria-hidden="true">
      <span />
      <span />
      <span />
    </div>
  )
}

const useHistorySources = (): HistorySources | null =>
  useLive(ravvel.history.sources, { changes: [ravvel.history.onChanged] }).value

const drawnRows = () => Array.from(document.querySelectorAll<HTMLElement>('[data-testid="history-row"]'))

/** Before a row goes: the one below it goes on with the focus, or else the one above. */
export function leaveRow(dictation: string): void {
  const rows = drawnRows()
  const place = rows.findIndex((it) => it.id === historyRowId(dictation))
  const next = rows[place + 1] ?? rows[place - 1]
  next?.focus({ preventScroll: true })
}

/** The arrow keys move from row to row, Home goes to the newest; answers whether the key was one of them. */
function walkRows(key: string, row: HTMLElement): boolean {
  if (key === 'Home') {
    scrollToTop(row)
    return true
  }
  const step = { ArrowDown: 1, ArrowUp: -1 }[key]
  if (!step) return false
  const rows = drawnRows()
  const next = rows[rows.indexOf(row) + step]
  next?.focus({ preventScroll: true })
  next?.scrollIntoView({ block: 'nearest' })
  return true
}
