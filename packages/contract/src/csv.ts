/** A quoted field, whose end may be missing, with whatever follows the closing quote; or a plain one. */
const fieldBefore = (separator: string) =>
  new RegExp(`(?:"([^"]*(?:""[^"]*)*)(?:"|$))?([^${separator}\\r\\n]*)(${separator}|\\r\\n?|\\n|$)`, 'y')

/** Its first line has no comma, but one of these. */
const OTHER_SEPARATOR = /^[^,\r\n]*?([;\t])[^,\r\n]*(?:[\r\n]|$)/

/** Reads comma-separated values as RFC 4180 has them, and forgives quotes in the wrong place. */
export const parseCsvRecords = (text: string): string[][] => [...csvRecords(text)]

/** The same for what a spreadsheet wrote: in many countries, it separates by semicolons. */
export const parseSpreadsheet = (text: string): string[][] => [
  ...csvRecords(text, OTHER_SEPARATOR.exec(text)?.[1]),
]

/** The same for a long text, of which the caller may read a part at a time. */
export function* csvRecords(text: string, separator = ','): Generator<string[]> {
  const field = fieldBefore(separator)
  const content = text.replace(/^\uFEFF/, '')
  let record: string[] = []
  let at = 0
  while (at < content.length || record.length > 0) {
    field.lastIndex = at
    const [whole, quoted = '', plain, end] = field.exec(content)!
    record.push(quoted.replaceAll('""', '"') + plain)
    at += whole.length
    if (end === separator) continue
    yield record
    record = []
  }
}
