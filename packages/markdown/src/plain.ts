import { markdownToDoc } from './blocks'
import type { Block, Inline, Item } from './document'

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

const textOf = (nodes: Inline[] = []) =>
  nodes.map((node) => (node.type === 'text' ? node.text : '\n')).join('')
