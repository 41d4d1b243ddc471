/*
 * Switches between the library and one open item, and keeps what has to outlast that switch: the
 * typed search, the sleep timer and the loaded library. Where the person is, including the error
 * to show and requests from elsewhere, lives in `place` and changes only through `move`. `Library`
 * turns row actions, dropped files and the add dialog into calls on the library or the bridge. A
 * file that was added by dropping it leads straight to its own item.
 */
import { useEffect, useState } from 'react'
import { t } from '../../../shared/i18n'
import type { ListenRow } from '../../../shared/records/listen'
import { ravvel } from '../../kit/bridge'
import { Button, Spinner } from '../../kit/controls'
import { useWayBack } from '../../kit/list-row'
import { useLive } from '../../kit/live'
import { Skeleton } from '../../kit/loaded'
import { PageSearchField } from '../../kit/search-field'
import type { App, ScreenProps } from '../app'
import { Frame } from '../frame'
import { scopeOf } from '../use-account'
import { addFile, inboxAddress, ListenAddDialog, useFileDrop } from './add-dialog'
import { ListenList, listenRowId, type RowAction } from './library-list'
import { OpenItem } from './open-item'
import type { ListenPlace } from './place'
import type { SleepSetting } from './sleep'
import { useRename } from './titles'
import { type ListenLibrary, useListenLibrary } from './use-library'
import { useOpened } from './use-opened'

/** The library, or the one item that is open. The sleep timer runs on from item to item. */
export function ListenScreen({ app, place, move }: ScreenProps<ListenPlace>) {
  // Kept here and not in `Library`, which goes away while an item is open; the search is still
  // there on the way back.
  const [typed, setTyped] = useState('')
  const setError = (error: string | null) => move({ error })
  const [sleep, setSleep] = useState<SleepSetting>(null)
  // The search field shows `typed`, while the list marks and counts by the library's own `query`.
  const library = useListenLibrary(scopeOf(app.account), typed, setError)
  const opened = useOpened(place.item)
  // A new title goes to both the row and the open item, so neither shows the old one until it is
  // loaded again.
  const { rename, toast } = useRename(({ id, title, originalTitle }) => {
    library.update(id, (row) => ({ ...row, title, originalTitle }))
    opened.retitle(id, title, originalTitle)
  }, setError)
  // Null leads back to the library. Autoplay is switched off each time, so an earlier request to
  // play does not carry over to an item picked by hand.
  const open = (item: string | null) => move({ item, autoplay: false })
  useWayBack(place.item, listenRowId)

  return (
    <>
      {place.item ? (
        <OpenItem
          app={app}
          title={library.items?.find(({ id }) => id === place.item)?.title ?? t('listen.title')}
          opened={opened}
          sleep={sleep}
          onSleep={setSleep}
          onRename={rename}
          autoplay={place.autoplay}
          onAutoplay={() => move({ autoplay: false })}
          onBack={() => open(null)}
        />
      ) : (
        <Library
          app={app}
          library={library}
          typed={typed}
          onType={setTyped}
          error={place.error}
          onError={setError}
          onOpen={open}
          onRename={rename}
          addRequest={place.addToListen}
          onAddRequest={() => move({ addToListen: 0 })}
        />
      )}
      {toast}
    </>
  )
}

interface LibraryProps {
  app: App
  library: ListenLibrary
  typed: string
  onType: (query: string) => void
  error: string | null
  onError: (message: string | null) => void
  onOpen: (id: string) => void
  /**
   * Never null here: a cancelled edit is dropped before it gets this far.
   */
  onRename: (row: ListenRow, title: string) => void
  /** Above 0 when somebody elsewhere asked to add something. */
  addRequest: number
  /**
   * Sets the number back to 0, so that one request opens the dialog once.
   */
  onAddRequest: () => void
}

function Library({ app, library, typed, onType, error, onError, onOpen, onRename, ...props }: LibraryProps) {
  const { items, query, signedIn, available } = library
  const [menuFor, setMenuFor] = useState<string | null>(null)
  const [renamingId, setRenamingId] = useState<string | null>(null)
  const [adding, setAdding] = useState(false)
  const [importing, setImporting] = useState(false)
  // `importFile` stands further down and can be used here because function declarations are
  // hoisted; as a `const` it would not exist yet. `drop` goes onto the page's drop area as its
  // props.
  const { over, ...drop } = useFileDrop(importFile)
  const person = signedIn ? app.account.personId : null
  // Signed out, `person` is null and no address is asked for. The person is also the key, so the
  // answer belongs to whoever is signed in.
  const inbox = useLive(async () => person && inboxAddress(person), undefined, person ?? '').value

  const { addRequest, onAddRequest } = props
  // Runs again after the number has gone back to 0, and then returns at once without closing the
  // dialog.
  useEffect(() => {
    if (!addRequest) return
    setAdding(true)
    onAddRequest()
  }, [addRequest])

  // Serves both cancelling and a finished addition; either way an old error goes too.
  const closeAdding = () => {
    setAdding(false)
    onError(null)
  }

  async function importFile(file: File) {
    // One file at a time: another one dropped during an import is ignored, not queued.
    if (importing) return
    setImporting(true)
    onError(null)
    // Has the same shape as a refused file, so a call that throws takes the ordinary error path
    // and the importing notice still goes away.
    const failure = { ok: false, message: t('listen.add.error.fileRead') } as const
    const added = await addFile(file).catch(() => failure)
    setImporting(false)
    if (added.ok) onOpen(added.id)
    else onError(added.message)
  }

  const act = (row: ListenRow, action: RowAction) => {
    const { id } = row
    // Typed over all actions, so a new `RowAction` does not compile until something is done for it
    // here.
    const acts: Record<RowAction, () => void> = {
      // Only turns the title into a field; the new text comes later, through the list's
      // `onRename`.
      rename: () => setRenamingId(id),
      restart: () => library.restart(id),
      download: () => ravvel.listen.download(id),
      stop: () => ravvel.listen.downloadStop(id),
      removeDownload: () => ravvel.listen.downloadRemove(id),
      resetTitle: () => onRename(row, ''),
      remove: () => library.remove(id),
    }
    acts[action]()
  }

  // While `items` is not there yet this is false, so a library that is loading does not count as
  // empty. When true, it hides the search field and makes the upper button plain, since the empty
  // page has a primary one of its own.
  const isEmpty = items?.length === 0 && !typed && !library.hasMore
  return (
    <Frame
      {...app.frame}
      active="listen"
      heading={t('listen.title')}
      actions={
        <>
          {available && items && !isEmpty && (
            <PageSearchField
              label={t('listen.search.label')}
              value={typed}
              onChange={onType}
              test="listen-search"
            />
          )}
          <Button
            small
            look={isEmpty && available ? 'plain' : 'primary'}
            icon="plus"
            test="listen-add"
            disabled={!signedIn || !available}
            onClick={() => setAdding(true)}
          >
            {t('listen.add.submit')}
          </Button>
        </>
      }
    >
      {error && (
        <div className="listen-banner" data-failed role="alert" data-test="listen-list-error">
          <p>{error}</p>
          <Button small look="quiet" onClick={() => onError(null)}>
            {t('listen.dismiss')}
          </Button>
        </div>
      )}
      <div className="listen-drop" data-over={over || undefined} data-test="listen-page-drop" {...drop}>
        {importing && (
          <div className="listen-banner" role="status" data-test="listen-importing">
            <Spinner />
            <p>{t('listen.drop.importing')}</p>
          </div>
        )}
        {items ? (
          <ListenList
            rows={items}
            query={query}
            signedIn={signedIn}
            available={available}
            hasMore={library.hasMore}
            loading={library.loading}
            onMore={library.more}
            onAdd={() => setAdding(true)}
            onClearQuery={() => onType('')}
            menuFor={menuFor}
            onMenu={setMenuFor}
            renamingId={renamingId}
            onRename={(row, title) => {
              // The field closes on saving and on cancelling alike; only a title that is not null
              // goes on to be stored.
              setRenamingId(null)
              onError(null)
              if (title !== null) onRename(row, title)
            }}
            onOpen={onOpen}
            onAct={act}
          />
        ) : (
          <Skeleton test="listen-loading" />
        )}
      </div>
      {adding && (
        <ListenAddDialog inbox={inbox} onClose={closeAdding} onAdded={closeAdding} onLeft={onError} />
      )}
    </Frame>
  )
}
