import { looksLikeMarkdown, markdownToDoc } from '@ravvel/markdown'
import { Editor } from '@tiptap/core'
import { Slice } from '@tiptap/pm/model'
import type { EditorView } from '@tiptap/pm/view'
import { markdownEditorExtensions } from './extensions'

interface Options {
  value: string
  readOnly: boolean
  autoFocus: boolean
  placeholder: () => string
  /** What a screen reader calls the field. */
  label: () => string
  onBlur: () => void
}

export function createEditor({ value, readOnly, autoFocus, placeholder, label, onBlur }: Options): Editor {
  const editor: Editor = new Editor({
    element: null,
    content: markdownToDoc(value),
    extensions: markdownEditorExtensions(placeholder),
    editable: !readOnly,
    // Pasted addresses become links. Any other sign in a pasted text belongs to it.
    enablePasteRules: ['link'],
    autofocus: autoFocus && 'end',
    // Pages take styles from their own files only: `markdown.css` has these.
    injectCSS: false,
    onBlur,
    editorProps: {
      attributes: () => ({
        class: 'rv-md',
        role: 'textbox',
        spellcheck: 'true',
        'aria-multiline': 'true',
        'aria-label': label(),
        ...(editor.options.editable ? {} : { 'aria-readonly': 'true' }),
      }),
      handlePaste: pasteMarkdown,
    },
  })
  return editor
}

/** Plain text that is meant as Markdown becomes what it means. */
function pasteMarkdown(view: EditorView, { clipboardData }: ClipboardEvent): boolean {
  const text = clipboardData?.getData('text/plain') ?? ''
  const { tr, schema, selection } = view.state
  if (clipboardData?.getData('text/html') || !looksLikeMarkdown(text)) return false
  if (selection.$from.parent.type.spec.code) return false
  const { content } = schema.nodeFromJSON(markdownToDoc(text))
  view.dispatch(tr.replaceSelection(Slice.maxOpen(content)).scrollIntoView())
  view.focus()
  return true
}
