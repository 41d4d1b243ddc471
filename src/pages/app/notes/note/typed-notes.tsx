import { t } from '../../../../shared/i18n'
import { MarkdownEditor } from '../editor/markdown-editor'
import { MarkdownView } from '../editor/markdown-view'
import type { OpenNote } from '../open-note'

interface Props {
  open: Pick<OpenNote, 'mine' | 'text' | 'note'>
  /** Says nothing in an empty note, as something else has to be read first. */
  quiet?: boolean
}

/** What the person wrote; somebody else's can only be read. */
export function TypedNotes({ open, quiet = false }: Props) {
  const { mine, text, note } = open
  if (!mine) {
    return note.typed.trim() ? (
      <MarkdownView className="note-body" value={note.typed} testId="note-raw-view" />
    ) : null
  }
  return (
    <div className="note-typed">
      <MarkdownEditor
        autoFocus
        value={text.value}
        onChange={text.change}
        onBlur={text.save}
        placeholder={quiet ? undefined : t('notes.editor.placeholder')}
        testId="note-editor"
      />
    </div>
  )
}
