import { useState } from 'react'
import { t } from '../../../shared/i18n'
import type { MeetingContext } from '../../../shared/records/meeting'
import { ravvel } from '../../kit/bridge'
import { Button } from '../../kit/controls'
import type { ScreenProps } from '../app'
import { Frame } from '../frame'
import { useNoteActions } from './note-actions'
import { MessageLine } from './note-frame'
import { useStoredNote } from './open-note'
import { OpenNoteView, type Sight } from './open-note-view'
import { ALL_NOTES, type NotesPlace, scopeName, UNFILED } from './place'
import { useMessages } from './use-message'
import { useNotesOverview } from './use-notes-overview'
import { useStartMeeting } from './use-start-meeting'

/** The notes of a person: the list, or the one that is open. */
export function NotesScreen({ app, place, move }: ScreenProps<NotesPlace>) {
  const { note: openId, folder: scope } = place
  const messages = useMessages(openId)
  const { stored, show } = useStoredNote(openId)
  const overview = useNotesOverview()
  const [wanted, setWanted] = useState<{ note: string; sight: Sight } | null>(null)
  const folders = overview?.folders ?? []
  const folderCounts = overview?.counts?.byFolder ?? {}

  function open(note: string | null, sight?: Sight): void {
    setWanted(note && sight !== undefined ? { note, sight } : null)
    if (note !== openId) move({ note })
  }
  async function start(context: MeetingContext | null) {
    const folder = [ALL_NOTES, UNFILED].includes(scope) ? null : scope
    const started = await messages.attempt(
      ravvel.notes.start('meeting', context?.title, context?.calendarEvent, folder),
      t('notes.error.startRecording'),
    )
    if (started) open(started.id)
  }
  useStartMeeting(place, move, start)
  const actions = useNoteActions({
    ...messages,
    app,
    folders,
    folderCounts,
    onShare: (id) => open(id, 'sharing'),
    onDeleted: (id) => id === openId && open(null),
  })

  const note = stored?.note
  return (
    <>
      {note ? (
        <OpenNoteView
          key={note.id}
          {...messages}
          app={app}
          note={note}
          folders={folders}
          folderCounts={folderCounts}
          scope={scope}
          show={show}
          act={actions.act}
          wanted={wanted?.note === note.id ? wanted.sight : null}
          onSeen={() => setWanted(null)}
          onOpen={open}
        />
      ) : (
        <Frame {...app.frame} active="notes" heading={scopeName(scope, folders)}>
          <MessageLine message={messages.message} />
          <Button test="record-meeting" onClick={() => start(null)}>
            {t('notes.action.recordMeeting')}
          </Button>
          {overview?.rows.map((row) => (
            <p key={row.id}>
              <Button test="note-row" onClick={() => open(row.id)}>
                {row.title}
              </Button>
            </p>
          ))}
        </Frame>
      )}
      {actions.dialog}
    </>
  )
}
