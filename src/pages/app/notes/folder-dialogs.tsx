/*
 * Asks for a folder's name, confirms its deletion, or files a note in a folder. Each dialog sends
 * its request through useChange, which holds the busy flag and the message of a refusal. The two
 * dialogs with a name to type keep it in a draft, which is dropped once the request succeeds.
 * Names are compared trimmed and without regard to case.
 */
import './folder-dialogs.css'
import { useState } from 'react'
import { t } from '../../../shared/i18n'
import type { NoteFolder } from '../../../shared/records/notes'
import type { Result } from '../../../shared/records/result'
import { ravvel } from '../../kit/bridge'
import { RadioGroup } from '../../kit/choice'
import { Button, Field } from '../../kit/controls'
import { Dialog } from '../../kit/dialog'
import { useDraft } from '../../kit/draft'
import { Icon, type IconName } from '../../kit/icons'
import { formatCount } from '../../kit/numbers'
import type { Subject } from './note-actions'

type Folder = Pick<NoteFolder, 'id' | 'name'>

/**
 * Counted in UTF-16 units after trimming, so an emoji takes two or more.
 */
const LONGEST_NAME = 80

/** Why a folder can't be called so, or null; `exceptId` is the folder that is being renamed. */
function validateFolderName(name: string, folders: Folder[], exceptId?: string): string | null {
  const wanted = name.trim()
  if (!wanted) return t('notes.folder.error.empty')
  if (wanted.length > LONGEST_NAME) return t('notes.folder.error.tooLong')
  // Leaving out the folder itself lets a rename change only the case, as from "work" to "Work".
  // Without exceptId every folder is compared.
  const taken = folders.some((it) => it.id !== exceptId && isSameText(it.name, wanted))
  return taken ? t('notes.folder.error.exists', { name: wanted }) : null
}

const isSameText = (a: string, b: string) => a.toLocaleLowerCase() === b.toLocaleLowerCase()

/** Runs what a dialog is for; a refusal stays in sight until the person goes on. */
export function useChange(failure: string, onDone?: () => void) {
  const [busy, setBusy] = useState(false)
  const [error, setError] = useState<string | null>(null)
  async function change(request: () => Promise<Result>) {
    if (busy) return
    setBusy(true)
    setError(null)
    // A rejected request becomes an ordinary refusal, so the busy flag is cleared on this path
    // too.
    const answer = await request().catch(() => ({ ok: false as const, message: failure }))
    setBusy(false)
    // The callback runs on success only, so a refusal leaves the draft and the dialog as they are.
    // A refusal with an empty message shows the general failure text.
    if (answer.ok) onDone?.()
    else setError(answer.message || failure)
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
  // The key holds the folder's id, which keeps the draft of one rename apart from another's and
  // from that of a new folder.
  const draft = useDraft(`folder ${folder?.id ?? ''}`, folder?.name ?? '')
  const { busy, error, clearError, change } = useChange(
    t(folder ? 'notes.folder.error.rename' : 'notes.folder.error.create'),
    draft.drop,
  )
  const wanted = draft.value.trim()
  // A blank field is merely unfinished: it disables the button but shows no error.
  const problem = wanted ? validateFolderName(wanted, folders, folder?.id) : null
  // Compared exactly with the old name, so a change of case can be saved but an unchanged name
  // can't.
  const allowed = wanted !== '' && !problem && wanted !== folder?.name
  // Submitting the dialog calls this too, past the disabled button, so the check is repeated here.
  const save = () => allowed && change(() => onSave(wanted))

  return (
    <Dialog
      title={t(folder ? 'notes.folder.rename' : 'notes.folder.new')}
      width={420}
      test={folder ? 'folder-rename-dialog' : 'folder-create-dialog'}
      draft={draft}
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
        value={draft.value}
        onChange={(typed) => {
          draft.write(typed)
          // A refusal is shown in preference to the local problem, so it has to go once the name
          // it was about is edited.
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
  // No success callback is given: after a deletion this component only stops being busy, and
  // onClose is not called from here.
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

interface MoveProps {
  note: Subject
  folders: Folder[]
  /** How many notes each folder has, by its id. */
  counts: Record<string, number>
  onClose: () => void
}

/**
 * The search field appears from the sixth folder on.
 */
const FOLDERS_IN_SIGHT = 5

/** Files a note: in a folder, in a new one whose name is typed here, or in none. */
export function MoveToFolderDialog({ note, folders, counts, onClose }: MoveProps) {
  // A note whose folder is not in the list counts as having none, so current is either a listed id
  // or null.
  const current = folders.find((it) => it.id === note.folderId)?.id ?? null
  const [chosen, setChosen] = useState(current)
  const newName = useDraft(`folder for ${note.id}`, '')
  const [find, setFind] = useState('')
  // The draft goes first, so the typed name is not left behind for the next time this note is
  // moved.
  const { busy, error, clearError, change } = useChange(t('notes.error.moveNote'), () => {
    newName.drop()
    onClose()
  })

  const typed = newName.value.trim()
  // A typed name wins over the picked row. With a folder "Work" of id "7", typing " work " gives
  // the target "7", while "Trips" matches nothing and is sent as a name. With nothing typed the
  // picked row counts, and null means no folder.
  const match = folders.find((it) => isSameText(it.name, typed))
  // An id, as two folders may share a name; a new folder has only that.
  const target = typed ? (match?.id ?? typed) : chosen
  // Typing the name of the folder that the note is already in gives its own id, so this also stops
  // a move to the same place.
  const allowed = target !== current
  const save = () => allowed && change(() => ravvel.notes.move(note.id, target))

  const query = find.trim()
  // An empty query is part of every text, so all rows show until something is searched. The row
  // for no folder is searched by its name and its hint together.
  const fits = (text: string) => text.toLocaleLowerCase().includes(query.toLocaleLowerCase())
  // Filtering only hides rows: a picked folder stays the target even when it is out of sight.
  const shown = folders.filter(({ name }) => fits(name))
  // The typed name has to go, or it would still win over the row just picked.
  const choose = (folder: string | null) => {
    setChosen(folder)
    newName.drop()
    clearError()
  }

  return (
    <Dialog
      title={t('notes.action.moveToFolder')}
      width={420}
      test="note-name-dialog"
      draft={newName}
      onClose={onClose}
      onSubmit={save}
      cancel={t('common.cancel')}
      footer={
        <Button look="primary" disabled={!allowed} busy={busy} test="note-name-save" onClick={save}>
          {t(typed && !match ? 'notes.move.createAndMove' : 'notes.move.confirm')}
        </Button>
      }
    >
      {folders.length > FOLDERS_IN_SIGHT && (
        <input
          className="input"
          dir="auto"
          spellCheck={false}
          placeholder={t('notes.move.findPlaceholder')}
          aria-label={t('notes.move.findPlaceholder')}
          value={find}
          data-test="move-folder-find"
          onChange={(event) => setFind(event.target.value)}
        />
      )}
      <RadioGroup label={t('notes.action.moveToFolder')} className="folder-choices" test="move-folder-list">
        {fits(`${t('notes.meta.myNotes')} ${t('notes.move.noFolder')}`) && (
          <FolderChoice
            icon="notes"
            test="move-folder-none"
            name={t('notes.meta.myNotes')}
            hint={t('notes.move.noFolder')}
            on={!typed && !chosen}
            first={!current && folders.length > 0}
            onPick={() => choose(null)}
          />
        )}
        {shown.map((folder) => (
          <FolderChoice
            key={folder.id}
            icon="folder"
            test={`move-folder-opt-${folder.name}`}
            name={folder.name}
            hint={folder.id === current ? t('notes.move.current') : undefined}
            count={counts[folder.id] ?? 0}
            on={!typed && chosen === folder.id}
            first={folder.id === current}
            onPick={() => choose(folder.id)}
          />
        ))}
      </RadioGroup>
      {query && !shown.length && <p className="dialog-help">{t('notes.move.noMatch', { query })}</p>}
      <input
        className="input"
        dir="auto"
        spellCheck={false}
        placeholder={t('notes.move.createNewPlaceholder')}
        aria-label={t('notes.move.newFolderAria')}
        value={newName.value}
        data-test="note-name-field"
        onChange={(event) => {
          // The picked row is left alone: it loses its check while a name is typed and gets it
          // back when the field is emptied.
          newName.write(event.target.value)
          clearError()
        }}
      />
      {error && (
        <p className="dialog-error" role="alert" data-test="note-name-error">
          {error}
        </p>
      )}
    </Dialog>
  )
}

interface ChoiceProps {
  icon: IconName
  name: string
  hint?: string
  /**
   * Left out, no number is shown; a zero is shown, as an empty folder has one.
   */
  count?: number
  on: boolean
  /** Has the focus when the dialog opens. */
  first: boolean
  onPick: () => void
  test: string
}

/**
 * A row of the radio group that keeps no state: the dialog decides which row is on. The dialog
 * gives the first focus to the note's current folder, or to the row for no folder if the note has
 * none and folders exist.
 */
const FolderChoice = ({ icon, name, hint, count, on, first, onPick, test }: ChoiceProps) => (
  // biome-ignore lint/a11y/useSemanticElements: a row holds more than an input can.
  // biome-ignore lint/a11y/noAutofocus: a dialog takes the focus.
  <button type="button" role="radio" autoFocus={first} aria-checked={on} data-test={test} onClick={onPick}>
    <Icon name={icon} />
    <span className="label" dir="auto">
      {name}
    </span>
    {hint && <small>{hint}</small>}
    {count !== undefined && <small className="folder-choice-count">{formatCount(count)}</small>}
    {on && <Icon name="check" />}
  </button>
)
