import type { TextNode } from './document'
import { parseInline } from './inline'

/** Lines that nobody begins like this by accident. */
const BLOCK_LINES = [
  /^ {0,3}#{1,6}[ \t]+\S/,
  /^[ \t]*(?:[-*+]|\d{1,9}[.)])[ \t]+\S/,
  /^ {0,3}>[ \t]?\S/,
  /^ {0,3}(?:```|~~~)/,
]

/** Whether pasted plain text is meant as Markdown. */
export function looksLikeMarkdown(text: string): boolean {
  const lines = text.split(/\r\n?|\n/)
  return (
    lines.some((line) => BLOCK_LINES.some((pattern) => pattern.test(line))) ||
    lines.some((line) => parseInline(line).some(isMarked))
  )
}

/** A single star or underscore, or an address that merely stands there, says nothing yet. */
const isMarked = ({ text, marks = [] }: TextNode) =>
  marks.some((mark) => (mark.type === 'link' ? mark.attrs.href !== text : mark.type !== 'italic'))
