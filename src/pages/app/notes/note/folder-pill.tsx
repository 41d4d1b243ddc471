/*
 * Shows the folder of a note and lets the owner change it, from a searchable list, with a new
 * folder or by a suggestion. Each way ends in the open note's move, which gets a folder's id, the
 * name of a new one, or null for none. A suggestion stands in place of the pill until it is taken
 * or dismissed, and a dismissal is stored for that note. Somebody who doesn't own the note sees
 * just the folder's name, or nothing without one.
 */
import { useRef, useState } from 'react'
import { formatNumber } from '../../../../shared/home/durations'
import { t } from '../../../../shared/i18n'
import type { NoteFolder } from '../../../../shared/records/notes'
import { ravvel } from '../../../kit/bridge'
import { Button, IconButton } from '../../../kit/controls'
import { useDraft } from '../../../kit/draft'
import { Icon, type IconName } from '../../../kit/icons'
import { useLive } from '../../../kit/live'
import { Popover } from '../../../kit/popover'
import { readStored, writeStored } from '../../../kit/storage'
import type { OpenNote } from '../open-note'

/** The note's folder, and while it has none perhaps the one where notes like it are. */
export function FolderPill({ open }: { open: OpenNote }) {
  const { note, mine, folders, move } = open
  const trigger = useRef<HTMLButtonElement>(null)
  const [shown, setShown] = useState(false)
  // Stands before the early returns because hooks must run in the same order on every render. It
  // checks for itself whether the note is the person's own.
  const suggestion = useSuggestedFolder(open)
  // An id that isn't among the folders counts as no folder here, and the pill then offers to add
  // one.
  const folder = folders.find(({ id }) => id === note.folderId)
  const name = folder?.name ?? t('notes.meta.addToFolder')
  if (!mine) return folder ? <FolderName name={name} /> : null
  // The popover is tied to the pill's button. A suggestion that comes while it is open has to
  // wait, or it would take both away in the middle of a choice.
  if (suggestion.folder && !shown) {
    return <FolderSuggestion {...suggestion} folder={suggestion.folder} onAdd={move} />
  }
  return (
    <>
      <button
        ref={trigger}
        type="button"
        className="note-pill"
        aria-haspopup="dialog"
        aria-expanded={shown}
        data-test="meta-folder-pill"
        onClick={() => setShown(!shown)}
      >
        <Icon name="folder" size={14} />
        <span className="label" dir="auto">
          {name}
        </span>
      </button>
      {shown && (
        <Popover
          trigger={trigger}
          label={t('notes.action.moveToFolder')}
          width={280}
          typing
          test="meta-folder-popover"
          onClose={() => setShown(false)}
        >
          <FolderChoices
            open={open}
            onPick={(chosen) => {
              setShown(false)
              move(chosen)
            }}
          />
        </Popover>
      )}
    </>
  )
}

/**
 * Looks like the pill but is no button, for those who can't move the note.
 */
const FolderName = ({ name }: { name: string }) => (
  <span className="note-pill">
    <Icon name="folder" size={14} />
    <span className="label" dir="auto">
      {name}
    </span>
  </span>
)

interface ChoicesProps {
  open: OpenNote
  /** A folder's id, the name of a new one, or null for none. */
  onPick: (folder: string | null) => void
}

/**
 * There are two ways to a new folder. With something in the search, the button creates a folder of
 * that name at once; with an empty search it opens a form that asks for the name. The form stays
 * in place of the button once it is open.
 */
function FolderChoices({ open: { note, folders, folderCounts }, onPick }: ChoicesProps) {
  const [query, setQuery] = useState('')
  // The draft goes by the note's id, so a name begun for one note doesn't turn up at another.
  const newFolder = useDraft(`new folder ${note.id}`, '')
  const [creates, setCreates] = useState(newFolder.old)
  const newName = newFolder.value.trim()
  const wanted = query.trim().toLocaleLowerCase()
  // An empty search fits every folder, since any string includes ''.
  const fits = (name: string) => name.toLocaleLowerCase().includes(wanted)
  // This compares whole names, while fits is content with a part. With a folder "Work", typing
  // "wor" lists it and still offers to create "wor"; typing "work" lists it and offers nothing.
  const exists = folders.some(({ name }) => name.toLocaleLowerCase() === wanted)
  function create() {
    if (!newName) return
    // The name has been used, so the draft must not bring it up again the next time.
    newFolder.drop()
    onPick(newName)
  }
  return (
    <>
      <input
        className="input"
        dir="auto"
        value={query}
        placeholder={t('notes.meta.searchFolders')}
        aria-label={t('notes.meta.searchFolders')}
        data-test="folder-search"
        onChange={(event) => setQuery(event.target.value)}
      />
      <div className="popover-rows">
        {fits(t('notes.meta.myNotes')) && (
          <FolderRow
            icon="notes"
            name={t('notes.meta.myNotes')}
            on={!note.folderId}
            test="folder-option-none"
            onPick={() => onPick(null)}
          />
        )}
        {folders
          .filter(({ name }) => fits(name))
          .map(({ id, name }) => (
            <FolderRow
              key={id}
              icon="folder"
              name={name}
              count={folderCounts[id] ?? 0}
              on={id === note.folderId}
              test={`folder-option-${id}`}
              onPick={() => onPick(id)}
            />
          ))}
      </div>
      {creates ? (
        <form
          className="small-form"
          onSubmit={(event) => {
            // Without this the browser would submit the form itself and load the page anew.
            event.preventDefault()
            create()
          }}
        >
          <input
            className="input"
            dir="auto"
            value={newFolder.value}
            placeholder={t('notes.meta.folderNamePlaceholder')}
            aria-label={t('notes.meta.folderNamePlaceholder')}
            // biome-ignore lint/a11y/noAutofocus: it has just been asked for.
            autoFocus
            data-test="folder-new-input"
            onChange={(event) => newFolder.write(event.target.value)}
          />
          <Button type="submit" disabled={!newName} test="folder-new-submit">
            {t('notes.folder.create')}
          </Button>
        </form>
      ) : (
        !exists && (
          <Button
            icon="plus"
            test="folder-create"
            onClick={() => (wanted ? onPick(query.trim()) : setCreates(true))}
          >
            {wanted ? t('notes.meta.newFolderNamed', { name: query.trim() }) : t('notes.folder.new')}
          </Button>
        )
      )}
    </>
  )
}

interface RowProps {
  icon: IconName
  name: string
  /**
   * Left out, no number is shown, as in the row for no folder; a 0 is shown, so an empty folder
   * says that it is empty.
   */
  count?: number
  on: boolean
  test: string
  onPick: () => void
}

const FolderRow = ({ icon, name, count, on, test, onPick }: RowProps) => (
  <button type="button" className="menu-item" aria-pressed={on} data-test={test} onClick={onPick}>
    <Icon name={icon} />
    <span className="label" dir="auto">
      {name}
    </span>
    {count !== undefined && <small>{formatNumber(count)}</small>}
    {on && <Icon name="check" />}
  </button>
)

interface Suggestion {
  folder: NoteFolder | null
  onHide: () => void
}

/**
 * Asks for a suggestion only for the person's own finished note that has no folder and no stored
 * dismissal; in other cases the request is skipped and the value is null. Id, folder and status
 * make up the key for useLive, as the answer depends on them.
 */
function useSuggestedFolder({ note, mine }: OpenNote): Suggestion {
  const { id, folderId, status } = note
  // Dismissals already stored are found by this exact key, so changing it would bring the
  // dismissed suggestions back.
  const hiddenKey = `ravvel.folderSuggest.hidden.${id}`
  const isWanted = mine && status === 'done' && !folderId && readStored(hiddenKey) === null
  const { value, take } = useLive(
    async () => (isWanted ? ravvel.notes.suggestFolder(id) : null),
    {},
    `${id} ${folderId} ${status}`,
  )
  // Checked again here, so that a suggestion fetched earlier doesn't show once the note has a
  // folder.
  return {
    folder: isWanted ? value : null,
    onHide() {
      // Stored before take, so that a render which follows already finds the note dismissed.
      writeStored(hiddenKey, '1')
      take(null)
    },
  }
}

/**
 * Narrows the folder to one that is there. FolderPill has checked for null before, so the
 * suggestion needs no empty case.
 */
interface SuggestionProps extends Suggestion {
  folder: NoteFolder
  onAdd: (id: string) => void
}

/**
 * Keeps no state of its own: adding hands the folder's id to the same move that the list uses, and
 * the close button only dismisses, leaving the note without a folder.
 */
const FolderSuggestion = ({ folder, onAdd, onHide }: SuggestionProps) => (
  <span
    className="note-pill folder-suggestion"
    title={t('notes.suggest.why')}
    data-test="meta-folder-suggest"
  >
    <Icon name="folder" size={14} />
    {t('notes.suggest.label')}
    <strong dir="auto">{folder.name}</strong>
    <button
      type="button"
      className="link"
      data-test="meta-folder-suggest-add"
      onClick={() => onAdd(folder.id)}
    >
      {t('notes.suggest.add')}
    </button>
    <IconButton
      icon="close"
      label={t('notes.suggest.dismiss')}
      test="meta-folder-suggest-dismiss"
      onClick={onHide}
    />
  </span>
)
