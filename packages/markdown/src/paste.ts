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

const ITEM = BLOCK_LINES[1]!
/** Prose seldom has these, and a program in most lines. */
const CODE_SIGNS = /[{}[\];=<>$|\\]|\w\(|\/\/|:$|^\s*(?:#|--)\s|^\s*(?:return|import|from|else|end|fi|done)\b/

/** Whether pasted plain text is a program: there a "#" is no heading, and the indentation has a meaning. */
export function looksLikeCode(text: string): boolean {
  const lines = text.split(/\r\n?|\n/).filter((line) => line.trim())
  const indent = (line: string) => line.length - line.trimStart().length
  const isDeeper = (line: string, before = '') =>
    before !== '' && indent(line) > indent(before) && !ITEM.test(line) && !ITEM.test(before)
  return (
    lines.some((line, place) => isDeeper(line, lines[place - 1])) &&
    lines.filter((line) => CODE_SIGNS.test(line.trimEnd())).length * 2 >= lines.length
  )
}

/** A single star or underscore, or an address that merely stands there, says nothing yet. */
const isMarked = ({ text, marks = [] }: TextNode) =>
  marks.some((mark) => (mark.type === 'link' ? mark.attrs.href !== text : mark.type !== 'italic'))
