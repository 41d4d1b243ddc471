export interface Span {
  start: number
  end: number
}

const SENTENCES = new Intl.Segmenter(undefined, { granularity: 'sentence' })

/** Points after these end no sentence. */
const ABBREVIATION = /\b(?:Mr|Mrs|Ms|Dr|Prof|St|vs|No|e\.g|i\.e)\.\s+$/

/** No sentence is spoken in one go that is longer: it ends at a blank. */
const LONGEST = 300

/** The sentences of a text, without the blanks around them and without those in which nothing can be said. */
export function sentencesOf(text: string): Span[] {
  const sentences: Span[] = []
  let start = 0
  for (const { segment, index } of SENTENCES.segment(text)) {
    const end = index + segment.length
    if (ABBREVIATION.test(segment.slice(-10)) && end < text.length) continue
    sentences.push(...pieces(text, start, end))
    start = end
  }
  return sentences
}

function* pieces(text: string, start: number, end: number): Generator<Span> {
  let from = start
  while (from < end) {
    const cut = end - from > LONGEST ? cutBefore(text, from, from + LONGEST) : end
    const piece = text.slice(from, cut)
    const first = from + piece.length - piece.trimStart().length
    if (/[\p{L}\p{N}]/u.test(piece)) yield { start: first, end: first + piece.trim().length }
    from = cut
  }
}

/** The last blank before a place, or the place itself when it would cut no sign in two. */
function cutBefore(text: string, from: number, to: number): number {
  const blank = /\s\S*$/.exec(text.slice(from, to))
  if (blank && blank.index > 0) return from + blank.index
  return /[\udc00-\udfff]/.test(text[to]!) ? to - 1 : to
}
