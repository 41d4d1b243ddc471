/*
 * Puts together the page of a recorded meeting and picks its parts by the note's status. During a
 * recording it has the live dock with the typed notes or the running transcript; afterwards the
 * body shows the typed notes or the write-up, depending on the write-up's mode. One write-up
 * object is created at the top and handed down, so the control among the pills and the body work
 * from the same state. A layout effect moves that mode along when a recording starts and ends.
 */
import { useLayoutEffect, useRef } from 'react'
import { t } from '../../../../shared/i18n'
import type { LocalNote } from '../../../../shared/records/notes'
import { Announcement } from '../../../kit/announcement'
import { Button } from '../../../kit/controls'
import { MarkdownView } from '../editor/markdown-view'
import { AutoStopped } from '../live/auto-stopped'
import { LiveDock } from '../live/live-dock'
import { LaneProblem, WriteOn } from '../live/live-notes'
import { useRecording } from '../live/recording-state'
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
import { Delay, Unsent, Writing } from './writing'

interface Props {
  open: OpenNote
  writeUp: WriteUp
}

/**
 * A pause counts as recorded, so pausing neither changes the layout nor sets off what happens at
 * the end of a recording.
 */
export const isRecorded = ({ status }: LocalNote): boolean => status === 'recording' || status === 'paused'

/** A meeting while it is recorded, and then its write-up. Whoever writes in it goes on in the same field all along. */
export function MeetingNote({ open }: { open: OpenNote }) {
  const { note } = open
  const writeUp = useWriteUp(open)
  // Held here because two places need it: the share control shows its line of text, and
  // AttendeeSend gets the whole of it.
  const sending = useAttendeeSend(open)
  const isLive = isRecorded(note)
  const isDone = note.status === 'done'
  useEndOfRecording(open, writeUp)
  const share = <ShareControl open={open} mailed={sending.line?.text} />
  return (
    <NoteFrame
      open={open}
      full={isLive}
      canvas
      middle={(isLive || (!isDone && note.transcript.length > 0)) && <PaneSwitch open={open} />}
      actions={isDone && <NoteHeaderActions open={open} share={share} />}
    >
      <ReadyNotice key={note.id} isReady={isDone} />
      <NotePage
        open={open}
        test={isLive ? 'note-live' : `note-${note.status}`}
        dock={isLive ? <LiveDock open={open} /> : isDone && <FinishedDock open={open} />}
      >
        <MetaPills open={open}>{!isLive && <WriteUpControl open={open} writeUp={writeUp} />}</MetaPills>
        {isLive ? (
          <LaneProblem open={open} />
        ) : (
          <>
            <AttendeeSend sending={sending} />
            <AutoStopped open={open} />
            {isDone && <Unsent open={open} text={note.problem} />}
          </>
        )}
        <Body open={open} writeUp={writeUp} />
      </NotePage>
    </NoteFrame>
  )
}

/**
 * Whoever writes just then stays with their own notes; everybody else waits for the write-up, also when the cursor stands
 * in notes that are empty, as it does from the start.
 */
function useEndOfRecording({ note, setPane, ask }: OpenNote, { setMode }: WriteUp): void {
  const isLive = isRecorded(note)
  // The work for the end sits in the cleanup, which runs when isLive turns false and before the
  // browser paints, so the wrong view doesn't flash up. It also runs when the page goes away
  // during a recording.
  useLayoutEffect(() => {
    if (!isLive) return
    // The body shows the typed notes during a recording whatever the mode is. Raw matters at the
    // end: it keeps the same field mounted, with its cursor, until the cleanup has looked at it.
    setMode('raw')
    return () => {
      // No focus in the typed notes gives undefined, and a focused field with only spaces gives an
      // empty string; both lead to the write-up. With "Budget agreed" in the focused field the
      // mode stays raw.
      if (!document.querySelector('.note-typed :focus')?.textContent.trim()) setMode('enhanced')
      setPane('notes')
      ask.show('closed')
    }
  }, [isLive])
}

/** Tells screen readers that the write-up has come, when somebody has waited for it here. */
function ReadyNotice({ isReady }: { isReady: boolean }) {
  // Keeps the value from the first render. A note that was done when opened stays silent, and one
  // that becomes done later is announced. The caller's key starts this afresh for another note.
  const wasReady = useRef(isReady).current
  return <Announcement text={isReady && !wasReady ? t('home.next.notes.fact') : ''} />
}

/** The write-up can be read, however much of it there is. */
const hasBegun = ({ note }: OpenNote, { stream, lines }: WriteUp): boolean =>
  note.status !== 'failed' && Boolean(stream || lines.length > 0 || note.writeup)

function WriteUpControl({ open, writeUp }: Props) {
  const { status, transcript, typed } = open.note
  const { enhance } = writeUp
  if (status === 'writing' || hasBegun(open, writeUp)) return <NoteViewSwitch open={open} writeUp={writeUp} />
  // The button needs a finished note and something to work from, a transcript or typed text beyond
  // spaces. A failed note gets neither switch nor button.
  if (status !== 'done' || !enhance || !(transcript.length > 0 || typed.trim())) return null
  return (
    <Button small icon="sparkle" test="enhance-now-btn" onClick={() => enhance('auto')}>
      {t('notes.enhance.button')}
    </Button>
  )
}

function Body({ open, writeUp }: Props) {
  const { note, pane, jump } = open
  const isLive = isRecorded(note)
  const isDone = note.status === 'done'
  const isQuiet = useRecording(note.id, (it) => it.quiet !== null) ?? false
  // A finished note skips this, so a pane left on the transcript can't hide its body.
  if (!isDone && pane === 'transcript') return <Transcript live={isLive} note={note} jump={jump} />
  // A finished note without any write-up shows the typed notes even in enhanced mode, as there is
  // nothing else to show.
  const isWriting = isLive || writeUp.mode === 'raw' || (isDone && !hasBegun(open, writeUp))
  return (
    <>
      {!isLive && !isDone && isWriting && <Delay open={open} />}
      {isWriting && <TypedNotes open={open} quiet={isQuiet} />}
      {isLive && open.text.value.trim() && <WriteOn />}
      {!isWriting && <Written open={open} writeUp={writeUp} />}
    </>
  )
}

/** What was made of the meeting, as far as that has come. */
function Written({ open, writeUp }: Props) {
  const { note } = open
  const { stream, lines } = writeUp
  // Reached before the write-up has begun, and for a failed note. The typed notes are shown as
  // rendered text here, not in the field.
  if (!hasBegun(open, writeUp)) {
    return (
      <>
        <Writing open={open} />
        {note.typed.trim() && <MarkdownView className="note-body" value={note.typed} />}
      </>
    )
  }
  // Streamed text or lines go before the stored write-up. The last test can't change the outcome
  // after hasBegun; it tells the type checker that the write-up exists in the other branch.
  return stream || lines.length > 0 || !note.writeup ? (
    <EnhancedCanvas open={open} writeUp={writeUp} />
  ) : (
    <StructuredWriteUp open={open} writeup={note.writeup} />
  )
}
