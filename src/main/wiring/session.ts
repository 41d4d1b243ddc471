import type { SessionInfo } from '../account/session-keeper'
import type { Parts } from './parts'

/** A sign-in opens what is the person's; a sign-out closes it. */
export function followSession(parts: Parts): void {
  const { account, notes, sync, personal, store, dictation, setupSteps, microphoneTest, home } = parts
  const { broadcast } = parts.windows

  async function begin(info: SessionInfo | null): Promise<void> {
    notes.open(info?.personId ?? account.person()?.personId ?? null)
    // The move of old notes needs the person's own file.
    if (info) personal.startSync(info)
    void dictation.resumePending()
    if ((await notes.migrate()) > 0) sync.poke()
    notes.resume()
    notes.refreshCalendar()
    void parts.listen.downloads.resumeAll()
    broadcast('notesChanged', '')
  }

  function end(): void {
    home.forgetMeeting()
    dictation.endSession()
    parts.listen.reader.stop()
    parts.listen.stream.clear()
    parts.listen.downloads.signOut()
    void setupSteps.dispose()
    void microphoneTest.stop()
    void closeNotes()
    void sync.stop()
    store.signOut()
    broadcast('historyChanged')
    broadcast('libraryChanged')
    broadcast('listenChanged')
  }

  /** A recording is kept first; by then, somebody else may have signed in. */
  async function closeNotes(): Promise<void> {
    const leaving = notes.personId
    await notes.suspend().catch(() => {})
    if (notes.personId === leaving) notes.open(null)
    notes.open(account.person()?.personId ?? null)
    notes.refresh()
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
