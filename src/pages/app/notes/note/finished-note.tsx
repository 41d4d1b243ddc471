import { titleOf } from '../../../../shared/notes/titles'
import { writeupText } from '../../../../shared/notes/writeup'
import { NoteFrame } from '../note-frame'
import { NoteHeaderActions } from '../note-menu'
import type { OpenNote } from '../open-note'

/** A meeting that has ended: its write-up, while it comes, when it is there, or why it isn't. */
export function FinishedNote({ open }: { open: OpenNote }) {
  const { note } = open
  return (
    <NoteFrame open={open} actions={note.status === 'done' && <NoteHeaderActions open={open} />}>
      <h1 className="page-heading">{titleOf(note)}</h1>
      <p className="selectable" style={{ whiteSpace: 'pre-wrap' }}>
        {writeupText(note)}
      </p>
    </NoteFrame>
  )
}
