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

export interface Part {
  text: string
  hit: boolean
}

const COMBINING = /[\u0300-\u036f\u1ab0-\u1aff\u1dc0-\u1dff\u20d0-\u20ff\ufe20-\ufe2f]/g
const MARK = /^\p{M}$/u
const ASCII = /^[\0-\x7f]*$/
const CJK = '\\p{Script=Han}\\p{Script=Hiragana}\\p{Script=Katakana}\\p{Script=Hangul}ー'
/** A run of Chinese, Japanese or Korean, or a run of anything else. */
const RUNS = new RegExp(`[${CJK}]+|[^${CJK}]+`, 'gu')

/** In ASCII every unit stands for itself: long lists of titles needn't keep their offsets. */
class AsciiField implements PreparedField {
  constructor(readonly n: string) {}

  get s() {
    return Array.from({ length: this.n.length + 1 }, (_, unit) => unit)
  }

  get e() {
    return Array.from(this.n, (_, unit) => unit + 1)
  }
}

/** The one rule by which every list is searched: case, accents and compatibility forms don't matter. */
export function textSearch() {
  const folds = new Map<string, string>()

  function fold(character: string): string {
    let folded = folds.get(character)
    if (folded === undefined) {
      folded = character.normalize('NFKD').toLowerCase().replace(COMBINING, '')
      folded = folded === 'ß' ? 'ss' : folded.normalize('NFC')
      folds.set(character, folded)
    }
    return folded
  }

  function prepare(text: string): PreparedField {
    if (ASCII.test(text)) return new AsciiField(text.toLowerCase())
    let n = ''
    const s: number[] = []
    const e: number[] = []
    let end = 0
    for (const character of text) {
      const start = end
      end += character.length
      const folded = fold(character)
      if (n && (folded === '' || MARK.test(folded))) {
        // An accent typed after its letter belongs to it, and so does the voiced mark of a kana.
        const joined = (n.at(-1) + folded).normalize('NFC')
        if (joined.length === 1) {
          n = n.slice(0, -1) + joined
          e[e.length - 1] = end
          continue
        }
      }
      n += folded
      for (let unit = 0; unit < folded.length; unit++) {
        s.push(start)
        e.push(end)
      }
    }
    s.push(text.length)
    return { n, s, e }
  }

  /** What must all be found: the words of a query, apart from its runs of Chinese, Japanese or Korean. */
  function terms(query: string): string[] {
    const words = prepare(query).n.split(/\s+/)
    return [...new Set(words.flatMap((word) => word.match(RUNS) ?? []))]
  }

  /** Whether each term occurs in one field or another. */
  function matches(fields: readonly PreparedField[], terms: readonly string[]): boolean {
    // Plain loops: this runs for each of tens of thousands of rows at every key press.
    for (const term of terms) {
      let found = false
      for (const field of fields) found ||= field.n.includes(term)
      if (!found) return false
    }
    return true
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

  return { prepare, terms, matches, ranges, parts }
}

export const search = textSearch()
