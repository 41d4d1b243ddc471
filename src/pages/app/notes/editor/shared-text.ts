import { markdownToDoc } from '@ravvel/markdown'
import type { Editor } from '@tiptap/core'
import type { Node } from '@tiptap/pm/model'
import { TextSelection, type Transaction } from '@tiptap/pm/state'
import { Mapping } from '@tiptap/pm/transform'
import { MarkdownWriter } from './markdown-writer'

/** The editor's host may hand back any text that it got lately. */
const REMEMBERED = 64
/** The browser still tidies up after a word was composed. */
const AFTER_COMPOSING_MS = 60

/**
 * Keeps an editor's document and its host's Markdown the same, while both change. What comes from outside never
 * enters the person's undo history, and waits while a word is being composed.
 */
export class SharedText {
  #recent: string[]
  /** The document as the host knows it, its Markdown, and what has happened to it since. */
  #known: Node
  #written: string | null = null
  #since = new Mapping()
  #waiting: Change | null = null
  #writer = new MarkdownWriter()

  constructor(
    readonly editor: Editor,
    value: string,
    private tell: (markdown: string) => void,
  ) {
    this.#recent = [value]
    this.#known = editor.state.doc
    this.#writer.prepare(this.#known)
    editor.on('transaction', ({ transaction, appendedTransactions }) => {
      if (this.#waiting)
        for (const it of [transaction, ...appendedTransactions]) this.#since.appendMapping(it.mapping)
    })
    editor.on('update', () => {
      if (!this.#waiting) this.#tellChange()
    })
    editor.on('mount', () => {
      const settle = () =>
        setTimeout(() => !editor.isDestroyed && !editor.view.composing && this.#settle(), AFTER_COMPOSING_MS)
      editor.view.dom.addEventListener('compositionend', settle)
    })
  }

  get #markdown(): string {
    this.#written ??= this.#writer.write(this.#known)
    return this.#written
  }

  /** Takes the host's text, unless it is one that the editor gave it. */
  take(value: string): void {
    if (this.#recent.includes(value)) return
    this.#recent = [value]
    if (!this.#waiting && this.#markdown === value) return
    const fresh = this.editor.schema.nodeFromJSON(markdownToDoc(value))
    this.#waiting = difference(this.#known, fresh, this.editor.isFocused)
    if (!this.editor.view.composing) this.#settle()
  }

  end(): void {
    this.#settle()
    this.editor.destroy()
  }

  #settle(): void {
    const change = this.#waiting
    if (!change) return
    this.#waiting = null
    const { state, isFocused } = this.editor
    const from = this.#since.map(change.from)
    const to = Math.max(from, this.#since.map(change.to, -1))
    const { selection } = state
    const tr = state.tr.replaceWith(from, to, change.blocks)
    if (isFocused && selection.from >= from && selection.to <= to) keepPlace(tr, selection)
    this.editor.view.dispatch(tr.setMeta('addToHistory', false).setMeta('preventUpdate', true))
    if (isFocused && tr.selection.empty) refreshCaret()
    const typedMeanwhile = this.#since.maps.length > 0
    if (typedMeanwhile) this.#tellChange()
    else this.#remember()
  }

  #tellChange(): void {
    const before = this.#markdown
    this.#remember()
    // An empty line at the end, for instance, is there for the caret only.
    if (this.#markdown === before) return
    this.#recent = [...this.#recent, this.#markdown].slice(-REMEMBERED)
    this.tell(this.#markdown)
  }

  #remember(): void {
    this.#known = this.editor.state.doc
    this.#written = null
    this.#since = new Mapping()
  }
}

interface Change {
  from: number
  to: number
  blocks: Node[]
}

/**
 * The blocks that differ, so that the caret and the history of all others stay. Where somebody writes, the empty lines
 * at the end stay behind whatever is new: the next words are meant for them.
 */
function difference(old: Node, fresh: Node, isWriting: boolean): Change | null {
  const isKept = isWriting && isBlank(old.lastChild)
  const before = isKept ? withoutBlankEnd(old) : old.content.content
  const after = isKept ? withoutBlankEnd(fresh) : fresh.content.content
  const most = Math.min(before.length, after.length)
  let first = 0
  while (first < most && before[first]!.eq(after[first]!)) first++
  let last = 0
  while (last < most - first && before.at(-1 - last)!.eq(after.at(-1 - last)!)) last++

  const sizeOf = (blocks: readonly Node[]) => blocks.reduce((size, block) => size + block.nodeSize, 0)
  const from = sizeOf(before.slice(0, first))
  const to = sizeOf(before.slice(0, before.length - last))
  const blocks = after.slice(first, after.length - last)
  return from === to && !blocks.length ? null : { from, to, blocks }
}

const isBlank = (block: Node | null) => block?.type.name === 'paragraph' && block.content.size === 0

const withoutBlankEnd = ({ content: { content } }: Node): readonly Node[] =>
  content.slice(0, content.findLastIndex((block) => !isBlank(block)) + 1)

/** Where a line came before the empty one with the caret, Chromium shows the caret there, but types into the new line. */
function refreshCaret(): void {
  const caret = getSelection()
  caret?.collapse(caret.anchorNode, caret.anchorOffset)
}

function keepPlace(tr: Transaction, { anchor, head }: { anchor: number; head: number }): void {
  const place = (at: number) => tr.doc.resolve(Math.min(at, tr.doc.content.size))
  tr.setSelection(TextSelection.between(place(anchor), place(head)))
}
