/*
 * Turns pasted text or a CSV file into snippets. Either reader yields pairs of raw strings, and
 * parseSnippetImport cleans them, drops the unusable ones and keeps the first of each phrase. Bad
 * lines are skipped silently, so the result may be empty but names no errors.
 */
import { parseCsvRecords, parseSpreadsheet } from '@ravvel/contract/csv'
import { collapse, splitAtArrow } from '../../../shared/library'

export interface ImportedSnippet {
  phrase: string
  expansion: string
}

export const LONGEST_EXPANSION = 10_000

/**
 * Splitting at comma and blank keeps names of two words, such as "say this", in one piece.
 */
const words = (list: string) => new Set(list.split(', '))
/** The second lines: what the import's hint calls the columns in other languages. */
const PHRASE_HEADERS = words(
  'phrase, trigger, shortcut, say, say this, snippet, name, keyword, ' +
    'frase, zin, fraza, フレーズ, 문구, 短语, 短語',
)
const EXPANSION_HEADERS = words(
  'expansion, text, content, type, type this, replacement, value, body, output, ' +
    'texto, texte, testo, tekst, テキスト, 텍스트, 文本, 文字',
)

/**
 * Both columns must match, so "phrase,hello" is still a snippet.
 */
const isHeader = ([phrase = '', expansion = '']: string[]) =>
  PHRASE_HEADERS.has(collapse(phrase).toLowerCase()) &&
  EXPANSION_HEADERS.has(collapse(expansion).toLowerCase())

/** The snippets that a text holds, each phrase once, in their order. */
export function parseSnippetImport(text: string, isCsv: boolean): ImportedSnippet[] {
  const found = new Map<string, ImportedSnippet>()
  for (const [first = '', second = ''] of isCsv ? pairsOfCsv(text) : pairsOfLines(text)) {
    const phrase = collapse(first)
      .replace(/^["“”]/, '')
      .replace(/["“”]$/, '')
      .trim()
    const expansion = second.trim()
    const key = phrase.toLowerCase()
    // The key ignores case, so after "bye" a later "BYE" is dropped.
    if (!phrase || !expansion || expansion.length > LONGEST_EXPANSION || found.has(key)) continue
    found.set(key, { phrase, expansion })
  }
  return [...found.values()]
}

function pairsOfCsv(text: string): string[][] {
  const records = parseSpreadsheet(text)
  // A record with nothing in its second column may hold "phrase -> text" in the first.
  return (records[0] && isHeader(records[0]) ? records.slice(1) : records).map(([phrase = '', expansion]) =>
    phrase.trim() && !expansion?.trim() ? (splitAtArrow(phrase) ?? []) : [phrase, expansion ?? ''],
  )
}

const pairsOfLines = (text: string): string[][] =>
  text
    .replace(/^\uFEFF/, '')
    .split(/\r?\n/)
    .map((line) => line.trim())
    .filter(Boolean)
    .map((line) => {
      // An arrow wins over a tab, and a tab over commas, so "sign off\tBest, Sam" keeps its comma.
      const sides = splitAtArrow(line)
      if (sides) return sides
      const tab = line.indexOf('\t')
      if (tab > 0) return [line.slice(0, tab), line.slice(tab + 1)]
      const columns = parseCsvRecords(line)[0] ?? []
      return isHeader(columns) ? [] : columns
    })
