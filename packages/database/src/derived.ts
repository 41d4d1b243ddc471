import { search } from '@ravvel/contract/search'
import type { SyncEntity } from '@ravvel/contract/sync'
import { countWrittenNoteWords } from '@ravvel/contract/words'
import { stripMarkdown } from '@ravvel/markdown'
import type { Row } from './sqlite'

/** The columns that follow from a row's others and never travel. */
export const DERIVED: Partial<Record<SyncEntity, (row: Row) => Row>> = {
  dictation: (row) => ({ search_text: searchText(row.formatted_text, row.raw_text, row.app_name) }),
  word: (row) => ({ folded: folded(row.text) }),
  snippet: (row) => ({ folded: folded(row.phrase) }),
  note: (row) => ({
    written_words: row.kind === 'meeting' ? countWrittenNoteWords(text(row.body_text)) : 0,
    search_text: searchText(row.title, stripMarkdown(text(row.body_text))),
  }),
  listen_item: (row) => ({
    body_length: text(row.body_text).length,
    search_text: searchText(row.title, row.original_title, row.source_url),
  }),
}

/** How words and phrases compare: the same spelling in another letter case is the same entry. */
export function folded(value: unknown): string {
  return text(value).trim().toLowerCase()
}

/**
 * Every word of the fields once: no term of a search holds white space. It ends in two blanks, so that also the last
 * letter begins one of the index's groups of three.
 */
function searchText(...fields: unknown[]): string {
  const words = fields.flatMap((field) => search.prepare(text(field)).n.split(/\s+/))
  return `${[...new Set(words)].join(' ')}  `
}

function text(value: unknown): string {
  return typeof value === 'string' ? value : ''
}
