/** A quoted field, whose end may be missing, with whatever follows the closing quote; or a plain one. */
const FIELD = /(?:"([^"]*(?:""[^"]*)*)(?:"|$))?([^,\r\n]*)(,|\r\n?|\n|$)/y

/** Reads comma-separated values as RFC 4180 has them, and forgives quotes in the wrong place. */
export function parseCsvRecords(text: string): string[][] {
  const content = text.replace(/^\uFEFF/, '')
  const records: string[][] = []
  let record: string[] = []
  let at = 0
  while (at < content.length || record.length > 0) {
    FIELD.lastIndex = at
    const [whole, quoted = '', plain, end] = FIELD.exec(content)!
    record.push(quoted.replaceAll('""', '"') + plain)
    at += whole.length
    if (end === ',') continue
    records.push(record)
    record = []
  }
  return records
}
