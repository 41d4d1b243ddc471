import { MarkdownEditor } from './editor/markdown-editor'
import { NoteFrame } from './note-frame'
import type { OpenNote } from './open-note'

/** A note of typed and dictated text. */
export function QuickNote({ open }: { open: OpenNote }) {
  const { text, mine } = open
  return (
    <NoteFrame open={open}>
      <MarkdownEditor
        value={text.value}
        onChange={text.change}
        onBlur={text.save}
        readOnly={!mine}
        testId="quick-editor"
      />
    </NoteFrame>
  )
}
