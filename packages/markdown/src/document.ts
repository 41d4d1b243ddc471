/** A note's text as the editor holds it. The names of nodes and marks are the editor's own. */
export interface Doc {
  type: 'doc'
  content: Block[]
}

export type Block =
  | { type: 'paragraph'; content?: Inline[] }
  | { type: 'heading'; attrs: { level: number }; content?: Inline[] }
  | { type: 'codeBlock'; attrs: { language: string | null }; content?: TextNode[] }
  | { type: 'horizontalRule' }
  | { type: 'blockquote'; content: Block[] }
  | List

export type List =
  | { type: 'bulletList'; content: Item[] }
  | { type: 'orderedList'; attrs: { start: number }; content: Item[] }
  | { type: 'taskList'; content: Item[] }

/** An item's first block is always a paragraph. */
export type Item =
  { type: 'listItem'; content: Block[] } | { type: 'taskItem'; attrs: { checked: boolean }; content: Block[] }

export type Inline = TextNode | { type: 'hardBreak' }

export interface TextNode {
  type: 'text'
  text: string
  marks?: Mark[]
}

export type Mark = { type: 'bold' | 'italic' | 'strike' | 'code' } | { type: 'link'; attrs: { href: string } }

export const isList = (block: Block): block is List =>
  block.type === 'bulletList' || block.type === 'orderedList' || block.type === 'taskList'

/** The only places that a note may link to. */
export const isSafeHref = (href: string) => /^(https?:\/\/|mailto:)/i.test(href.trim())

export const sameMark = (one: Mark, other: Mark) =>
  one.type === 'link' ? other.type === 'link' && one.attrs.href === other.attrs.href : one.type === other.type

export const sameMarks = (one: Mark[] = [], other: Mark[] = []) =>
  one === other ||
  (one.length === other.length && one.every((mark) => other.some((it) => sameMark(mark, it))))
