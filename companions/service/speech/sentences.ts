import { goesOn } from '@ravvel/contract/abbreviations'
import type { Phrase } from './phrases'

/** What a model wrote: pieces of words, each with its place in seconds. */
export interface Written {
  tokens: string[]
  timestamps: number[]
}

type Sentence = Omit<Phrase, 'language'>

const END = /[.?!…]["”’)]*$/
/** Languages that write no blanks after it. */
const FULL_WIDTH_END = /[。？！][”’）」』]*$/
const BEGINS = /^\s+[^\p{Ll}]/u
/** So many pieces of words tell whether a sentence goes on after a dot. */
const AHEAD = 8
/** A word's last piece sounds about so long. */
const PIECE_MS = 200

/** A phrase for each sentence. */
export function sentencesIn({ tokens, timestamps }: Written): Sentence[] {
  const phrases: (Sentence & { startMs: number; endMs: number })[] = []
  tokens.forEach((token, index) => {
    const atMs = Math.round(timestamps[index]! * 1000)
    const last = phrases.at(-1)
    if (!last || isOver(last.text, tokens.slice(index, index + AHEAD).join('')))
      phrases.push({ text: token.trimStart(), pauseMs: 0, startMs: atMs, endMs: atMs + PIECE_MS })
    else {
      last.text += token
      last.endMs = atMs + PIECE_MS
    }
  })
  phrases.forEach((phrase, index) => {
    const next = phrases[index + 1]
    if (next) phrase.endMs = Math.min(phrase.endMs, next.startMs)
    if (next) phrase.pauseMs = next.startMs - phrase.endMs
  })
  return phrases
}

const isOver = (text: string, next: string): boolean =>
  FULL_WIDTH_END.test(text) || (END.test(text) && BEGINS.test(next) && !goesOn(text, next.trimStart()))
