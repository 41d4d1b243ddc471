import type { LocalNote, NoteFolder } from '../../../shared/records/notes'
import { ravvel } from '../../kit/bridge'
import { useLive } from '../../kit/live'
import type { App } from '../app'
import type { NoteAction } from './note-actions'
import type { FolderScope } from './place'
import type { Ask } from './use-ask'
import type { Messages } from './use-message'
import type { NoteText } from './use-note-text'

/** A moment of the transcript to show; asking for the same one again is another request. */
export interface Jump {
  ms: number
  seq: number
}

/**
 * The open note, and what the screen around it knows and does. Every note gets all of it anew, so that nothing of one
 * shows in the next.
 */
export interface OpenNote extends Messages {
  app: App
  note: LocalNote
  /** Only its owner changes a note or shares it. */
  mine: boolean
  folders: NoteFolder[]
  /** The list that it was opened from. */
  scope: FolderScope
  /** How many notes each folder has, by its id. */
  folderCounts: Record<string, number>
  /** What the person types in it. */
  text: NoteText
  /** Shows the new title at once. */
  rename: (title: string) => Promise<void>
  /** The name or the id of a folder; null takes the note out of its folder. */
  move: (folder: string | null) => void
  /** What a menu offers: opens a dialog, or does it. */
  act: (action: NoteAction) => void
  /** The popover about sharing. */
  sharing: boolean
  setSharing: (open: boolean) => void
  pane: 'notes' | 'transcript'
  setPane: (pane: 'notes' | 'transcript') => void
  jump: Jump | null
  /** Marks a moment of the transcript, wherever that shows. */
  jumpTo: (ms: number) => void
  ask: Ask
  /** Opens another note, or this one's list. */
  open: (id: string | null) => void
}

/** The name of the workspace that the note is in: the person may have gone on to another since. */
export const workspaceOf = ({ app, note }: Pick<OpenNote, 'app' | 'note'>): string | undefined =>
  app.account.workspaces.find(({ id }) => id === note.workspaceId)?.name.trim()

/** The note is null when there is none; nothing at all until that is known. */
export function useStoredNote(id: string | null) {
  const { value, take } = useLive(
    async () => ({ note: id ? await ravvel.notes.get(id) : null }),
    { changes: [(again) => ravvel.notes.onChanged((changed) => (!changed || changed === id) && again())] },
    id ?? '',
  )
  return {
    stored: value,
    /** Shows a change before the store has it. */
    show(changes: Partial<LocalNote>) {
      if (value?.note) take({ note: { ...value.note, ...changes } })
    },
  }
}
