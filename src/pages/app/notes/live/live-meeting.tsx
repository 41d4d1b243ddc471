/*
 * Lays out the page of a note under recording, with typed notes or the live transcript in the
 * middle and the dock at its foot. The chosen pane belongs to the open note, so the page and the
 * dock's transcript button follow the same value.
 */
import { useEffect } from 'react'
import { t } from '../../../../shared/i18n'
import { Button } from '../../../kit/controls'
import { MetaPills } from '../note/meta-pills'
import { NotePage } from '../note/note-page'
import { PaneSwitch } from '../note/pane-switch'
import { ProblemBanner } from '../note/problem'
import { Transcript } from '../note/transcript'
import { TypedNotes } from '../note/typed-notes'
import { NoteFrame } from '../note-frame'
import type { OpenNote } from '../open-note'
import { LiveDock } from './live-dock'
import { useRecording } from './recording-state'

/** A meeting while it is recorded, or paused. */
export function LiveMeeting({ open }: { open: OpenNote }) {
  const { note, pane, setPane, jump, ask } = open
  const lane = useRecording(note.id, (it) => it.lane)
  // Once it has ended, people wait for the write-up.
  useEffect(
    () => () => {
      // The empty list keeps this cleanup for the end. If it depended on the pane, it would run at
      // every switch and send people straight back to their notes.
      setPane('notes')
      ask.show('closed')
    },
    [],
  )
  return (
    <NoteFrame open={open} full middle={<PaneSwitch open={open} />}>
      <NotePage open={open} test="note-live" dock={<LiveDock open={open} />}>
        <MetaPills open={open} />
        <ProblemBanner text={lane} />
        {pane === 'notes' ? <LiveNotes open={open} /> : <Transcript live note={note} jump={jump} />}
      </NotePage>
    </NoteFrame>
  )
}

function LiveNotes({ open }: { open: OpenNote }) {
  // Compared inside the selector, so that this redraws when silence begins or ends and not with
  // every second that it lasts.
  const isQuiet = useRecording(open.note.id, (it) => it.quiet !== null) ?? false
  return (
    <>
      <TypedNotes open={open} quiet={isQuiet} />
      {open.text.value.trim() && (
        <Button
          small
          look="quiet"
          className="button write-on"
          test="panel-type-hint"
          onClick={() => document.querySelector<HTMLElement>('.note-typed [contenteditable]')?.focus()}
        >
          {t('notes.editor.placeholder')}
        </Button>
      )}
    </>
  )
}
