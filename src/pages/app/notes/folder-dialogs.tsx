import { useState } from 'react'
import { t } from '../../../shared/i18n'
import type { NoteFolder } from '../../../shared/records/notes'
import type { Result } from '../../../shared/records/result'
import { Button, Field } from '../../kit/controls'
import { Dialog } from '../../kit/dialog'

type Folder = Pick<NoteFolder, 'id' | 'name'>

const LONGEST_NAME = 80

/** Why a folder can't be called so, or null; `exceptId` is the folder that is being renamed. */
function validateFolderName(name: string, folders: Folder[], exceptId?: string): string | null {
  const wanted = name.trim()
  if (!wanted) return t('notes.folder.error.empty')
  if (wanted.length > LONGEST_NAME) return t('notes.folder.error.tooLong')
  const taken = folders.some(
    (it) => it.id !== exceptId && it.name.toLocaleLowerCase() === wanted.toLocaleLowerCase(),
  )
  return taken ? t('notes.folder.error.exists', { name: wanted }) : null
}

/** Runs a change of the folders; a refusal stays in sight until the person goes on. */
function useChange(failure: string) {
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)
  async function change(request: () => Promise<Result>) {
    if (busy) return
    setBusy(true)
    setError(null)
    const answer = await request().catch(() => ({ ok: false as const, message: failure }))
    setBusy(false)
    if (!answer.ok) setError(answer.message)
  }
  return { busy, error, clearError: () => setError(null), change }
}

interface NameProps {
  /** The folder to rename; without one a new folder is made. */
  folder?: Folder
  folders: Folder[]
  onSave: (name: string) => Promise<Result>
  onClose: () => void
}

export function FolderNameDialog({ folder, folders, onSave, onClose }: NameProps) {
  const [name, setName] = useState(folder?.name ?? '')
  const { busy, error, clearError, change } = useChange(
    t(folder ? 'notes.folder.error.rename' : 'notes.folder.error.create'),
  )
  const wanted = name.trim()
  const problem = wanted ? validateFolderName(wanted, folders, folder?.id) : null
  const allowed = wanted !== '' && !problem && wanted !== folder?.name
  const save = () => allowed && change(() => onSave(wanted))

  return (
    <Dialog
      title={t(folder ? 'notes.folder.rename' : 'notes.folder.new')}
      width={420}
      test={folder ? 'folder-rename-dialog' : 'folder-create-dialog'}
      onClose={onClose}
      onSubmit={save}
      cancel={t('common.cancel')}
      footer={
        <Button look="primary" disabled={!allowed} busy={busy} test="folder-name-save" onClick={save}>
          {t(folder ? 'common.save' : 'notes.folder.create')}
        </Button>
      }
    >
      <Field
        label={t('notes.dialog.nameLabel')}
        placeholder={t('notes.folder.placeholder')}
        value={name}
        onChange={(typed) => {
          setName(typed)
          clearError()
        }}
        test="folder-name-field"
      />
      {(error ?? problem) && (
        <p className="dialog-error" role="alert" data-test="folder-name-error">
          {error ?? problem}
        </p>
      )}
    </Dialog>
  )
}

interface DeleteProps {
  name: string
  /** How many notes lose their folder. */
  count: number
  onDelete: () => Promise<Result>
  onClose: () => void
}

export function DeleteFolderDialog({ name, count, onDelete, onClose }: DeleteProps) {
  const { busy, error, change } = useChange(t('notes.folder.error.delete'))
  return (
    <Dialog
      title={t('notes.folder.deleteTitle', { name })}
      width={440}
      test="folder-delete-dialog"
      onClose={onClose}
      cancel={t('common.cancel')}
      footer={
        <Button look="danger" busy={busy} test="folder-delete-go" onClick={() => change(onDelete)}>
          {t(busy ? 'notes.delete.deleting' : 'notes.folder.delete')}
        </Button>
      }
    >
      <p data-test="folder-delete-say">
        {count > 0 ? t('notes.folder.deleteBodyCount', { count }) : t('notes.folder.deleteBodyEmpty')}
      </p>
      {error && (
        <p className="dialog-error" role="alert" data-test="folder-delete-error">
          {error}
        </p>
      )}
    </Dialog>
  )
}
