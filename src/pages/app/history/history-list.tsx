/*
 * Draws the dictations grouped by day, the notes that belong to a search, and example rows in
 * place of an empty history. The parent owns the items, the query, the paging, the open menu and
 * the copied mark; rows report back through callbacks with their dictation's id. Only the sources
 * that label the rows are fetched here. Whether the skeleton, the examples, the searching note,
 * the no-match note or results show follows from `items`, `query`, `hasMore` and `loading`
 * together.
 */
import './history.css'
import { useMemo } from 'react'
import { getLocale, t, tParts } from '../../../shared/i18n'
import type { HistoryItem, HistorySources } from '../../../shared/records/history'
import { matchLine } from '../../../shared/search'
import { TargetAppIcon } from '../../kit/app-icon'
import { ravvel } from '../../kit/bridge'
import { KeyCap } from '../../kit/controls'
import { GroupedList } from '../../kit/grouped-list'
import { Icon } from '../../kit/icons'
import { ListRow } from '../../kit/list-row'
import { useLive } from '../../kit/live'
import { Skeleton } from '../../kit/loaded'
import { type Choose, MenuItem, MenuRule } from '../../kit/menu'
import { SearchHighlight, SearchNoMatches, SearchResultCount } from '../../kit/search-field'
import { clockTime } from '../../kit/times'
import { dictationOneLine } from '../library/dictation-text'
import {
  dayRowHeading,
  groupHistoryByDay,
  historyExampleItems,
  historyRowPreview,
  historySourceLabel,
} from './rows'

/**
 * Sent to the parent with the row's id. The row's own button and the entry in its menu both send
 * `copy`.
 */
export type RowAction = 'copy' | 'repolish' | 'word' | 'delete'

interface Props {
  /** Null until the first page has arrived. */
  items: HistoryItem[] | null
  /**
   * Empty when there is no search.
   */
  query: string
  hotkey: string
  /**
   * The one row that says it has copied; a copy from another row moves the mark there once the
   * parent changes the id.
   */
  copiedId: string | null
  onOpen: (id: string) => void
  onAct: (id: string, action: RowAction) => void
  /**
   * A single id for the whole list, so two rows can't have their menus open at once.
   */
  menuFor: string | null
  onMenu: (id: string | null) => void
  hasMore: boolean
  loading: boolean
  onMore: () => void
  memoryKey: string
  /**
   * Undefined while the full number isn't known; the number of loaded items is shown instead.
   */
  total: number | undefined
  onClearQuery: () => void
}

const ROW_HEIGHT = 86

export function HistoryList(props: Props) {
  const { items, query, hasMore, loading, total, menuFor, copiedId } = props
  const sources = useHistorySources()
  // Examples need a history known to be empty: a page has come, it holds nothing, no search
  // narrows it and no further page is left. While `items` is null the comparison is false, so
  // examples don't flash up during loading.
  const example = items?.length === 0 && !query && !hasMore
  // The locale is among the dependencies so that a change of language rebuilds the groups even
  // when the items stay the same.
  const entries = useMemo(
    () => groupHistoryByDay(example ? historyExampleItems() : (items ?? []), example),
    [items, example, getLocale()],
  )

  // Stands below the hooks on purpose: they have to run in the same order at every render, also
  // before the first page is there.
  if (!items) return <Skeleton test="history-loading" />
  // No items so far doesn't yet mean no match. While further pages remain or one is loading, the
  // list says that it is searching; the no-match note waits until both `hasMore` and `loading` are
  // false.
  const searching = query !== '' && items.length === 0 && (hasMore || loading)
  const draw = (item: HistoryItem) =>
    example ? (
      <ExampleRow item={item} />
    ) : (
      <HistoryRow
        item={item}
        query={query}
        source={historySourceLabel(item, sources)}
        copied={item.id === copiedId}
        menu={item.id === menuFor}
        onOpen={props.onOpen}
        onAct={props.onAct}
        onMenu={props.onMenu}
      />
    )

  // With 30 items loaded, more to come and no `total`, the count is 30 with `more` set; a `total`
  // of 120 gives 120 without it. `inert` keeps the example rows out of reach of focus and clicks.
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
        <GroupedList
          entries={entries}
          heading={dayRowHeading}
          rowHeight={ROW_HEIGHT}
          draw={draw}
          hasMore={hasMore}
          onEnd={props.onMore}
          memoryKey={props.memoryKey}
          label={t('shell.nav.history')}
          test="history-list"
        />
      </div>
      {hasMore && items.length > 0 && loading && <Skeleton test="history-loading" />}
    </div>
  )
}

/**
 * The element id of a dictation's row, so that other code can find it in the page: `abc` gives
 * `dictation-abc`.
 */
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
  // A search looks in the raw speech too, so a row can show a line with words that the polished
  // text no longer has. Without a query or a matching line the usual preview is drawn.
  const found = query && matchLine([dictationOneLine(item.formatted), item.raw], query)
  // Binds the action first and returns the handler, so `act('copy')` can be passed on as it is and
  // calls `onAct` only when pressed.
  const act = (action: RowAction) => () => onAct(item.id, action)
  return (
    <ListRow
      className="history-row"
      id={historyRowId(item.id)}
      data-testid="history-row"
      onOpen={() => onOpen(item.id)}
      actions={<CopyAction copied={copied} onClick={act('copy')} />}
      menu={{
        label: t('library.common.more'),
        test: 'history-row-more',
        open: menu,
        // Closing reports null, since the parent keeps just one id for all rows.
        onOpen: (open) => onMenu(open ? item.id : null),
        children: (choose) => <HistoryRowMenu choose={choose} act={act} />,
      }}
    >
      <div className="history-meta">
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
      <p className="history-text" dir="auto">
        <SearchHighlight text={found || historyRowPreview(item.formatted)} query={query} />
      </p>
    </ListRow>
  )
}

/** Stays the same button while it says that it has copied, so that it keeps the focus. */
function CopyAction({ copied, onClick }: { copied: boolean; onClick: () => void }) {
  // The status element stays in the page and only its text changes, because screen readers
  // announce a change inside an existing live region more dependably than a region that arrives
  // with its text.
  return (
    <>
      <button
        type="button"
        className={copied ? 'copied' : 'icon-button'}
        title={t('common.copy')}
        data-test="history-row-copy-btn"
        data-said={copied || undefined}
        onClick={onClick}
      >
        <Icon name={copied ? 'check' : 'copy'} size={copied ? 14 : 16} />
        {copied && <span data-test="history-row-copied">{t('common.copied')}</span>}
      </button>
      <span role="status" className="visually-hidden">
        {copied && t('common.copied')}
      </span>
    </>
  )
}

interface RowMenuProps {
  choose: Choose
  act: (action: RowAction) => () => void
}

/**
 * Each handler is bound to the row by `act` and then wrapped by the menu's `choose`.
 */
const HistoryRowMenu = ({ choose, act }: RowMenuProps) => (
  <>
    <MenuItem icon="copy" test="history-row-copy" onClick={choose(act('copy'))}>
      {t('common.copy')}
    </MenuItem>
    <MenuItem icon="sparkle" test="history-row-repolish" onClick={choose(act('repolish'))}>
      {t('library.history.menu.repolish')}
    </MenuItem>
    <MenuItem icon="bookPlus" test="history-row-word" onClick={choose(act('word'))}>
      {t('library.dictionary.dialog.addTitle')}
    </MenuItem>
    <MenuRule />
    <MenuItem icon="trash" danger test="history-row-delete" onClick={choose(act('delete'))}>
      {t('common.delete')}
    </MenuItem>
  </>
)

/**
 * Has no way to open, no actions and no menu, as no stored dictation stands behind it. It shares
 * the class and test id of real rows, so a test that counts rows finds these as well.
 */
const ExampleRow = ({ item }: { item: HistoryItem }) => (
  <ListRow className="history-row" data-testid="history-row">
    <div className="history-meta">
      <TargetAppIcon name={item.appName} size={18} />
      <span data-test="history-row-source">{item.appName}</span>
    </div>
    <p className="history-text">{item.formatted}</p>
  </ListRow>
)

/**
 * The key cap goes into the sentence as an element under the name `hotkey`, which leaves it to
 * each translation where it stands.
 */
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

/**
 * Listens for changes to the history, so the labels can follow new dictations. It may be null, and
 * `draw` passes that on, so rows don't wait for the sources.
 */
const useHistorySources = (): HistorySources | null =>
  useLive(ravvel.history.sources, { changes: [ravvel.history.onChanged] }).value
