import {
  type Block,
  type Doc,
  docToText,
  looksLikeCode,
  looksLikeMarkdown,
  markdownToDoc,
} from '@ravvel/markdown'
import { Editor } from '@tiptap/core'
import { Fragment, Slice } from '@tiptap/pm/model'
import type { EditorView } from '@tiptap/pm/view'
import { markdownEditorExtensions } from './extensions'
import { isColouredText, plainTags } from './pasted-html'

interface Options {
  value: string
  readOnly: boolean
  placeholder: () => string
  /** What a screen reader calls the field. */
  label: () => string
  onBlur: () => void
}

export function createEditor({ value, readOnly, placeholder, label, onBlur }: Options): Editor {
  const editor: Editor = new Editor({
    element: null,
    content: markdownToDoc(value),
    extensions: markdownEditorExtensions(placeholder),
    editable: !readOnly,
    // Pasted addresses become links. Any other sign in a pasted text belongs to it.
    enablePasteRules: ['link'],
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
      handlePaste: pasteText,
      transformPastedHTML: plainTags,
      clipboardTextSerializer: readText,
    },
  })
  return editor
}

/** Whoever has opened a dialog over the page meanwhile, or types in another field, goes on there. */
export function writeAtEnd({ commands, state, view }: Editor): void {
  if (document.querySelector('[role="dialog"], :read-write:focus')) return
  commands.setTextSelection(state.doc.content.size)
  // The editor's own command waits for a frame, and a dialog may open until then.
  view.focus()
  commands.scrollIntoView()
}

/** What other programs get that take only text. */
function readText({ content }: Slice): string {
  let lines = 0
  content.descendants(({ isTextblock }) => {
    if (isTextblock) lines++
    return !isTextblock
  })
  // A few words of an item are no list.
  if (lines <= 1) return content.textBetween(0, content.size, '', () => '\n')
  return docToText({ type: 'doc', content: content.toJSON() as Block[] })
}

/** `C:\…` or `\\server…`. In Markdown that was written with care, the latter begins with four backslashes. */
const WINDOWS_PATH = /(?<![\\\p{L}\p{N}])(?:[a-z]:\\(?!\\)|\\\\(?=[\p{L}\p{N}]))\S*/giu
/** Stands for a backslash while Markdown is read, and is in no text. */
const BACKSLASH = '\uffff'

/** Whoever copies a path from elsewhere means each of its backslashes, also where Markdown has a use for them. */
function readMarkdown(text: string): Doc {
  const guarded = text.replace(WINDOWS_PATH, (path) => path.replaceAll('\\', BACKSLASH))
  return JSON.parse(JSON.stringify(markdownToDoc(guarded)).replaceAll(BACKSLASH, '\\\\'))
}

/** Plain text that is meant as Markdown becomes what it means, and program text keeps its lines as they are. */
function pasteText(view: EditorView, { clipboardData }: ClipboardEvent): boolean {
  const text = (clipboardData?.getData('text/plain') ?? '').replace(/\r\n?/g, '\n')
  const html = clipboardData?.getData('text/html')
  const { tr, schema, selection } = view.state
  if (!text || selection.$from.parent.type.spec.code) return false
  const isColoured = !!html && isColouredText(html)
  if (html && !isColoured) return false

  const isMarkdown = looksLikeMarkdown(text)
  const lines = text.replace(/^\n+|\s+$/g, '')
  if (looksLikeCode(text) || (isColoured && !isMarkdown && lines.includes('\n'))) {
    const code = schema.nodes.codeBlock!.create(null, schema.text(lines))
    view.dispatch(tr.replaceSelection(new Slice(Fragment.from(code), 0, 0)).scrollIntoView())
  } else if (isMarkdown) {
    const { content } = schema.nodeFromJSON(readMarkdown(text))
    view.dispatch(tr.replaceSelection(Slice.maxOpen(content)).scrollIntoView())
  } else if (isColoured) view.pasteText(text)
  else return false
  view.focus()
  return true
}
