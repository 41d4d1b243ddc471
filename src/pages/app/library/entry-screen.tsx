/*
 * Draws the page behind both the dictionary and the snippets, and holds its state: scope, source
 * filter, sort, search, open dialog and last error. The entries of the library pass through scope,
 * source, sort and search in that order, and end as grouped rows. What differs between the two
 * pages comes in through kind, row, dialog and tray; rows and tray get tools to open a dialog or
 * make a change. A change that succeeds reloads the library, so the rows follow from the view and
 * are not edited here.
 */
import { type ReactNode, useEffect, useMemo, useState } from 'react'
import { t } from '../../../shared/i18n'
import type { LibraryAnswer, LibraryView } from '../../../shared/records/library'
import { filterBy } from '../../../shared/search'
import { Button } from '../../kit/controls'
import { GroupedList } from '../../kit/grouped-list'
import { groupRows } from '../../kit/row-groups'
import { SearchNoMatches } from '../../kit/search-field'
import { readStored, writeStored } from '../../kit/storage'
import type { App } from '../app'
import { Frame } from '../frame'
import {
  type Chip,
  LibraryBanner,
  LibraryError,
  LibraryScopeBar,
  LibraryUnavailable,
  PageTitle,
  SourceFilterBar,
  scopeName,
} from './list-controls'
import { type Entry, inScope, ofSource, type Scope, type Sort, type SourceFilter, sorted } from './list-rules'
import { isTeam, useLibrary } from './use-library'

/** What an open dialog is for. */
export type EntryDialog<Item> =
  { kind: 'edit'; item?: Item; share: boolean } | { kind: 'import'; share: boolean }

/** What the dictionary and the snippets say differently. */
interface EntryTexts {
  title: string
  search: string
  what: string
  inviteToImport: string
  inviteToAdd: string
  emptyLearned: string
  emptyManual: string
  personal: { title: string; body: string }
  /**
   * solo is for a person without a team, empty for a team that has shared nothing yet.
   */
  shared: { title: string; solo: string; empty: (workspace?: string) => string }
  addShared: string
}

/**
 * Keep an instance at module level: the memos and the effect below depend on its identity, and one
 * made anew for each drawing would run them every time.
 */
export interface EntryKind<Item extends Entry> {
  page: 'dictionary' | 'snippets'
  /** The list's test id, and the one that the others are made of. */
  list: 'words' | 'snippets'
  one: 'word' | 'snippet'
  /**
   * Where the dismissal of the personal banner is stored, as 1.
   */
  bannerKey: string
  items: (view: LibraryView) => Item[]
  name: (item: Item) => string
  fields: (item: Item) => string[]
  /** Changes whenever the fields do. */
  searchKey: (item: Item) => string
  texts: () => EntryTexts
  chips: { personal: () => Chip[]; shared: () => Chip[]; label?: () => string }
  /** A way to add something from the personal banner. */
  addLabel?: () => string
}

export interface RowTools<Item> {
  view: LibraryView
  scope: Scope
  query: string
  open: (dialog: EntryDialog<Item> | null) => void
  /** Carries out a change, and says why it failed. */
  act: (change: Promise<LibraryAnswer>, failure: string) => void
}

interface Props<Item extends Entry> {
  app: App
  kind: EntryKind<Item>
  row: (item: Item, tools: RowTools<Item>) => ReactNode
  dialog: (dialog: EntryDialog<Item>, view: LibraryView, close: () => void) => ReactNode
  /** Stands above the list while nothing is searched for. */
  tray?: (tools: RowTools<Item>) => ReactNode
}

const ROW_HEIGHT = 48

declare global {
  interface Window {
    /** Automated runs open a dialog or search through this. */
    __ravvelLib?: (command: { add?: string; close?: boolean; query?: string; style?: string }) => void
  }
}

/** The dictionary or the snippets: one list, with its scopes, its search and what explains it. */
export function EntryScreen<Item extends Entry>({ app, kind, row, dialog: drawDialog, tray }: Props<Item>) {
  const { view, isRead, refreshing, reload } = useLibrary()
  const [scope, setScope] = useState<Scope>('all')
  const [source, setSource] = useState<SourceFilter>('all')
  const [sort, setSort] = useState<Sort>('az')
  const [query, setQuery] = useState('')
  const [dialog, setDialog] = useState<EntryDialog<Item> | null>(null)
  const [error, setError] = useState<string | null>(null)
  const [dismissed, setDismissed] = useState(() => readStored(kind.bannerKey) === '1')

  const texts = kind.texts()
  const team = isTeam(view)
  // The shared scope without a team has nothing to list: an invitation takes the place of the
  // list, and adding and importing are switched off.
  const solo = scope === 'shared' && !team
  const all = kind.items(view)
  // Kept apart from the source filter, because the banners and the filter bar need the entries of
  // the scope as they are before it.
  const scoped = useMemo(() => all.filter((item) => inScope(item, scope)), [all, scope])
  const ordered = useMemo(
    () =>
      sorted(
        scoped.filter((item) => ofSource(item, source)),
        sort,
        kind.name,
      ),
    [scoped, source, sort, kind],
  )
  const shown = useMemo(() => filterBy(ordered, query, kind.searchKey, kind.fields), [ordered, query, kind])
  const entries = useMemo(() => groupRows(shown, ({ id }) => id), [shown])
  // Blanks alone do not count as a search, so the banners stay.
  const isBlank = query.trim() === ''

  useEffect(() => {
    // The order matters when a command carries both: add and then close ends with no dialog. An
    // empty query is carried out too, as it differs from undefined, and clears the search.
    window.__ravvelLib = ({ add, close, query: wanted }) => {
      if (add === kind.one) setDialog({ kind: 'edit', share: false })
      if (close) setDialog(null)
      if (wanted !== undefined) setQuery(wanted)
    }
    // Takes the hook away with the screen, so a command cannot reach the state of one that is
    // gone.
    return () => {
      window.__ravvelLib = undefined
    }
  }, [kind])

  // The change is already under way when it gets here. A promise that rejects is turned into the
  // same shape as a refusal, so both end in setError; a refusal with an empty message falls back
  // to failure. The reload comes with success alone, and an earlier error is cleared before the
  // wait.
  async function act(change: Promise<LibraryAnswer>, failure: string) {
    setError(null)
    const answer = await change.catch(() => ({ ok: false, message: failure }) as const)
    if (answer.ok) reload()
    else setError(answer.message || failure)
  }
  const tools: RowTools<Item> = { view, scope, query, open: setDialog, act }
  // A new entry starts out shared when it is added from the shared scope.
  const share = scope === 'shared'
  const actions = (
    <>
      <Button
        small
        test={`import-${kind.list}`}
        disabled={solo || !view.available}
        title={solo ? texts.inviteToImport : undefined}
        onClick={() => setDialog({ kind: 'import', share })}
      >
        {t('library.common.import')}
      </Button>
      <Button
        small
        look="primary"
        icon="plus"
        test={`add-${kind.one}`}
        disabled={solo || !view.available}
        title={solo ? texts.inviteToAdd : undefined}
        onClick={() => setDialog({ kind: 'edit', share })}
      >
        {t('library.common.addNew')}
      </Button>
    </>
  )

  // At most one of the two banners shows, as they want opposite scopes. Both wait for isRead, so a
  // library that is still being read does not pass for an empty one. The personal banner comes
  // back after its dismissal once the scope has no entries: with 0 in scope and dismissed true,
  // its last condition still holds. An empty list under a search gets the no-match note, and under
  // a source filter its own line.
  const list = (
    <>
      {isBlank && scope !== 'shared' && tray?.(tools)}
      {isRead && scope !== 'shared' && source === 'all' && isBlank && !(scoped.length > 0 && dismissed) && (
        <LibraryBanner
          test={kind.page === 'dictionary' ? 'dict-banner' : 'snippets-banner'}
          {...texts.personal}
          chips={kind.chips.personal()}
          chipsLabel={kind.chips.label?.()}
          action={
            kind.addLabel && {
              label: kind.addLabel(),
              test: `banner-add-${kind.one}`,
              onClick: () => setDialog({ kind: 'edit', share: false }),
            }
          }
          onDismiss={
            scoped.length > 0
              ? () => {
                  // Storage is for the next visit, the state hides the banner now.
                  writeStored(kind.bannerKey, '1')
                  setDismissed(true)
                }
              : undefined
          }
        />
      )}
      {isRead && scope === 'shared' && source === 'all' && isBlank && scoped.length === 0 && (
        <LibraryBanner
          test={kind.page === 'dictionary' ? 'dict-shared-empty' : 'snippets-shared-empty'}
          title={texts.shared.title}
          body={texts.shared.empty(view.workspace?.name)}
          chips={kind.chips.shared()}
          chipsLabel={kind.chips.label?.()}
          action={{
            label: texts.addShared,
            test: `banner-add-shared-${kind.one}`,
            primary: true,
            onClick: () => setDialog({ kind: 'edit', share: true }),
          }}
        />
      )}
      {shown.length > 0 && (
        <GroupedList
          entries={entries}
          rowHeight={ROW_HEIGHT}
          draw={(item) => row(item, tools)}
          memoryKey={`${kind.page}:${scope}:${source}:${sort}:${query}`}
          label={texts.title}
          test={kind.list}
        />
      )}
      {shown.length === 0 && !isBlank && (
        <SearchNoMatches
          what={texts.what}
          query={query}
          scope={scopeName(scope)}
          onClear={() => setQuery('')}
        />
      )}
      {shown.length === 0 && isBlank && source !== 'all' && (
        <p className="library-none" data-test={kind.list}>
          {source === 'learned' ? texts.emptyLearned : texts.emptyManual}
        </p>
      )}
    </>
  )

  // The heading counts all entries, whatever scope or search is set. An unavailable library
  // replaces the bars and the list, but the dialog is drawn outside that choice, so an open one
  // stays.
  return (
    <Frame
      {...app.frame}
      active={kind.page}
      heading={<PageTitle title={texts.title} count={all.length} />}
      actions={actions}
    >
      <div className="library" data-test={`${kind.page}-page`}>
        {error && <LibraryError text={error} onDismiss={() => setError(null)} />}
        {!view.available ? (
          <LibraryUnavailable feature={texts.title} />
        ) : (
          <>
            <LibraryScopeBar
              items={all}
              {...{ scope, sort, query }}
              onScope={setScope}
              onSort={setSort}
              onQuery={setQuery}
              searchLabel={texts.search}
              refreshing={refreshing}
              onRefresh={reload}
            />
            {!solo && all.length > 0 && (
              <SourceFilterBar items={scoped} filter={source} onFilter={setSource} />
            )}
            {solo ? (
              <LibraryBanner
                test={kind.page === 'dictionary' ? 'dict-shared-solo' : 'snippets-shared-solo'}
                title={texts.shared.title}
                body={texts.shared.solo}
                action={{
                  label: t('library.common.inviteTeam'),
                  test: 'banner-invite',
                  primary: true,
                  onClick: app.invite,
                }}
              />
            ) : (
              list
            )}
          </>
        )}
      </div>
      {dialog && drawDialog(dialog, view, () => setDialog(null))}
    </Frame>
  )
}
