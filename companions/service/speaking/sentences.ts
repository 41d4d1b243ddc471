import { goesOn } from '@ravvel/contract/abbreviations'

export interface Span {
  start: number
  end: number
}

const SENTENCES = new Intl.Segmenter(undefined, { granularity: 'sentence' })

/** So much on either side of a dot tells whether its sentence goes on. */
const NEAR = 20

/** A long line whose sentence goes on in the next was broken by a program. */
const BROKEN_LINE = /(?<=[^\n]{45})\n(?=\p{Ll})/gu

/** No sentence is spoken in one go that is longer: it ends at a blank. */
const LONGEST = 300

/** The sentences of a text, without the blanks around them and without those in which nothing can be said. */
export function sentencesOf(text: string): Span[] {
  const sentences: Span[] = []
  let start = 0
  for (const end of endsIn(text.replace(BROKEN_LINE, ' '))) {
    const after = text.slice(end, end + NEAR)
    if (after && goesOn(text.slice(Math.max(start, end - NEAR), end).trimEnd(), after)) continue
    sentences.push(...pieces(text, start, end))
    start = end
  }
  return sentences
}

/** The segmenter takes minutes for a text that it takes milliseconds for in pieces. */
const WINDOW = 4000
/** It takes as long for many line breaks in a row, each of which ends a sentence. */
const GAP = /[\n\u0085\u2028\u2029]{20,}/

function* endsIn(text: string): Generator<number> {
  for (let from = 0; from < text.length; ) {
    const window = text.slice(from, from + WINDOW)
    const gap = GAP.exec(window)
    if (gap?.index === 0) {
      from += gap[0].length
      yield from
      continue
    }
    const piece = gap ? window.slice(0, gap.index + 1) : window
    const ends = [...SENTENCES.segment(piece)].map(({ segment, index }) => from + index + segment.length)
    // The last sentence of a piece may go on in the next.
    if (!gap && from + WINDOW < text.length && ends.length > 1) ends.pop()
    yield* ends
    from = ends.at(-1)!
  }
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

/** A text that is spoken in one go. */
export interface Piece extends Span {
  /** The sentence isn't over with it. */
  goesOn?: boolean
}

/** Letters of about eight words. A sign of Chinese, Japanese or Korean takes as long as two. */
const SOON = 45
const LONG_SIGN = /[\u3040-\u30ff\u3400-\u9fff\uac00-\ud7af]/
/** So much more is better said at once than cut between two words. */
const TOLERANCE = 1.3
/** Whoever goes elsewhere waits for what is just being said. */
const LONGEST_PIECE = 150

/**
 * Pieces for a voice that takes its time. When somebody `waits`, the first is short; each of the next ones is ready
 * before those that came before it are heard at twice the speed, even if a second of speech takes a third of a second.
 */
export function* piecesOf(text: string, waits: boolean): Generator<Piece> {
  const perSign = LONG_SIGN.test(text) ? 2 : 1
  let spoken = 0
  for (const { start, end } of sentencesOf(text)) {
    for (let from = start; from < end; ) {
      const soon = spoken ? SOON / TOLERANCE + spoken / 2 : SOON * TOLERANCE
      const most = waits ? Math.min(LONGEST_PIECE, soon) : LONGEST_PIECE
      const to = cutWithin(text, from, end, most / perSign)
      yield { start: from, end: to, goesOn: to < end }
      spoken += (to - from) * perSign
      from = to + /^\s*/.exec(text.slice(to, end))![0].length
    }
  }
}

const CLAUSE = /[,;:–—][”’"')]*(?=\s)|[、，；：]/g

/** The end of a sentence if there is room for it, or of a part of it: behind a comma, or else between two words. */
function cutWithin(text: string, from: number, end: number, room: number): number {
  if (end - from <= room) return end
  const near = text.slice(from, from + room + 1)
  const clause = [...near.matchAll(CLAUSE)].findLast(({ index }) => index > room / 3)
  if (clause) return from + clause.index + clause[0].length
  const blank = near.lastIndexOf(' ', room / TOLERANCE)
  if (blank > 0) return from + blank
  const next = text.slice(from, end).search(/(?<=[、，；：])|\s/)
  return next < 0 ? end : from + next
}
