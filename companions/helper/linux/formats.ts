import type { Contents } from '../system'

/** The names of plain text. */
export const TEXT_FORMATS = ['UTF8_STRING', 'text/plain;charset=utf-8', 'text/plain', 'STRING']

/** Password managers mark by this what belongs in no history of the clipboard, and so do we. */
export const SECRET = 'x-kde-passwordManagerHint'

/** What is worth keeping of another application's copy; the rest are variations that its owner makes on request. */
export const KEPT_FORMATS = [
  ...TEXT_FORMATS,
  'text/html',
  'text/rtf',
  'text/uri-list',
  'x-special/gnome-copied-files',
  'image/png',
  SECRET,
]

export function contentsOf(text: string): Contents {
  const data = Buffer.from(text, 'utf8')
  const contents: Contents = new Map([...TEXT_FORMATS, 'TEXT'].map((format) => [format, data]))
  // The oldest format knows Western European letters only; whoever still asks for it gets no question marks.
  if (/^[\0-\xff]*$/.test(text)) contents.set('STRING', Buffer.from(text, 'latin1'))
  else contents.delete('STRING')
  return contents
}

/** Marks what stands on the clipboard for a moment only. */
export function keepOutOfHistories(contents: Contents): void {
  contents.set(SECRET, Buffer.from('secret'))
}
