/** Spreadsheets also save lists as UTF-16, or as Windows has long written Western languages. */
export function textOf(bytes: Uint8Array): string {
  const marked = bytes[0] === 0xff && bytes[1] === 0xfe ? 'utf-16le' : 'utf-8'
  const text = decoded(bytes, marked) ?? decoded(bytes, 'windows-1252')
  if (text === null || text.includes('\0')) throw new Error('the file holds no text')
  return text
}

/** Null when it isn't written in this encoding. */
export function decoded(bytes: Uint8Array, encoding: string): string | null {
  try {
    const decoder = new TextDecoder(encoding, { fatal: true })
    // In one go, some versions of Node take windows-1252 for ISO 8859-1, which has no curly quotes.
    return decoder.decode(bytes, { stream: true }) + decoder.decode()
  } catch {
    return null
  }
}
