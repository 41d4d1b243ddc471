/*
 * Holds the dialogs that rename and delete a note. Both run their call through useChange, which
 * gets the words for a failure and what follows a success, and gives back the busy mark and the
 * error to show. A failed change can thus be read, and tried again, in the dialog itself.
 */
import { t } from '../../../shared/i18n'
import { ravvel } from '../../kit/bridge'
import { Button, Field } from '../../kit/controls'
import { Dialog } from '../../kit/dialog'
import { useDraft } from '../../kit/draft'
import { useChange } from './folder-dialogs'
import type { Subject } from './note-actions'

interface Props {
  note: Subject
  onClose: () => void
}

export function RenameNoteDialog({ note, onClose }: Props) {
  // The note's id is part of the key, so that an unfinished title never turns up in the dialog of
  // another note.
  const draft = useDraft(`title ${note.id}`, note.title)
  const { busy, error, clearError, change } = useChange(t('notes.dialog.error.saveChanges'), () => {
    // Once the title is saved its draft has no more use, and is dropped before the dialog goes.
    draft.drop()
    onClose()
  })
  const wanted = draft.value.trim()
  // Judged after trimming: for a note called "Plan", typing "Plan " changes nothing and can't be
  // saved, nor can spaces alone.
  const allowed = wanted !== '' && wanted !== note.title
  // Asked again here because submitting the dialog calls save without passing the disabled button.
  const save = () => allowed && change(() => ravvel.notes.rename(note.id, wanted))
  return (
    <Dialog
      title={t('notes.action.rename')}
      test="note-name-dialog"
      onClose={onClose}
      onSubmit={save}
      draft={draft}
      cancel={t('common.cancel')}
      footer={
        <Button look="primary" disabled={!allowed} busy={busy} test="note-name-save" onClick={save}>
          {t('common.save')}
        </Button>
      }
    >
      <Field
        label={t('notes.dialog.nameLabel')}
        placeholder={t('notes.rename.placeholder')}
        value={draft.value}
        onChange={(typed) => {
          draft.write(typed)
          clearError()
        }}
        test="note-name-field"
      />
      {error && (
        <p className="dialog-error" role="alert" data-test="note-name-error">
          {error}
        </p>
      )}
    </Dialog>
  )
}

export function DeleteNoteDialog({ note, onClose, onDeleted }: Props & { onDeleted: () => void }) {
  // Nothing here closes the dialog after a success: onDeleted has to do that too.
  const { busy, error, change } = useChange(t('notes.delete.error'), onDeleted)
  return (
    <Dialog
      title={t('notes.delete.title', { title: note.title })}
      width={440}
      test="note-delete-dialog"
      onClose={onClose}
      cancel={t('common.cancel')}
      footer={
        <Button
          look="danger"
          busy={busy}
          test="note-delete-go"
          onClick={() => change(() => ravvel.notes.remove(note.id))}
        >
          {t(busy ? 'notes.delete.deleting' : 'notes.delete.confirm')}
        </Button>
      }
    >
      <p>{t('notes.delete.body')}</p>
      {error && (
        <p className="dialog-error" role="alert" data-test="note-delete-error">
          {error}
        </p>
      )}
    </Dialog>
  )
}
