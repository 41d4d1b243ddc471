import type { SessionInfo } from '../account/session-keeper'
import { eraseAccounts } from './deleted-accounts'
import type { Parts } from './parts'

/** A sign-in opens what is the person's; a sign-out closes it. */
export function followSession(parts: Parts): void {
  const { account, notes, sync, personal, settings, store, dictation, setupSteps, microphoneTest, home } =
    parts
  const { broadcast } = parts.windows

  async function begin(info: SessionInfo | null): Promise<void> {
    notes.store.open(info?.personId ?? account.person()?.personId ?? null)
    // The move of old notes needs the person's own file.
    if (info) personal.startSync(info)
    // What other computers have written up until now is no news here.
    if (settings.get().notesSeenAt === 0) settings.remember({ notesSeenAt: Date.now() })
    void dictation.resumePending()
    if (notes.store.migrate() > 0) sync.poke()
    notes.meeting.resume()
    void notes.offers.detector.refreshCalendar()
    void parts.listen.downloads.resumeAll()
    broadcast('notesChanged', '')
  }

  /** Completes when nothing of the person's is open any more. */
  async function end(): Promise<void> {
    home.forgetMeeting()
    dictation.endSession(account.cutOff)
    parts.listen.reader.stop()
    parts.listen.stream.clear()
    parts.listen.downloads.signOut()
    const closing = [setupSteps.dispose(), microphoneTest.stop(), closeNotes(), sync.stop()]
    store.signOut()
    broadcast('historyChanged')
    broadcast('libraryChanged')
    broadcast('listenChanged')
    await Promise.allSettled(closing)
  }

  /** A recording is kept first; by then, somebody else may have signed in. */
  async function closeNotes(): Promise<void> {
    const leaving = notes.store.personId
    await notes.meeting.suspend().catch(() => {})
    if (notes.store.personId === leaving) notes.store.open(null)
    notes.store.open(account.person()?.personId ?? null)
    notes.offers.detector.refresh()
    broadcast('notesChanged', '')
  }

  let ended = Promise.resolve()
  account.onSession((event, info) => {
    if (event === 'signedOut') ended = end()
    else if (event === 'refreshed') {
      notes.store.open(account.person()?.personId ?? null)
      if (info) sync.setAccessToken(info.accessToken)
    } else void begin(info)
  })
  account.onAccountDeleted((personId) => void ended.then(() => eraseAccounts(parts, personId)))
  void eraseAccounts(parts)
}
