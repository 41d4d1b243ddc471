import { markdownToDoc } from './blocks'
import { type Block, type Doc, type Inline, type Item, isList, type List } from './document'
import { parseInline } from './inline'

/** What a reader sees of a note, without marks: for titles, previews and search. */
export function stripMarkdown(markdown: string | null | undefined): string {
  return markdownToDoc(markdown)
    .content.flatMap(linesOf)
    .join('\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim()
}

function linesOf(block: Block | Item): string[] {
  switch (block.type) {
    case 'horizontalRule':
      return ['']
    case 'paragraph':
    case 'heading':
    case 'codeBlock':
      return [textOf(block.content)]
    default:
      return (block.content as Array<Block | Item>).flatMap(linesOf)
  }
}

/** The same for a single line, whatever it begins with. */
export const lineText = (line: string): string => textOf(parseInline(line))

/** What a reader sees of a document, for programs that take only text: lists keep their signs, marks have none. */
export const docToText = (doc: Doc): string => blocksText(doc.content).replace(/\n+$/, '')

function blocksText(blocks: Block[]): string {
  return blocks
    .map((block, place) => {
      const before = blocks[place - 1]
      if (!before) return blockText(block)
      return (isList(block) && before.type === 'paragraph' ? '\n' : '\n\n') + blockText(block)
    })
    .join('')
}

function blockText(block: Block): string {
  if (block.type === 'horizontalRule') return '---'
  if (block.type === 'blockquote') return blocksText(block.content)
  return isList(block) ? listText(block) : textOf(block.content)
}

function listText(list: List): string {
  return list.content
    .map((item, place) => {
      const sign = list.type === 'orderedList' ? `${(list.attrs.start ?? 1) + place}. ` : '- '
      const box = item.type === 'taskItem' ? `[${item.attrs.checked ? 'x' : ' '}] ` : ''
      const text = blocksText(item.content).replace(/\n(?=.)/g, `\n${' '.repeat(sign.length)}`)
      return `${sign}${box}${text}`.trimEnd()
    })
    .join('\n')
}

const textOf = (nodes: Inline[] = []) =>
  nodes.map((node) => (node.type === 'text' ? node.text : '\n')).join('')
