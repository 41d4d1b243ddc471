/*
 * Puts together the page of a meeting that is over and picks what fills it. The write-up and the
 * mailing to the guests are each taken up once, in FinishedNote, and handed down, so that the
 * pills, the share control and the body speak of the same state. What the body shows follows from
 * the note's status, the chosen pane, whether a write-up has begun and the view it is in.
 */
import { useRef } from 'react'
import { t } from '../../../../shared/i18n'
import { Announcement } from '../../../kit/announcement'
import { Button } from '../../../kit/controls'
import { MarkdownView } from '../editor/markdown-view'
import { AutoStopped } from '../live/auto-stopped'
import { NoteFrame } from '../note-frame'
import { NoteHeaderActions } from '../note-menu'
import type { OpenNote } from '../open-note'
import { AttendeeSend, useAttendeeSend } from './attendee-send'
import { EnhancedCanvas } from './enhanced-canvas'
import { FinishedDock } from './finished-dock'
import { MetaPills } from './meta-pills'
import { NotePage } from './note-page'
import { PaneSwitch } from './pane-switch'
import { ShareControl } from './share-control'
import { StructuredWriteUp } from './structured-write-up'
import { Transcript } from './transcript'
import { TypedNotes } from './typed-notes'
import { useWriteUp, type WriteUp } from './use-write-up'
import { NoteViewSwitch } from './view-switch'
import { Unsent, Writing } from './writing'

interface Props {
  open: OpenNote
  writeUp: WriteUp
}

/** A meeting that has ended: its write-up, while it comes, when it is there, or why it isn't. */
export function FinishedNote({ open }: { open: OpenNote }) {
  const { note } = open
  const writeUp = useWriteUp(open)
  // Held here and not in AttendeeSend, because the share control needs the same sentence.
  const sending = useAttendeeSend(open)
  const isDone = note.status === 'done'
  const share = <ShareControl open={open} mailed={sending.line?.text} />
  return (
    <NoteFrame
      open={open}
      canvas
      middle={!isDone && note.transcript.length > 0 && <PaneSwitch open={open} />}
      actions={isDone && <NoteHeaderActions open={open} share={share} />}
    >
      <ReadyNotice key={note.id} isReady={isDone} />
      <NotePage open={open} test={`note-${note.status}`} dock={isDone && <FinishedDock open={open} />}>
        <MetaPills open={open}>
          <WriteUpControl open={open} writeUp={writeUp} />
        </MetaPills>
        <AttendeeSend sending={sending} />
        <AutoStopped open={open} />
        {isDone && <Unsent open={open} text={note.problem} />}
        <Body open={open} writeUp={writeUp} />
      </NotePage>
    </NoteFrame>
  )
}

/** Tells screen readers that the write-up has come, when somebody has waited for it here. */
function ReadyNotice({ isReady }: { isReady: boolean }) {
  // Keeps what isReady was on the first render. A note that was done when opened gives true and
  // stays silent; one opened while its write-up was coming gives false, and the text appears as
  // soon as it is done. The key with the note's id makes this start afresh for another note.
  const wasReady = useRef(isReady).current
  return <Announcement text={isReady && !wasReady ? t('home.next.notes.fact') : ''} />
}

/** The write-up can be read, however much of it there is. */
const hasBegun = ({ note }: OpenNote, { stream, lines }: WriteUp): boolean =>
  note.status !== 'failed' && Boolean(stream || lines.length > 0 || note.writeup)

function WriteUpControl({ open, writeUp }: Props) {
  const { status, transcript, typed } = open.note
  const { enhance } = writeUp
  if (hasBegun(open, writeUp)) return <NoteViewSwitch open={open} writeUp={writeUp} />
  // The button needs a finished note, a way to enhance, and something to write from: a transcript,
  // or typed notes that aren't just blanks.
  if (status !== 'done' || !enhance || !(transcript.length > 0 || typed.trim())) return null
  return (
    <Button small icon="sparkle" test="enhance-now-btn" onClick={() => enhance('auto')}>
      {t('notes.enhance.button')}
    </Button>
  )
}

function Body({ open, writeUp }: Props) {
  const { note, pane, jump } = open
  // Comes first, so that until the note is done the chosen transcript wins even over a write-up
  // that has begun. Afterwards the dock shows the transcript, and the pane no longer matters here.
  if (note.status !== 'done' && pane === 'transcript') return <Transcript note={note} jump={jump} />
  if (!hasBegun(open, writeUp)) {
    // Done and without a write-up, the note still has what the person typed. Otherwise it is on
    // its way or has failed; a failed note never counts as begun, even when it has lines, and so
    // it always ends up here.
    if (note.status === 'done') return <TypedNotes open={open} />
    return (
      <>
        <Writing open={open} />
        {note.typed.trim() && <MarkdownView className="note-body" value={note.typed} />}
      </>
    )
  }
  if (writeUp.mode === 'raw') return <TypedNotes open={open} />
  const { stream, lines } = writeUp
  // Lines go before the structured form, which serves only where a write-up is there without them.
  // The check for a missing write-up also assures the compiler that the other branch has one.
  return stream || lines.length > 0 || !note.writeup ? (
    <EnhancedCanvas open={open} writeUp={writeUp} />
  ) : (
    <StructuredWriteUp open={open} writeup={note.writeup} />
  )
}
