import type { Content } from '../system'

/** Languages that are written without spaces between their words. */
const UNSPACED =
  '\\p{Script=Han}\\p{Script=Hiragana}\\p{Script=Katakana}\\p{Script=Thai}\\p{Script=Lao}\\p{Script=Khmer}'

const ENDS_WORD = new RegExp(`(?![${UNSPACED}])[\\p{L}\\p{N}.,;:!?…)\\]”»%]$`, 'u')
const BEGINS_WORD = new RegExp(`^(?![${UNSPACED}])[\\p{L}\\p{N}("“«¿¡]`, 'u')

/** Answers what has to stand between two texts so that their words don't run together: a space or nothing. */
export const apart = (before: string, after: string): string =>
  ENDS_WORD.test(before) && BEGINS_WORD.test(after) ? ' ' : ''

/** Answers a text with the white space that it needs at a field's cursor, or in place of what is selected there. */
export function fitted(text: string, { before, selected, after }: Content): string {
  // Whoever selects a word or a line by its keys takes the blank beside it along, or the line's end.
  const behind = selected.slice(selected.trimEnd().length)
  const ahead = behind === selected ? '' : selected.slice(0, -selected.trimStart().length)
  // What stood together with its neighbour, as a part of a word does, goes on doing so.
  const left = apart(before, selected) ? '' : apart(before, text)
  const right = apart(selected, after) ? '' : apart(text, after)
  return `${/^\s/.test(text) ? '' : ahead || left}${text}${/\s$/.test(text) ? '' : behind || right}`
}
