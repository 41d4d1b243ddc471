/*
 * Builds the folder list of the sidebar from the overview of all notes, and the dialog that the
 * place of the Notes page asks for. Which dialog is open is kept in that place as `folderDialog`,
 * so opening and closing one are both moves. Creating, renaming and deleting pass through
 * `finish`, and the list itself changes when the overview is read anew.
 */
import type { ReactNode } from 'react'
import type { NotesPage } from '../../../shared/records/notes'
import type { Result } from '../../../shared/records/result'
import { ravvel } from '../../kit/bridge'
import type { Go, Move } from '../app'
import type { NotesFolders } from '../sidebar'
import { DeleteFolderDialog, FolderNameDialog } from './folder-dialogs'
import { ALL_NOTES, byName, type FolderDialog, type FolderScope, type NotesPlace } from './place'
import { FolderPostingDialog } from './send/folder-posting'
import { useNotesOverview } from './use-notes-overview'

/** The folders under the sidebar's Notes entry, and the dialogs that make, rename and delete them. */
export function useNotesFolders(
  shown: boolean,
  { note, folder: scope, folderDialog }: NotesPlace,
  move: Move<NotesPlace>,
  go: Go,
): { folders?: NotesFolders; dialog?: ReactNode } {
  const overview = useNotesOverview()
  // Until the overview has loaded and somebody is signed in there is neither a list nor a dialog.
  if (!overview?.signedIn) return {}

  const counts = overview.counts ?? countRows(overview)
  const folders = byName(overview.folders).map(({ id, name }) => ({
    id,
    name,
    count: counts.byFolder[id] ?? 0,
  }))
  const open = (folder: FolderScope) => {
    // `go` has to come first: entering Notes without a link sets the folder back to all notes,
    // which would undo the move.
    go('notes')
    move({ folder })
  }

  /** Closes the dialog once its change has been made. */
  async function finish<Answer extends Result>(request: Promise<Answer>): Promise<Answer> {
    const answer = await request
    // A refused request leaves the dialog open, and the answer goes back to it either way.
    if (answer.ok) move({ folderDialog: null })
    return answer
  }
  async function create(name: string) {
    const answer = await finish(ravvel.notes.createFolder(name))
    if (answer.ok) open(answer.folder.id)
    return answer
  }
  async function remove(id: string) {
    const answer = await finish(ravvel.notes.deleteFolder(id))
    // Deleting a folder other than the open one leaves the view alone.
    if (answer.ok && scope === id) move({ folder: ALL_NOTES })
    return answer
  }

  function dialog({ kind, id }: FolderDialog): ReactNode {
    const close = () => move({ folderDialog: null })
    if (kind === 'create') return <FolderNameDialog folders={folders} onSave={create} onClose={close} />
    const folder = folders.find((it) => it.id === id)
    // The folder may have vanished from the overview while its dialog was open.
    if (!folder) return null
    if (kind === 'post') return <FolderPostingDialog folder={folder} onClose={close} />
    if (kind === 'delete') {
      const { name, count } = folder
      return (
        <DeleteFolderDialog name={name} count={count} onDelete={() => remove(folder.id)} onClose={close} />
      )
    }
    const rename = (name: string) => finish(ravvel.notes.renameFolder(folder.id, name))
    return <FolderNameDialog folder={folder} folders={folders} onSave={rename} onClose={close} />
  }

  return {
    folders: {
      folders,
      unfiled: counts.unfiled,
      active: shown && !note && scope !== ALL_NOTES ? scope : null,
      open,
      create: () => move({ folderDialog: { kind: 'create' } }),
      rename: (id) => move({ folderDialog: { kind: 'rename', id } }),
      remove: (id) => move({ folderDialog: { kind: 'delete', id } }),
    },
    dialog: folderDialog && dialog(folderDialog),
  }
}

/** For a store that doesn't count: what the loaded notes tell. */
function countRows({ rows, folders }: NotesPage): { unfiled: number; byFolder: Record<string, number> } {
  // Each known folder starts at 0, which also makes it pass the `in` test below. With folders a
  // and b and notes in a, a, c and none, the result is a 2, b 0 and 2 unfiled.
  const byFolder: Record<string, number> = Object.fromEntries(folders.map(({ id }) => [id, 0]))
  let unfiled = 0
  for (const { folderId } of rows) {
    if (folderId && folderId in byFolder) byFolder[folderId]!++
    else unfiled++
  }
  return { unfiled, byFolder }
}
