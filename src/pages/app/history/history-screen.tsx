/*
 * Shows the person's dictations, either as a searchable list or as one open dictation with its
 * actions, and lays a dialog over whichever is drawn. What is open lives in the place: handlers
 * call move with just the fields that change, and the next render follows from them. The data
 * comes from useHistory, which also carries out copying and deleting. Going back from the open
 * dictation clears it from the place, and the focus then returns to a row of the list.
 */
import { useEffect } from 'react'
import { t } from '../../../shared/i18n'
import type { HistoryItem } from '../../../shared/records/history'
import { focusRow } from '../../kit/list-row'
import { PageSearchField } from '../../kit/search-field'
import { useToday } from '../../kit/use-today'
import type { App, ScreenProps } from '../app'
import { Crumbs, Frame } from '../frame'
import { dictationTitle } from '../library/dictation-text'
import { WordDialog } from '../library/word-dialog'
import { scopeOf } from '../use-account'
import { OriginalSpeechDialog, RepolishDialog, ReportDictationDialog } from './dialogs'
import { DictationDetail, DictationItemActions } from './dictation-detail'
import { HistoryList, historyRowId, type RowAction } from './history-list'
import type { HistoryDialog, HistoryPlace } from './place'
import { type History, useHistory } from './use-history'

/** The loaded dictations stay while the person is on another page. */
export function HistoryScreen(props: ScreenProps<HistoryPlace>) {
  // The hook runs before shown is looked at, so the list and the search outlive a hidden page;
  // just the drawn part is unmounted. Moving the hook into HistoryPages would load it all again on
  // every return.
  const { app, place, shown } = props
  const history = useHistory(scopeOf(app.account), place.query, place.dictation)
  return shown && <HistoryPages {...props} history={history} />
}

function HistoryPages({ app, place, move, history }: ScreenProps<HistoryPlace> & { history: History }) {
  const { frame, hotkey } = app
  const { items, query, open } = history
  // Built once for both returns below, since a dialog can be opened from a row or from the open
  // dictation. Closing it changes the dialog field alone, so the page underneath stays as it was.
  const dialog = place.dialog && (
    <OpenDialog app={app} dialog={place.dialog} onClose={() => move({ dialog: null })} />
  )
  // Has to stand above the early return: React needs the same hooks in the same order whether or
  // not a dictation is open.
  useWayBack(open?.id, items)
  useToday()

  if (open) {
    // The menu and the dialog belong to the open dictation, so they go with it; the typed search
    // stays.
    const back = () => move({ dictation: null, moreMenu: false, dialog: null })
    return (
      <Frame
        {...frame}
        active="history"
        crumbs={<Crumbs back={t('shell.nav.history')} onBack={back} title={dictationTitle(open.formatted)} />}
        actions={
          <DictationItemActions
            key={open.id}
            item={open}
            menuOpen={place.moreMenu}
            onDeleted={() => {
              // This only takes the row out of the loaded list. Deleting from a row goes through
              // history.delete instead, which also asks for the deletion itself.
              history.remove(open.id)
              back()
            }}
            onMore={(kind) => move({ dialog: { kind, item: open } })}
          />
        }
      >
        <div className="page-column">
          <DictationDetail item={open} />
        </div>
        {dialog}
      </Frame>
    )
  }

  function act(id: string, action: RowAction) {
    const item = items?.find((it) => it.id === id)
    // The row's menu closes even when the item has meanwhile left the list; spreading undefined or
    // false adds no dialog field.
    move({ rowMenu: null, ...(item && isDialog(action) && { dialog: { kind: action, item } }) })
    if (!item) return
    if (action === 'copy') history.copy(item)
    if (action === 'delete') history.delete(item)
  }

  // An empty history gets no search field, but a search without results must keep it. Both queries
  // count because the applied one can differ from the typed one: a field just cleared stays while
  // the old search still empties the list.
  const isSearchable = items !== null && (items.length > 0 || query !== '' || place.query !== '')
  return (
    <Frame
      {...frame}
      active="history"
      heading={t('shell.nav.history')}
      actions={
        isSearchable && (
          <PageSearchField
            label={t('library.history.searchPlaceholder')}
            value={place.query}
            onChange={(typed) => move({ query: typed })}
            test="history-search"
          />
        )
      }
    >
      <HistoryList
        key={history.memoryKey}
        items={items}
        query={query}
        hotkey={hotkey}
        copiedId={history.copiedId}
        onOpen={(id) => move({ dictation: id })}
        onAct={act}
        menuFor={place.rowMenu}
        onMenu={(id) => move({ rowMenu: id })}
        hasMore={history.hasMore}
        loading={history.loading}
        onMore={history.more}
        memoryKey={history.memoryKey}
        total={history.total}
        onClearQuery={() => move({ query: '' })}
      />
      {dialog}
    </Frame>
  )
}

/** The row of a dictation takes the focus back when its page closes; a deleted one leaves it to the next. */
function useWayBack(open: string | undefined, items: HistoryItem[] | null) {
  // With rows a, b, c and b open, place is 1 and next is c. With c open, nothing follows, so next
  // is b. A dictation outside the loaded list gives -1, and next is the first row.
  const place = items?.findIndex((it) => it.id === open) ?? -1
  const next = (items?.[place + 1] ?? items?.[place - 1])?.id
  useEffect(() => {
    if (!open) return
    const rowOf = (id: string | undefined) => id && document.getElementById(historyRowId(id))
    // The cleanup keeps the ids of the render in which the dictation was still open; by the time
    // it runs, the current props no longer name it.
    return () => {
      // By then the list has drawn its rows.
      requestAnimationFrame(() => focusRow(rowOf(open) || rowOf(next)))
    }
  }, [open, next])
}

/**
 * Both names are also kinds of HistoryDialog, which lets act pass the narrowed action straight on
 * as the kind.
 */
const isDialog = (action: RowAction): action is 'repolish' | 'word' =>
  action === 'repolish' || action === 'word'

interface OpenDialogProps {
  app: App
  dialog: HistoryDialog
  onClose: () => void
}

/**
 * The word dialog gets the workspace rather than the item; the other three work on the dictation
 * itself.
 */
function OpenDialog({ app, dialog: { kind, item }, onClose }: OpenDialogProps) {
  switch (kind) {
    case 'raw':
      return <OriginalSpeechDialog item={item} onClose={onClose} />
    case 'repolish':
      return <RepolishDialog item={item} onClose={onClose} />
    case 'report':
      return <ReportDictationDialog item={item} onClose={onClose} />
    case 'word':
      return <WordDialog workspace={app.account.workspace} onClose={onClose} onInvite={app.invite} />
  }
}
