import { forOthers } from '../../shared/notes/for-others'
import { speakerWord } from '../../shared/notes/speakers'
import type { LocalNote } from '../../shared/records/notes'
import type { MemberNames } from '../library/view'
import type { NotesStore } from './store'

export interface NoteReaderDeps {
  store: Pick<NotesStore, 'get'>
  me(): string | null
  names: Pick<MemberNames, 'of' | 'refresh'>
  /** The note reads differently now. */
  renamed(id: string): void
}

/** Answers a note as the person reads it: in a colleague's, "You" is that colleague. */
export function noteReader({ store, me, names, renamed }: NoteReaderDeps) {
  return (id: string): LocalNote | null => {
    const note = store.get(id)
    if (!note || !me() || note.ownerId === me()) return note
    const { workspaceId, ownerId } = note
    const nameOf = () => names.of(workspaceId)[ownerId]
    const known = nameOf()
    void names.refresh(workspaceId).then(() => nameOf() !== known && renamed(id))
    return forOthers(note, known ?? speakerWord('Them'))
  }
}
