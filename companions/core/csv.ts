const FIELD = /"((?:[^"]|"")*)"?([^,\r\n]*)|([^,\r\n]*)/y

/** Reads comma-separated values; a field in double quotes may hold commas, line breaks and doubled quotes. */
export function parseCsv(text: string): string[][] {
  const records: string[][] = []
  let record: string[] = []
  let at = text.startsWith('\ufeff') ? 1 : 0
  while (at < text.length) {
    FIELD.lastIndex = at
    const [whole, quoted, afterQuote, plain] = FIELD.exec(text)!
    record.push(quoted === undefined ? plain! : quoted.replaceAll('""', '"') + afterQuote)
    at += whole.length
    const separator = text[at]
    at += text.startsWith('\r\n', at) ? 2 : 1
    if (separator !== ',') {
      records.push(record)
      record = []
    } else if (at >= text.length) {
      record.push('')
    }
  }
  return record.length > 0 ? [...records, record] : records
}
