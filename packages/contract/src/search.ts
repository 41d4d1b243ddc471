/** A text as the search sees it, with the way back to the text that a person reads. */
export interface PreparedField {
  /** The folded text. */
  readonly n: string
  /** For each unit of `n`, where its character starts in the text; then the text's length. */
  readonly s: readonly number[]
  /** For each unit of `n`, where its character ends. */
  readonly e: readonly number[]
}

/** Offsets into the searched text, the end exclusive. */
export type Range = readonly [start: number, end: number]

interface Part {
  text: string
  hit: boolean
}

const COMBINING = /[\u0300-\u036f\u1ab0-\u1aff\u1dc0-\u1dff\u20d0-\u20ff\ufe20-\ufe2f]/g
const MARK = /^\p{M}?$/u
const ASCII = /^[\0-\x7f]*$/
const CJK = '\\p{Script=Han}\\p{Script=Hiragana}\\p{Script=Katakana}\\p{Script=Hangul}ー'
/** A run of Chinese, Japanese or Korean, or a run of anything else. */
const RUNS = new RegExp(`[${CJK}]+|[^${CJK}]+`, 'gu')

interface FoldedCharacter {
  text: string
  /** A mark: it belongs to the letter before it when the two make one character. */
  joins: boolean
}

const folds = new Map<number, FoldedCharacter>()

function foldCharacter(codePoint: number): FoldedCharacter {
  let folded = folds.get(codePoint)
  if (!folded) {
    const plain = String.fromCodePoint(codePoint).normalize('NFKD').toLowerCase().replace(COMBINING, '')
    const text = plain === 'ß' ? 'ss' : plain.normalize('NFC')
    folded = { text, joins: MARK.test(text) }
    folds.set(codePoint, folded)
  }
  return folded
}

interface Offsets {
  s: number[]
  e: number[]
}

/** Folds a text character by character, noting where each unit comes from when asked to. */
function fold(text: string, offsets?: Offsets): string {
  let folded = ''
  let end = 0
  for (let start = 0; start < text.length; start = end) {
    const codePoint = text.codePointAt(start)!
    end = start + (codePoint > 0xffff ? 2 : 1)
    const character = foldCharacter(codePoint)
    if (character.joins && folded) {
      const joined = (folded.at(-1) + character.text).normalize('NFC')
      if (joined.length === 1) {
        folded = folded.slice(0, -1) + joined
        if (offsets) offsets.e[offsets.e.length - 1] = end
        continue
      }
    }
    folded += character.text
    for (let unit = 0; offsets && unit < character.text.length; unit++) {
      offsets.s.push(start)
      offsets.e.push(end)
    }
  }
  offsets?.s.push(text.length)
  return folded
}

/** Works its offsets out when they are first asked for: most fields of a long list are only ever matched. */
class Field implements PreparedField {
  readonly n: string
  private offsets: Offsets | undefined

  constructor(private readonly text: string) {
    this.n = ASCII.test(text) ? text.toLowerCase() : fold(text)
  }

  get s() {
    return this.map().s
  }

  get e() {
    return this.map().e
  }

  private map(): Offsets {
    if (!this.offsets) {
      this.offsets = { s: [], e: [] }
      fold(this.text, this.offsets)
    }
    return this.offsets
  }
}

function prepare(text: string): PreparedField {
  return new Field(text)
}

/** What must all be found: the words of a query, apart from its runs of Chinese, Japanese or Korean. */
function terms(query: string): string[] {
  const words = prepare(query).n.split(/\s+/)
  return [...new Set(words.flatMap((word) => word.match(RUNS) ?? []))]
}

/** Whether each term occurs in one field or another. */
function matches(fields: readonly PreparedField[], terms: readonly string[]): boolean {
  return terms.every((term) => fields.some((field) => field.n.includes(term)))
}

/** Where the terms occur, in order; occurrences that overlap are one range. */
function ranges(field: PreparedField, terms: readonly string[]): Range[] {
  const { n, s, e } = field
  const found: Range[] = []
  for (const term of terms) {
    if (!term) continue
    for (let at = n.indexOf(term); at !== -1; at = n.indexOf(term, at + 1)) {
      found.push([s[at]!, e[at + term.length - 1]!])
    }
  }
  found.sort((a, b) => a[0] - b[0] || a[1] - b[1])
  const merged: Range[] = []
  for (const [start, end] of found) {
    const last = merged.at(-1)
    if (last && start < last[1]) merged[merged.length - 1] = [last[0], Math.max(last[1], end)]
    else merged.push([start, end])
  }
  return merged
}

/** The text cut where the terms begin and end, to mark them. */
function parts(text: string, terms: readonly string[]): Part[] {
  const cut: Part[] = []
  let from = 0
  for (const [start, end] of text && terms.length ? ranges(prepare(text), terms) : []) {
    if (start > from) cut.push({ text: text.slice(from, start), hit: false })
    cut.push({ text: text.slice(start, end), hit: true })
    from = end
  }
  if (from < text.length || !cut.length) cut.push({ text: text.slice(from), hit: false })
  return cut
}

/** The one rule by which every list is searched: case, accents and compatibility forms don't matter. */
export function textSearch() {
  return { prepare, terms, matches, ranges, parts }
}

export const search = textSearch()
