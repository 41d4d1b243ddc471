import { parseSpreadsheet } from '@ravvel/contract/csv'

/** Between the two sides of a correction such as "teh → the", which is kept as one word of the dictionary. */
const CORRECTION_ARROW = ' → '
/** Counts a correction with both sides. */
export const LONGEST_DICTIONARY_ENTRY = 100

export type DictionaryEntry =
  { isCorrection: true; wrong: string; right: string } | { isCorrection: false; term: string }

export function parseDictionaryEntry(text: string): DictionaryEntry {
  const at = text.indexOf(CORRECTION_ARROW)
  const wrong = text.slice(0, Math.max(at, 0)).trim()
  const right = text.slice(at + CORRECTION_ARROW.length).trim()
  return wrong && right ? { isCorrection: true, wrong, right } : { isCorrection: false, term: text }
}

export const formatCorrectionEntry = (wrong: string, right: string): string =>
  wrong.trim() + CORRECTION_ARROW + right.trim()

/** The text on one line, with single spaces. */
export const collapse = (text: string): string => text.replace(/\s+/g, ' ').trim()

/** How the import took the text: from a CSV file, from another file, or from the clipboard. */
export type ImportMode = 'csv' | 'text' | 'paste'

const words = (list: string) => new Set(list.split(', '))
const LIST_HEADERS = words(
  'word, words, term, terms, phrase, entry, vocabulary, dictionary, spelling, correct, correct spelling',
)
/** The second lines: what the import's hint calls the columns in other languages. */
const WRONG_HEADERS = words(
  'misspelling, wrong, from, spoken, incorrect, original, replace, bad, ' +
    'falsch, incorrecta, faute, errata, fout, błędny, errada, 誤, 잘못된 표기, 错误写法, 錯誤寫法',
)
const RIGHT_HEADERS = words(
  'correct, correct spelling, right, to, written, replacement, with, word, term, ' +
    'richtig, correcta, correction, corretta, juist, poprawny, correta, 正, 올바른 표기, 正确写法, 正確寫法',
)

function isDictionaryHeader([first = '', second = '']: string[]): boolean {
  const [left, right] = [collapse(first).toLowerCase(), collapse(second).toLowerCase()]
  return right ? WRONG_HEADERS.has(left) && RIGHT_HEADERS.has(right) : LIST_HEADERS.has(left)
}

/** The two sides of a line such as "teh -> the"; null for a line without an arrow between two texts. */
export function splitAtArrow(line: string): [string, string] | null {
  const [, left = '', right = ''] = /^(.+?)\s*(?:→|->)\s*(.+)$/.exec(line) ?? []
  return left.trim() && right.trim() ? [left, right] : null
}

const entryOf = (text: string): string => {
  const sides = splitAtArrow(text)
  return sides ? formatCorrectionEntry(...sides) : text
}

/** The words and corrections that a text holds, each once, in their order. */
export function parseDictionaryImport(text: string, mode: ImportMode = 'csv'): string[] {
  const entries = new Map<string, string>()
  for (const found of mode === 'csv' ? entriesOfCsv(text) : entriesOfLines(text, mode)) {
    const entry = collapse(found)
    const key = entry.toLowerCase()
    if (entry && entry.length <= LONGEST_DICTIONARY_ENTRY && !entries.has(key)) entries.set(key, entry)
  }
  return [...entries.values()]
}

function entriesOfCsv(text: string): string[] {
  const records = parseSpreadsheet(text).map((record) => record.map(collapse))
  const rows = records[0] && isDictionaryHeader(records[0]) ? records.slice(1) : records
  return rows.map(([first = '', second]) =>
    first && second ? formatCorrectionEntry(first, second) : entryOf(first),
  )
}

function entriesOfLines(text: string, mode: 'text' | 'paste'): string[] {
  const isPaste = mode === 'paste'
  const columns = parseSpreadsheet(/.*\S.*/.exec(text)?.[0] ?? '')[0] ?? []
  if (isPaste && columns.length > 1 && isDictionaryHeader(columns)) return entriesOfCsv(text)

  const lines = text
    .split(/\r?\n/)
    .map((line) => collapse(isPaste ? line.trim().replace('\t', CORRECTION_ARROW) : line))
  if (LIST_HEADERS.has(lines[0]!.toLowerCase())) lines.shift()
  return lines.flatMap((line) => {
    if (!isPaste || !line.includes(',') || splitAtArrow(line)) return entryOf(line)
    return line.split(',').map((piece) => entryOf(collapse(piece).replace(/^"|"$/g, '')))
  })
}
