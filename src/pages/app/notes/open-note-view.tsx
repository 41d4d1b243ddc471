/*
 * Holds what belongs to one open note: its text, its questions, the sharing popover, the pane and
 * the jump in the transcript. NotesScreen gives it the note's id as key, so this state starts
 * afresh for another note. It is bundled with the shared props into one `open` object for
 * QuickNote or MeetingNote. Wishes from outside arrive as `wanted` and, like the sources clicked
 * in the ask window, go through `see`, which turns them into state. The ask window stands beside
 * the note or replaces it.
 */
import { useEffect, useState } from 'react'
import { t } from '../../../shared/i18n'
import { titleOf } from '../../../shared/notes/titles'
import type { LocalNote } from '../../../shared/records/notes'
import { ravvel } from '../../kit/bridge'
import { AskWindow } from './ask/ask-window'
import { nextQuestions } from './ask/next-questions'
import { isRecorded, MeetingNote } from './note/meeting-note'
import type { Jump, OpenNote } from './open-note'
import type { AskWish } from './place'
import { QuickNote } from './quick-note'
import { useAsk } from './use-ask'
import type { Message } from './use-message'
import { useNoteText } from './use-note-text'

/** What somebody who opens a note wants to see of it: a time is a moment of its transcript, in milliseconds. */
export type Sight = 'sharing' | AskWish | 'go-on-asking' | number

interface Props
  extends Pick<
    OpenNote,
    'app' | 'note' | 'folders' | 'folderCounts' | 'scope' | 'message' | 'say' | 'attempt'
  > {
  act: (action: Parameters<OpenNote['act']>[0], note: LocalNote) => void
  /** Shows a change before the store has it. */
  show: (changes: Partial<LocalNote>) => void
  /** Somebody has deleted it. */
  isGone: boolean
  wanted: Sight | null
  onSeen: () => void
  onOpen: (id: string | null, sight?: Sight) => void
}

/** Everything about one open note: the next one begins anew. */
export function OpenNoteView({ act, show, isGone, wanted, onSeen, onOpen, ...shared }: Props) {
  const { app, note, attempt } = shared
  const { personId } = app.account
  const text = useNoteText(note, shared)
  const ask = useAsk({ note: note.id })
  const [sharing, setSharing] = useState(false)
  const [pane, setPane] = useState<OpenNote['pane']>('notes')
  const [jump, setJump] = useState<Jump | null>(null)
  // A second jump to 5000 gives { ms: 5000, seq: 2 } after { ms: 5000, seq: 1 }, so whoever
  // watches `jump` sees a change.
  const jumpTo = (ms: number) => setJump((last) => ({ ms, seq: (last?.seq ?? 0) + 1 }))

  function see(sight: Sight): void {
    if (sight === 'sharing') setSharing(true)
    else if (sight === 'ask') ask.show(ask.view === 'closed' ? 'window' : ask.view)
    else if (sight === 'toggle-ask') ask.show(ask.view === 'closed' ? 'window' : 'closed')
    else if (sight === 'go-on-asking') ask.show(ask.view)
    else {
      // The pane changes along with the jump, because the moment can lie in a transcript that
      // isn't showing.
      setPane('transcript')
      jumpTo(sight)
    }
  }
  // `onSeen` sets `wanted` back to null. Without that, asking for the same sight again would
  // change nothing and this effect wouldn't run.
  useEffect(() => {
    if (wanted === null) return
    see(wanted)
    onSeen()
  }, [wanted])

  // The shared props are spread first, so that the message about a deleted note replaces whatever
  // else was to be said.
  const open: OpenNote = {
    ...shared,
    message: isGone ? goneMessage(text.value) : shared.message,
    mine: !personId || note.ownerId === personId,
    text,
    async rename(title) {
      // The old title is read before the new one shows, so that a failed rename can put it back.
      const { title: before } = note
      show({ title })
      const renamed = await attempt(ravvel.notes.rename(note.id, title), t('notes.error.renameNote'))
      if (!renamed) show({ title: before })
    },
    move: (folder) => void attempt(ravvel.notes.move(note.id, folder), t('notes.error.moveNote')),
    // Dialogs and menus get the title as `titleOf` gives it, not the raw field of the note.
    act: (action) => act(action, { ...note, title: titleOf(note) }),
    sharing,
    setSharing,
    pane,
    setPane,
    jump,
    jumpTo,
    ask,
    open: onOpen,
  }

  // A recording has its questions at its foot.
  const view = isRecorded(note) ? 'closed' : ask.view
  const askWindow = (
    <AskWindow
      app={app}
      ask={ask}
      back={titleOf(note)}
      next={nextQuestions(
        note,
        ask.turns.map(({ question }) => question),
      )}
      onSource={(ms) => {
        // The questions close first: in full view they are rendered instead of the note, and the
        // transcript couldn't show.
        ask.show('closed')
        see(ms)
      }}
      onOpenNote={(id, ms) => {
        // A source in another note takes its moment along through `onOpen` and comes back as that
        // note's `wanted`. One in this note narrows the questions to it, where a scope can be set,
        // and jumps at once; a moment of 0 counts as given.
        ask.show('closed')
        ask.clear()
        if (id !== note.id) return onOpen(id, ms)
        ask.setScope?.('note')
        if (ms !== undefined) see(ms)
      }}
    />
  )
  // The note's own view unmounts here, but typed text, pane and jump are kept in this component
  // and are there again afterwards.
  if (view === 'full') return askWindow
  return (
    <>
      {isPlainQuickNote(note) ? <QuickNote open={open} /> : <MeetingNote open={open} />}
      {view === 'window' && askWindow}
    </>
  )
}

/** What was typed in a note that is gone can still be taken along. */
function goneMessage(typed: string): Message {
  // The button copies what is in the editor, untrimmed; text of nothing but spaces gets no button.
  const copy = { label: t('common.copy'), run: () => ravvel.notes.copyText(typed) }
  return { text: t('notes.error.gone'), ok: false, ...(typed.trim() && { action: copy }) }
}

/** Typed or dictated, without a recording. */
const isPlainQuickNote = ({ kind, status, writeup, enhancedLines, transcript }: LocalNote) =>
  kind === 'voice' && status === 'done' && !writeup && !enhancedLines?.length && !transcript.length
