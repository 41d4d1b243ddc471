import type { OpenWindows } from '../open-windows'
import type { StoreHub } from '../store/hub'
import type { Account, SessionInfo } from './account'
import type { Notes } from './notes'
import type { Sync } from './sync'

export interface SessionWiring {
  account: Pick<Account, 'onSession' | 'person'>
  notes: Notes
  sync: Sync
  store: Pick<StoreHub, 'signOut'>
  broadcast: OpenWindows['broadcast']
  /** Opens the person's file and begins to sync it. */
  startSync(info: SessionInfo): Promise<void> | void
  endDictation(): void
  /** Silences what is read aloud, and forgets its sound. */
  endListen(): void
  /** Ends the tests of microphone and keys. */
  endTests(): void
}

/** A sign-in opens what is the person's; a sign-out closes it. */
export function followSession(wiring: SessionWiring): void {
  const { account, notes, sync, store, broadcast } = wiring

  async function begin(info: SessionInfo | null): Promise<void> {
    notes.open(info?.personId ?? account.person()?.personId ?? null)
    // The move of old notes needs the person's own file.
    if (info) await wiring.startSync(info)
    if ((await notes.migrate()) > 0) sync.poke()
    notes.resumeLeftovers()
    notes.refreshCalendar()
    broadcast('notesChanged', '')
  }

  function end(): void {
    wiring.endDictation()
    wiring.endListen()
    wiring.endTests()
    void closeNotes()
    void sync.stop()
    store.signOut()
    broadcast('historyChanged')
    broadcast('libraryChanged')
  }

  /** A recording is kept first; by then, somebody else may have signed in. */
  async function closeNotes(): Promise<void> {
    const leaving = notes.personId
    await notes.suspend().catch(() => {})
    if (notes.personId === leaving) notes.open(null)
    notes.open(account.person()?.personId ?? null)
    notes.look()
    broadcast('notesChanged', '')
  }

  account.onSession((event, info) => {
    if (event === 'signedOut') end()
    else if (event === 'refreshed') {
      notes.open(account.person()?.personId ?? null)
      if (info) sync.setAccessToken(info.accessToken)
    } else void begin(info)
  })
}
