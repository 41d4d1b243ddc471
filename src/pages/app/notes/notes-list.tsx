/*
 * Shows the loaded notes grouped by day, under a row of filters, and decides what stands there
 * when none are left. Rows, counts and paging come from `list`; this component keeps no state of
 * its own and sends each choice back through callbacks. Nothing loaded yet gives a skeleton, no
 * notes at all gives the welcome page, and an empty filter, folder or search gives a line of text
 * in the list's page. Reaching the end of the list asks for more.
 */
import './notes-list.css'
import { useMemo } from 'react'
import { t } from '../../../shared/i18n'
import type { NoteListRow } from '../../../shared/records/notes'
import { Segmented } from '../../kit/choice'
import { Button } from '../../kit/controls'
import { EmptyPage } from '../../kit/empty-page'
import { GroupedList } from '../../kit/grouped-list'
import { Skeleton } from '../../kit/loaded'
import { formatCount } from '../../kit/numbers'
import { groupRows } from '../../kit/row-groups'
import { SearchNoMatches, SearchResultCount } from '../../kit/search-field'
import { dayWord, midnight } from '../../kit/times'
import type { NoteAction, Subject } from './note-actions'
import { NoteRow } from './note-row'
import { ALL_NOTES, type FolderScope, scopeName } from './place'
import type { NoteFilter, NotesList } from './use-notes-list'

interface Props {
  list: NotesList
  scope: FolderScope
  onScope: (scope: FolderScope) => void
  filter: NoteFilter
  onFilter: (filter: NoteFilter) => void
  onClearQuery: () => void
  onOpen: (id: string) => void
  onAct: (action: NoteAction, note: Subject) => void
  /**
   * This and the next one aren't used by the list itself: they are gathered in `make` and handed
   * to the welcome page.
   */
  onRecord: () => void
  onQuickNote: () => void
}

/**
 * The list is given one height for all rows, so the style of a row has to keep to it.
 */
const ROW_HEIGHT = 64

export function Notes({
  list,
  scope,
  onScope,
  filter,
  onFilter,
  onClearQuery,
  onOpen,
  onAct,
  ...make
}: Props) {
  const { items, head, query, hasMore, loading } = list
  // A note within 23 hours after the midnight at hand keeps that day, which spares working out its
  // midnight again. With a day that began at 0:00, a note from 15:00 takes the short way; one from
  // 23:30 has its midnight computed and normally lands on the same day. A note from before that
  // midnight is computed as well.
  const entries = useMemo(
    () =>
      groupRows<NoteListRow, number>(
        items ?? [],
        ({ id }) => id,
        ({ at }, day) => (day && at >= day && at < day + SHORTEST_DAY ? day : midnight(at)),
      ),
    [items],
  )
  // Comes after the memo, as hooks can't be skipped; that is why the memo has to cope with missing
  // items.
  if (!items || !head) return <Skeleton test="notes-loading" />

  // No rows alone doesn't mean that there are none: while more can be fetched, a match may still
  // come, and the page says that it is searching.
  const isEmpty = items.length === 0 && !hasMore
  const nothingFound = (inScope?: string) => (
    <SearchNoMatches
      what={t('notes.search.what')}
      query={query}
      scope={inScope}
      test="notes-none"
      onClear={onClearQuery}
    />
  )
  // Replaces the whole page, filters included, only where the account has no notes, or no counts
  // are known. If notes exist and just the filter hides them, the filters must stay within reach.
  if (scope === ALL_NOTES && isEmpty && !head.counts?.all) {
    return query ? nothingFound() : <NoNotes disabled={!head.signedIn} {...make} />
  }

  // Besides naming the place, this tells whether the list is narrowed to one: it brings the way
  // back to all notes, the hint for an empty folder and `inFolder` on the rows. The unfiled notes
  // count as such a place too.
  const name = scope === ALL_NOTES ? undefined : scopeName(scope, head.folders)
  // The list below is keyed by `memoryKey`, so another key builds it anew instead of carrying the
  // state of the old one along.
  return (
    <div data-search-for={query}>
      <div className="notes-filter">
        {name && (
          <Button small look="quiet" icon="chevronLeft" test="notes-all" onClick={() => onScope(ALL_NOTES)}>
            {t('notes.scope.allNotes')}
          </Button>
        )}
        <Segmented
          label={t('notes.filter.ariaLabel')}
          value={filter}
          choices={FILTERS.map((value) => ({
            value,
            label: filterWord(value),
            test: `notes-filter-${value}`,
          }))}
          wrap={(value, label) => (
            <>
              {label} {!!head.scopeCounts?.[value] && <small>{formatCount(head.scopeCounts[value])}</small>}
            </>
          )}
          onPick={onFilter}
        />
      </div>
      {query && items.length > 0 && <SearchResultCount count={items.length} more={hasMore} scope={name} />}
      {items.length === 0 && (hasMore || loading) && (
        <p className="search-count" role="status">
          {query && t('notes.list.searching')}
        </p>
      )}
      {isEmpty && !loading && query && nothingFound(name)}
      {isEmpty && !loading && !query && (
        <p className="notes-nothing" data-test="notes-empty">
          {t(EMPTY_TEXTS[filter])} {name && t('notes.list.emptyFolderHint')}
        </p>
      )}
      <GroupedList
        key={list.memoryKey}
        entries={entries}
        heading={(day) => dayWord(day)}
        rowHeight={ROW_HEIGHT}
        draw={(row) => <NoteRow row={row} query={query} inFolder={!!name} onOpen={onOpen} onAct={onAct} />}
        hasMore={hasMore}
        onEnd={list.more}
        memoryKey={list.memoryKey}
        label={t('notes.title')}
        test="notes-list"
      />
    </div>
  )
}

/** Any later moment may belong to the next day, when the clocks change. */
const SHORTEST_DAY = 23 * 3_600_000

/**
 * The order in which the choices stand. A new filter also needs its words in both tables below and
 * in the search labels of the notes' home page.
 */
const FILTERS: NoteFilter[] = ['all', 'meeting', 'voice']
const FILTER_TEXTS = {
  all: 'notes.filter.all',
  meeting: 'notes.filter.meetings',
  voice: 'notes.filter.quickNotes',
} as const
const filterWord = (filter: NoteFilter) => t(FILTER_TEXTS[filter])

/**
 * Shown only without a search; an empty search result has its own message, with a way to clear it.
 */
const EMPTY_TEXTS = {
  all: 'notes.list.empty.all',
  meeting: 'notes.list.empty.meetings',
  voice: 'notes.list.empty.quickNotes',
} as const

interface NoNotesProps extends Pick<Props, 'onRecord' | 'onQuickNote'> {
  /**
   * True while nobody is signed in, when neither way to begin a note can be used.
   */
  disabled: boolean
}

/** What somebody without any notes finds. */
const NoNotes = ({ disabled, onRecord, onQuickNote }: NoNotesProps) => (
  <EmptyPage
    icon="notes"
    title={t('notes.list.empty.title')}
    line={t('notes.list.empty.body')}
    actions={
      <>
        <Button icon="pencil" disabled={disabled} test="notes-empty-quick" onClick={onQuickNote}>
          {t('notes.defaultTitle.quick')}
        </Button>
        <Button look="primary" icon="mic" disabled={disabled} test="notes-empty-record" onClick={onRecord}>
          {t('notes.action.recordMeeting')}
        </Button>
      </>
    }
    examplesHeading={t('notes.examples.heading')}
    examples={[
      { icon: 'people', title: t('notes.defaultTitle.meeting'), sub: t('notes.examples.meeting.sub') },
      { icon: 'pencil', title: t('notes.examples.quick.title'), sub: t('notes.examples.quick.sub') },
      { icon: 'checklist', title: t('notes.section.actionItems'), sub: t('notes.examples.actions.sub') },
    ]}
    test="notes-empty"
  />
)
