import type { Heard } from './playback'
import { lastBefore } from './word-timings'

export interface Word {
  text: string
  /** What stands behind it and is never marked: a comma, a closing quote, a blank. */
  tail: string
  /** Its place in the whole text. */
  at: number
}

const TAIL = /[.,;:!?…”’"')\]]+$/

/** The words of each paragraph. */
export function paragraphWords(text: string): Word[][] {
  return [...text.matchAll(/[^\n]+/g)].flatMap(({ 0: paragraph, index: start }) => {
    const words = [...paragraph.matchAll(/\S+/g)].flatMap(({ 0: whole, index }) => {
      if (UNSPACED.test(whole)) return unspacedWords(whole, start + index)
      const tail = TAIL.exec(whole)?.[0] ?? ''
      return { text: whole.slice(0, whole.length - tail.length), tail: `${tail} `, at: start + index }
    })
    return words.length > 0 ? [words] : []
  })
}

/** Japanese and Chinese have no blanks between words. */
const UNSPACED = /[\u3040-\u30ff\u3400-\u9fff]/
/** The segmenter takes seconds for a long text that it takes milliseconds for in pieces. */
const PIECE = /\p{P}*[^\p{P}]{0,200}\p{P}*/gu
const SEGMENTER = new Intl.Segmenter('ja', { granularity: 'word' })

function unspacedWords(whole: string, start: number): Word[] {
  const words: Word[] = []
  for (const { 0: piece, index } of whole.matchAll(PIECE)) {
    for (const { segment, index: within, isWordLike } of SEGMENTER.segment(piece)) {
      const last = words.at(-1)
      if (isWordLike || !last) words.push({ text: segment, tail: '', at: start + index + within })
      else last.tail += segment
    }
  }
  words.at(-1)!.tail += ' '
  return words
}

export interface Marks {
  /** How many words were read. */
  read: number
  /** The place of the word that is being spoken among all words; -1 for none. */
  spoken: number
}

/** Without the times of its words, the place that a chunk has come to says which one is spoken. */
export function marksOf(
  words: readonly Word[],
  { position, span, exact }: Pick<Heard, 'position' | 'span' | 'exact'>,
): Marks {
  const from = span?.start ?? position
  const read = lastBefore(words, ({ at }) => at < from) + 1
  if (exact && !span) return { read, spoken: -1 }
  const before = words[read - 1]
  if (span && span.end > span.start) {
    if (before && endOf(before) > span.start) return { read, spoken: read - 1 }
    const next = words[read]
    return { read, spoken: next && next.at < span.end ? read : -1 }
  }
  return { read, spoken: lastBefore(words, ({ at }) => at <= from) }
}

const endOf = ({ at, text, tail }: Word) => at + text.length + tail.length
