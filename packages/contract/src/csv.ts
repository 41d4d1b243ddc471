/** A quoted field, whose end may be missing, with whatever follows the closing quote; or a plain one. */
const FIELD = /(?:"([^"]*(?:""[^"]*)*)(?:"|$))?([^,\r\n]*)(,|\r\n?|\n|$)/y

/** Reads comma-separated values as RFC 4180 has them, and forgives quotes in the wrong place. */
export const parseCsvRecords = (text: string): string[][] => [...csvRecords(text)]

/** The same for a long text, of which the caller may read a part at a time. */
export function* csvRecords(text: string): Generator<string[]> {
  const content = text.replace(/^\uFEFF/, '')
  let record: string[] = []
  let at = 0
  while (at < content.length || record.length > 0) {
    FIELD.lastIndex = at
    const [whole, quoted = '', plain, end] = FIELD.exec(content)!
    record.push(quoted.replaceAll('""', '"') + plain)
    at += whole.length
    if (end === ',') continue
    yield record
    record = []
  }
}
