import { t } from '../../../../shared/i18n'
import type { NoteFolder } from '../../../../shared/records/notes'
import { Dialog } from '../../../kit/dialog'

interface Props {
  folder: Pick<NoteFolder, 'id' | 'name'>
  onClose: () => void
}

/** Where new notes of a folder are posted by themselves. */
export const FolderPostingDialog = ({ folder, onClose }: Props) => (
  <Dialog
    title={t('notes.autopost.title', { folder: folder.name })}
    cross="folder-autopost-close"
    onClose={onClose}
  >
    <p>{t('notes.autopost.desc', { folder: folder.name })}</p>
  </Dialog>
)
