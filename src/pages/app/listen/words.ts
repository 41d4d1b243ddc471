import type { Heard } from './playback'
import { lastBefore } from './word-timings'

export interface Word {
  /** With what stands right after it, which is never marked: a comma, a closing quote. */
  text: string
  tail: string
  /** Its place in the whole text. */
  at: number
}

const TAIL = /[.,;:!?…”’"')\]]+$/

/** The words of each paragraph. */
export function paragraphWords(text: string): Word[][] {
  return [...text.matchAll(/[^\n]+/g)].flatMap(({ 0: paragraph, index: start }) => {
    const words = [...paragraph.matchAll(/\S+/g)].map(({ 0: whole, index }) => {
      const tail = TAIL.exec(whole)?.[0] ?? ''
      return { text: whole.slice(0, whole.length - tail.length), tail, at: start + index }
    })
    return words.length > 0 ? [words] : []
  })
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
