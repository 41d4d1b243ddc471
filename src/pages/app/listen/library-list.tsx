/*
 * Draws the library as a grouped, searchable list of rows, or the notice that fits when there are
 * no rows to show. It holds no state of its own: which menu is open and which title is being
 * edited come from the owner, and choices go back through `onAct` and `onRename`. `ListenList`
 * takes out what the list needs and passes the remaining tools on to each row, whose menu turns an
 * entry into a `RowAction`. The download entries depend on the state of the row's download.
 */
import './library.css'
import type { ListenKind } from '@ravvel/contract/listen'
import { useMemo } from 'react'
import { type MessageKey, t } from '../../../shared/i18n'
import type { ListenDownloadState, ListenGroupName, ListenRow } from '../../../shared/records/listen'
import { Button } from '../../kit/controls'
import { EmptyPage } from '../../kit/empty-page'
import { GroupedList } from '../../kit/grouped-list'
import { Icon } from '../../kit/icons'
import { ListRow } from '../../kit/list-row'
import { type Choose, MenuItem, MenuRule } from '../../kit/menu'
import { groupRows } from '../../kit/row-groups'
import { SearchHighlight, SearchNoMatches, SearchResultCount } from '../../kit/search-field'
import { DownloadBadge, LISTEN_KIND_ICONS, ListenArt, pauseReason } from './art'
import { clipTitle, ListenTitleField } from './titles'

/**
 * Only names for what was chosen; the owner of the list carries them out.
 */
export type RowAction =
  'rename' | 'restart' | 'download' | 'stop' | 'removeDownload' | 'resetTitle' | 'remove'

interface RowTools {
  query: string
  /**
   * One id for the whole list, so at most one row has its menu open.
   */
  menuFor: string | null
  onMenu: (id: string | null) => void
  /**
   * Likewise a single id: starting to rename a second row ends the editing of the first.
   */
  renamingId: string | null
  /** Null leaves the title as it was. */
  onRename: (row: ListenRow, title: string | null) => void
  onOpen: (id: string) => void
  onAct: (row: ListenRow, action: RowAction) => void
}

interface Props extends RowTools {
  rows: ListenRow[]
  signedIn: boolean
  /** False when this computer has no database to keep items in. */
  available: boolean
  /**
   * Decides between "still searching" and "no matches", so it must turn false once everything was
   * looked through.
   */
  hasMore: boolean
  loading: boolean
  onMore: () => void
  onAdd: () => void
  onClearQuery: () => void
}

const ROW_HEIGHT = 66
/**
 * The limit given to `clipTitle` for the old title in the menu.
 */
const ORIGINAL_SHOWN = 48

/**
 * Typed over all group names, so a new group does not compile until it has a heading here. The
 * names themselves also make the test ids: "In progress" becomes `listen-group-in-progress`.
 */
const GROUP_TEXTS: Readonly<Record<ListenGroupName, MessageKey>> = {
  'In progress': 'listen.group.inProgress',
  'Not started': 'listen.group.notStarted',
  Finished: 'listen.group.finished',
}

export function ListenList(props: Props) {
  // `query` is taken out because the list reads it too, and is handed to the rows again by name;
  // `tools` holds the rest of `RowTools`.
  const { rows, query, signedIn, available, hasMore, loading, onMore, onAdd, onClearQuery, ...tools } = props
  // Grouped anew only when `rows` is another array, so a changed row has to arrive in a new array
  // and not be altered in place.
  const entries = useMemo(
    () =>
      groupRows(
        rows,
        ({ id }) => id,
        ({ group }) => group,
      ),
    [rows],
  )

  // Comes before the checks for empty rows, since without a database the list would otherwise pass
  // for an empty library.
  if (!available) {
    return (
      <div className="listen-notice" data-test="listen-empty">
        <Icon name="headphones" size={20} />
        <strong>{t('listen.list.noStore.title')}</strong>
        <p>{t('listen.list.noStore.detail')}</p>
      </div>
    )
  }
  // No rows yet does not mean no matches while more can still arrive, so this has to stand before
  // the next check.
  if (rows.length === 0 && query && (hasMore || loading)) {
    return (
      <div className="listen-notice" role="status" data-test="listen-searching">
        <strong>{t('listen.list.searching')}</strong>
      </div>
    )
  }
  if (rows.length === 0 && query) {
    const what = t('listen.list.noMatchesWhat')
    return <SearchNoMatches what={what} query={query} test="listen-empty" onClear={onClearQuery} />
  }
  // With `hasMore` still true and no query, an empty list falls through to `GroupedList`, whose
  // `onEnd` can ask for more.
  if (rows.length === 0 && !hasMore) return <EmptyLibrary signedIn={signedIn} onAdd={onAdd} />
  return (
    <div data-test="listen-list" data-search-for={query}>
      {query && <SearchResultCount count={rows.length} more={hasMore} />}
      <GroupedList
        entries={entries}
        heading={(group) => (
          <span data-test={`listen-group-${group.toLowerCase().replace(/\s+/g, '-')}`}>
            {t(GROUP_TEXTS[group])}
          </span>
        )}
        rowHeight={ROW_HEIGHT}
        draw={(row) => <ItemRow row={row} query={query} {...tools} />}
        hasMore={hasMore}
        onEnd={onMore}
        memoryKey={`listen:${query}`}
        label={t('listen.title')}
        test="listen-vlist"
      />
    </div>
  )
}

/**
 * The way back from an open item finds its row by this id, so rows and `useWayBack` must both take
 * it from here.
 */
export const listenRowId = (item: string) => `listen-${item}`

/**
 * While its title is edited a row cannot be opened, so a click into the field stays there. Saving
 * passes the typed text on, and cancelling passes null. `at` is a percentage used as a width: 40
 * fills two fifths of the bar, 0 draws it empty and null leaves it out.
 */
function ItemRow({ row, ...tools }: RowTools & { row: ListenRow }) {
  const { id, kind, title, from, sourceUrl, host, bookId, at, left, download } = row
  const { query, menuFor, onMenu, renamingId, onRename, onOpen, onAct } = tools
  const isRenaming = renamingId === id
  return (
    <ListRow
      className="listen-row"
      id={listenRowId(id)}
      data-test={`listen-row-${id}`}
      onOpen={isRenaming ? undefined : () => onOpen(id)}
      menu={{
        label: t('listen.row.more'),
        test: `listen-more-${id}`,
        open: menuFor === id,
        // Closing clears the id, whichever row had it.
        onOpen: (open) => onMenu(open ? id : null),
        children: (choose) => (
          <ItemMenu row={row} choose={choose} act={(action) => () => onAct(row, action)} />
        ),
      }}
    >
      <ListenArt kind={kind} bookId={bookId} sourceUrl={sourceUrl} host={host} />
      <div className="listen-row-text">
        {isRenaming ? (
          <ListenTitleField
            value={title}
            onSave={(typed) => onRename(row, typed)}
            onCancel={() => onRename(row, null)}
          />
        ) : (
          <strong dir="auto" data-test={`listen-title-${id}`}>
            <SearchHighlight text={title} query={query} />
          </strong>
        )}
        <small>
          <SearchHighlight text={from} query={query} />
        </small>
      </div>
      {at !== null && (
        <span className="listen-heard" aria-hidden="true">
          <span style={{ width: `${at}%` }} />
        </span>
      )}
      <span className="listen-left">
        <DownloadBadge download={download} />
        {left}
      </span>
    </ListRow>
  )
}

interface MenuProps {
  row: ListenRow
  choose: Choose
  /**
   * Naming an action only makes the handler, which `choose` then wraps; `onAct` is not called
   * while the menu is being drawn.
   */
  act: (action: RowAction) => () => void
}

/**
 * The old title and the entry that brings it back appear only when the row has an `originalTitle`.
 */
function ItemMenu({ row: { download, originalTitle }, choose, act }: MenuProps) {
  return (
    <>
      <MenuItem icon="pencil" test="listen-rename" onClick={choose(act('rename'))}>
        {t('listen.row.rename')}
      </MenuItem>
      <MenuItem icon="undo" test="listen-restart" onClick={choose(act('restart'))}>
        {t('listen.row.startOver')}
      </MenuItem>
      <MenuRule />
      <DownloadItems download={download} choose={choose} act={act} />
      {originalTitle && (
        <>
          <MenuRule />
          <p className="listen-menu-note" data-test="listen-original-title">
            <small>{t('listen.rename.original')}</small>
            {clipTitle(originalTitle, ORIGINAL_SHOWN)}
          </p>
          <MenuItem icon="refresh" test="listen-reset-title" onClick={choose(act('resetTitle'))}>
            {t('listen.rename.reset')}
          </MenuItem>
        </>
      )}
      <MenuRule />
      <MenuItem icon="trash" danger test="listen-remove" onClick={choose(act('remove'))}>
        {t('listen.row.remove')}
      </MenuItem>
    </>
  )
}

interface DownloadItemsProps extends Omit<MenuProps, 'row'> {
  download: ListenDownloadState | undefined
}

function DownloadItems({ download, choose, act }: DownloadItemsProps) {
  // No state offers only the download. Downloading offers stop and remove; paused gives its reason
  // and offers download and remove; any other state offers remove alone.
  const state = download?.state
  return (
    <>
      {state === 'paused' && (
        <p className="listen-menu-note" data-test="listen-download-reason">
          {pauseReason(download as Extract<ListenDownloadState, { state: 'paused' }>)}
        </p>
      )}
      {(!state || state === 'paused') && (
        <MenuItem icon="download" test="listen-download" onClick={choose(act('download'))}>
          {t('listen.download.download')}
        </MenuItem>
      )}
      {state === 'downloading' && (
        <MenuItem icon="stop" test="listen-download-stop" onClick={choose(act('stop'))}>
          {t('listen.download.stop')}
        </MenuItem>
      )}
      {state && (
        <MenuItem icon="close" test="listen-download-remove" onClick={choose(act('removeDownload'))}>
          {t('listen.download.remove')}
        </MenuItem>
      )}
    </>
  )
}

/**
 * Each kind is part of two message keys, so adding one here also needs its `title` and `sub`
 * texts. `as const` keeps the exact words, from which those keys are built.
 */
const SAMPLES = ['book', 'article', 'pdf', 'note'] as const satisfies ListenKind[]

const EmptyLibrary = ({ signedIn, onAdd }: { signedIn: boolean; onAdd: () => void }) => (
  <EmptyPage
    icon="headphones"
    title={t('listen.list.empty.title')}
    line={t('listen.list.empty.line')}
    actions={
      <Button look="primary" icon="plus" test="listen-empty-add" disabled={!signedIn} onClick={onAdd}>
        {t('listen.list.empty.add')}
      </Button>
    }
    examplesHeading={t('listen.list.samples.label')}
    examples={SAMPLES.map((kind) => ({
      icon: LISTEN_KIND_ICONS[kind],
      title: t(`listen.list.samples.${kind}.title`),
      sub: t(`listen.list.samples.${kind}.sub`),
    }))}
    test="listen-empty"
  />
)
