/*
 * Chooses what fills the notes page: the open note, the card about blocked system audio, or the
 * list. The open note's id and the folder live in `place` and change through `move`, while the
 * search text, the filter and the wanted sight are state of this component. Recordings, quick
 * notes, questions and note actions lead to a note through `open`, which can hand over a sight for
 * OpenNoteView to show once and clear through `onSeen`. The hooks at the end keep a deleted note
 * in view for its owner and turn the outcome of automatic posts into messages.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { t } from '../../../shared/i18n'
import type { Autosent, LocalNote } from '../../../shared/records/notes'
import { ravvel } from '../../kit/bridge'
import { useWayBack } from '../../kit/list-row'
import { useLive } from '../../kit/live'
import type { ScreenProps } from '../app'
import { scopeOf } from '../use-account'
import { useNoteActions } from './note-actions'
import { noteRowId } from './note-row'
import { NotesHome } from './notes-home'
import { useStoredNote } from './open-note'
import { OpenNoteView, type Sight } from './open-note-view'
import { ALL_NOTES, type AskWish, type NotesPlace } from './place'
import { SystemAudioCard } from './system-audio'
import { useAskShortcut } from './use-ask-shortcut'
import { type Message, useMessages } from './use-message'
import { type NoteFilter, useNotesList } from './use-notes-list'
import { folderOf, useRecording } from './use-recording'
import { useStartMeeting } from './use-start-meeting'

/** The notes of a person: the list, or the one that is open. */
export function NotesScreen({ app, place, move }: ScreenProps<NotesPlace>) {
  const { note: openId, folder: scope } = place
  const [typed, setTyped] = useState('')
  const [filter, setFilter] = useState<NoteFilter>('all')
  const [wanted, setWanted] = useState<{ note: string; sight: Sight } | null>(null)
  const messages = useMessages(openId)
  const { say } = messages
  const list = useNotesList(scopeOf(app.account), typed, filter, scope)
  const { note, show, isGone } = useOpenNote(openId, app.account.personId)
  const folders = list.head?.folders ?? []
  const folderCounts = list.head?.counts?.byFolder ?? {}

  // `move` is called only when the id changes, so asking for 'sharing' in the note that is already
  // open just sets `wanted`.
  function open(id: string | null, sight?: Sight): void {
    // The sight is stored with its note id, so that no other note picks it up. The check is
    // against undefined because 0 is a real moment: open('a', 0) keeps { note: 'a', sight: 0 }.
    // Opening without a sight drops one that is still waiting.
    setWanted(id && sight !== undefined ? { note: id, sight } : null)
    if (id !== openId) move({ note: id })
  }
  const standing = useUnposted(openId, open)
  const recording = useRecording({ scope, say, onAnswer: open })
  useStartMeeting(place, move, (context) => recording.start('meeting', context))
  useWayBack(openId, noteRowId)
  useAutosentNotices(openId, say)
  useAskShortcut(place.askNotes, () => move({ askNotes: null }), askFromAnywhere)
  useEffect(() => {
    // Whoever comes to the notes during a recording wants to see that one.
    if (openId || scope !== ALL_NOTES) return
    // This runs once, when the screen mounts. A failed lookup, or no recording, leaves the list as
    // it is.
    ravvel.notes.current().then(
      (id) => id && move({ note: id }),
      () => {},
    )
  }, [])
  useEffect(() => {
    if (isGone) say({ text: t('notes.error.gone'), ok: false })
  }, [isGone])
  // A folder counts as gone only when the loaded head belongs to this very scope and doesn't
  // contain it. While the head is still missing, or is that of the scope before, nothing is
  // concluded; otherwise every switch to a folder could bounce back to all notes.
  const scopeIsGone =
    folderOf(scope) !== null && list.head?.scope === scope && !folders.some(({ id }) => id === scope)
  useEffect(() => {
    if (scopeIsGone) move({ folder: ALL_NOTES })
  }, [scopeIsGone])

  async function quickNote(): Promise<void> {
    say(null)
    try {
      // An answer without a note is no exception, so it gets its own message here, apart from the
      // failure caught below.
      const made = await ravvel.notes.createQuickNote({ folderId: folderOf(scope) })
      if (made) open(made.id)
      else say({ text: t('notes.error.signInToKeep'), ok: false })
    } catch {
      say({ text: t('notes.error.createQuickNote'), ok: false })
    }
  }

  /** About the open note; else about the one that is being recorded, or the latest. */
  async function askFromAnywhere(how: AskWish | 'go-on-asking'): Promise<void> {
    // The wish is passed on unchanged, so 'toggle-ask' can also close the questions of the open
    // note. A note that is opened for the purpose further down gets plain 'ask' instead, as it has
    // no window to close yet.
    if (note && canBeAsked(note)) return open(note.id, how)
    // Going on needs an open note that can be asked; without one, nothing is looked up and no
    // error appears.
    if (how === 'go-on-asking') return
    const recorded = await ravvel.notes.current().catch(() => null)
    // The rows are fetched only when the list has no items value yet; an empty array counts as
    // loaded. A failed fetch ends as an empty array too, and so in the message below unless a
    // recording was found.
    const rows = list.items ?? (await ravvel.notes.list().catch(() => null))?.rows ?? []
    const id = recorded ?? rows.find(canBeAsked)?.id
    if (id) open(id, 'ask')
    else say({ text: t('notes.ask.error.recordFirst'), ok: false })
  }

  const actions = useNoteActions({
    ...messages,
    app,
    folders,
    folderCounts,
    onShare: (id) => open(id, 'sharing'),
    // Deleting a note from the list leaves the place alone; only the deletion of the open one goes
    // back to the list.
    onDeleted: (id) => id === openId && open(null),
  })

  const { blocked } = recording
  // A message from an action covers the one about an unposted note, which shows again once the
  // first is cleared.
  const message = messages.message ?? standing
  return (
    <>
      {note ? (
        <OpenNoteView
          key={note.id}
          {...messages}
          message={message}
          app={app}
          note={note}
          isGone={isGone}
          folders={folders}
          folderCounts={folderCounts}
          scope={scope}
          show={show}
          act={actions.act}
          wanted={wanted?.note === note.id ? wanted.sight : null}
          onSeen={() => setWanted(null)}
          onOpen={open}
        />
      ) : blocked && !openId ? (
        <SystemAudioCard
          {...messages}
          app={app}
          blocked={blocked}
          onChange={recording.setBlocked}
          onStart={recording.start}
        />
      ) : (
        <NotesHome
          app={app}
          list={list}
          scope={scope}
          onScope={(folder) => move({ folder })}
          filter={filter}
          onFilter={setFilter}
          typed={typed}
          onType={setTyped}
          message={message}
          onOpen={open}
          onAct={actions.act}
          onFolder={(folderDialog) => move({ folderDialog })}
          onRecord={recording.start}
          onQuickNote={quickNote}
        />
      )}
      {actions.dialog}
    </>
  )
}

/**
 * A note can be asked while its recording still runs or is paused, not just when it is done.
 */
const canBeAsked = ({ status }: Pick<LocalNote, 'status'>) =>
  status === 'done' || status === 'recording' || status === 'paused'

/** One that is deleted elsewhere stays in its author's sight, with what they typed; for a reader it closes. */
function useOpenNote(id: string | null, personId: string | null) {
  const { stored, show } = useStoredNote(id)
  // The last copy that the store gave outlives the store's own: it is what remains to show after a
  // deletion.
  const last = useRef<LocalNote | null>(null)
  if (stored?.note) last.current = stored.note
  const { current } = last
  // The ref may still hold the note opened before, hence the comparison of ids. Without a person
  // id, whoever is here counts as the owner. If 'a' of person p1 is deleted, p1 keeps the copy,
  // while p2 gets null and sees the list; `isGone` is true for both.
  const isKept = current?.id === id && (!personId || current?.ownerId === personId)
  const note = stored?.note ?? (isKept ? current : null)
  // `stored` is null until the answer is there, which must not pass for a deletion. With no id, a
  // missing note is normal.
  return { note, show, isGone: id !== null && stored !== null && !stored.note }
}

const failedPost = ({ targetName: target }: Autosent): Message => ({
  text: t('notes.autopost.failed', { target }),
  ok: false,
})

/** Stands until the note is posted: in that note, and in the list for the latest such one. */
function useUnposted(openId: string | null, open: (id: string) => void): Message | null {
  const changes = [ravvel.notes.onAutosent, ravvel.notes.onChanged]
  const all = useLive(ravvel.notes.unposted, { changes }).value ?? []
  const sent = openId ? all.find(({ id }) => id === openId) : all.at(-1)
  if (!sent) return null
  // Only the list gets this button: in the note itself it would lead to where the person already
  // is.
  const action = { label: t('notes.autopost.open'), run: () => open(sent.id) }
  return { ...failedPost(sent), ...(!openId && { action }) }
}

/** Says where a folder's new notes went by themselves, or that they didn't. */
function useAutosentNotices(openId: string | null, say: ReturnType<typeof useMessages>['say']): void {
  // As an effect event it reads the current `openId` and `say`, although the subscription below is
  // made just once.
  const tell = useEffectEvent((sent: Autosent) => {
    // With note 'b' open, a failed post of 'a' is told here. In the list or in 'a', null clears
    // the message instead, which uncovers the standing one from useUnposted.
    const { error, targetName: target, url } = sent
    // In the list and in the note itself it stands already.
    if (error) return say(openId && openId !== sent.id ? failedPost(sent) : null)
    const openPost = url && { label: t('notes.autopost.open'), run: () => ravvel.notes.openExternal(url) }
    say({ text: t('notes.autopost.posted', { target }), ok: true, ...(openPost && { action: openPost }) })
  })
  // What the subscription returns is the effect's cleanup, so leaving the screen ends it.
  useEffect(() => ravvel.notes.onAutosent((sent) => tell(sent)), [])
}
