import { type PreparedField, search } from '@ravvel/contract/search'

export { search }

const MAX = 60_000

/** The folded fields of every item searched so far, so that typing a query folds nothing again. */
const cache = new Map<string, PreparedField[]>()

/**
 * An item's folded fields. All lists of a process share the cache: a key must name its list, and change whenever
 * the item's fields do.
 */
export function prepared(key: string, fields: () => readonly string[]): PreparedField[] {
  let kept = cache.get(key)
  if (!kept) {
    if (cache.size >= MAX) cache.clear()
    kept = fields().map(search.prepare)
    cache.set(key, kept)
  }
  return kept
}

/** An item that matched, with its folded fields in one string; no term reaches across a line's end. */
interface Row {
  item: unknown
  text: string
}

/** What a query left. */
interface Filtering {
  items: readonly unknown[]
  terms: string[]
  rows: Row[]
  /** The rows' texts, a line each field: one search of it is much faster than a search of each row. */
  text: string
  /** Where each row's text ends in it. */
  ends: number[]
}

let last: Filtering = { items: [], terms: [], rows: [], text: '', ends: [] }

/** The items that match a query, in the list's order. A list whose content changes must be a new list. */
export function filterBy<T>(
  items: readonly T[],
  query: string,
  key: (item: T) => string,
  fields: (item: T) => readonly string[],
): T[] {
  const terms = search.terms(query)
  if (!terms.length) return [...items]
  const narrows =
    last.items === items &&
    last.terms.length > 0 &&
    last.terms.every((before) => terms.some((term) => term.includes(before)))
  const rows = narrows ? narrow(last, terms) : []
  if (!narrows) {
    for (const item of items) {
      const folded = prepared(key(item), () => fields(item))
      if (search.matches(folded, terms)) rows.push({ item, text: folded.map((field) => field.n).join('\n') })
    }
  }
  let end = -1
  const ends = rows.map((row) => (end += 1 + row.text.length))
  last = { items, terms, rows, text: rows.map((row) => row.text).join('\n'), ends }
  return rows.map((row) => row.item as T)
}

/** The rows of an earlier filtering that hold the new terms too. */
function narrow(earlier: Filtering, terms: string[]): Row[] {
  const added = terms.filter((term) => !earlier.terms.includes(term)).sort((a, b) => b.length - a.length)
  const [longest, ...others] = added
  if (!longest) return earlier.rows
  const { text, ends } = earlier
  const rows: Row[] = []
  let index = 0
  for (let at = text.indexOf(longest); at !== -1; at = text.indexOf(longest, ends[index])) {
    while (ends[index]! < at) index++
    const row = earlier.rows[index]!
    if (others.every((term) => row.text.includes(term))) rows.push(row)
  }
  return rows
}

/** The text, or a window of at most `max` units that shows its first match with a few words before it. */
export function snippetAround(text: string, terms: readonly string[], max = 120): string {
  if (text.length <= max || !terms.length) return text
  const match = firstMatch(text, terms, max)
  if (!match || match[1] <= max - 10) return text
  const lead = Math.max(0, Math.floor((max - (match[1] - match[0])) / 3))
  const start = wordStart(text, Math.max(0, match[0] - lead), match[0])
  const end = wholeCharacters(text, Math.min(text.length, start + max), -1)
  return `${start > 0 ? '…' : ''}${text.slice(start, end)}${end < text.length ? '…' : ''}`
}

/** The first range of the terms. Later ones are looked for only as far as they could be part of it. */
function firstMatch(text: string, terms: readonly string[], max: number) {
  const { n, s, e } = search.prepare(text)
  const starts = terms.map((term) => n.indexOf(term)).filter((at) => at !== -1)
  const reach = Math.max(max, ...terms.map((term) => term.length))
  return starts.length
    ? search.ranges({ n: n.slice(0, Math.min(...starts) + reach), s, e }, terms)[0]
    : undefined
}

/** The next start of a word that still leaves one before the match, or `from` when there is none. */
function wordStart(text: string, from: number, match: number): number {
  const space = from > 0 ? text.indexOf(' ', from) : -1
  return space !== -1 && space + 1 < match ? space + 1 : wholeCharacters(text, from, 1)
}

/** Moves an offset that would cut a surrogate pair in two. */
function wholeCharacters(text: string, offset: number, direction: 1 | -1): number {
  const cut = /^[\ud800-\udbff][\udc00-\udfff]$/.test(text.slice(Math.max(0, offset - 1), offset + 1))
  return cut ? offset + direction : offset
}

/** A window around the first match in the first text that holds one of the query's words; null without any. */
export function matchLine(
  texts: readonly (string | null | undefined)[],
  query: string,
  max = 140,
): string | null {
  const terms = search.terms(query)
  for (const text of terms.length ? texts : []) {
    const field = text ? search.prepare(text) : null
    if (field && terms.some((term) => field.n.includes(term))) {
      return snippetAround(text!.replace(/\s+/g, ' ').trim(), terms, max)
    }
  }
  return null
}
