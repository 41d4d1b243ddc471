import type { TextRange } from '@ravvel/contract/helper'
import type { ListenWordTiming } from '@ravvel/contract/listen'
import { estimate } from './listen/reading'
import type { ReadingChunk } from './records/bar'

// A text that was selected in another program is spoken by the service in chunks, each with the time of its words. Here
// these words are found again in the selected text, which the service may have changed a little.

/** A spoken word where it stands in the selected text; times are milliseconds into its chunk at normal speed. */
export interface AlignedWord {
  chunk: number
  s: number
  e: number
  start: number
  end: number
}

/** How far a word may lie after the one before it. */
const NEAR = 96
/** How far ahead a chunk may begin, when its next words confirm it. */
const FAR = 2400
/** How far such words may lie from one another, and how many of them are looked at. */
const CLOSE = 24
const CONFIRMING_WORDS = 2

/**
 * Finds the words of a chunk from `cursor` on, and answers where the next chunk's begin. A word that was spoken
 * otherwise than it is written costs only itself.
 */
export function alignChunk(
  text: string,
  words: readonly ListenWordTiming[],
  chunk: number,
  cursor: number,
): { words: AlignedWord[]; cursor: number } {
  const find = finder(text)
  const aligned: AlignedWord[] = []
  let at = Math.max(0, cursor)
  words.forEach(({ w, s, e }, index) => {
    const word = w.trim()
    const start = word ? find(word, at) : -1
    if (start < 0) return
    const end = start + word.length
    const gap = start - at
    const mayBeFar = aligned.length === 0 && gap <= FAR
    if (gap > NEAR && !(mayBeFar && isConfirmed(find, words.slice(index + 1), end))) return
    aligned.push({ chunk, s, e: Math.max(e, s + 1), start, end })
    at = end
  })
  return { words: aligned, cursor: at }
}

type Find = (word: string, from: number) => number

/** Finds the next place of a word, as it is or in other letter case; -1 for none. */
function finder(text: string): Find {
  const lower = text.toLocaleLowerCase()
  // Some letters become longer in lower case, and then the places differ.
  const isSameLength = lower.length === text.length
  return (word, from) => {
    const exact = text.indexOf(word, from)
    const folded = isSameLength ? lower.indexOf(word.toLocaleLowerCase(), from) : -1
    return exact < 0 || folded < 0 ? Math.max(exact, folded) : Math.min(exact, folded)
  }
}

/** Whether the next words follow closely. */
function isConfirmed(find: Find, words: readonly ListenWordTiming[], from: number): boolean {
  const next = words.map(({ w }) => w.trim()).filter(Boolean)
  let at = from
  return next.slice(0, CONFIRMING_WORDS).every((word) => {
    const start = find(word, at)
    const isClose = start >= 0 && start - at <= CLOSE
    at = start + word.length
    return isClose
  })
}

/** The word that is heard at a time, or was last; -1 before the first one. */
export const wordIndexAt = (words: readonly Pick<AlignedWord, 's'>[], ms: number): number =>
  words.findLastIndex(({ s }) => s <= ms)

export const sentenceRanges = (text: string): TextRange[] =>
  [...new Intl.Segmenter(undefined, { granularity: 'sentence' }).segment(text)].map(({ index, segment }) => [
    index,
    index + segment.length,
  ])

export const sentenceAt = (sentences: readonly TextRange[], offset: number): TextRange | undefined =>
  sentences.find(([start, end]) => start <= offset && offset < end)

/** As many words of a sentence are marked; a text without a full stop shows those around the one that is heard. */
const MOST_MARKED = 48

/** The words of the sentence around the one that is heard. */
export function sentenceWords(
  words: readonly AlignedWord[],
  sentence: TextRange | undefined,
  index: number,
  most = MOST_MARKED,
): TextRange[] {
  const heard = words[index]
  if (!heard) return []
  const [start, end] = sentence ?? [heard.start, heard.end]
  let first = index
  while (index - first < most / 2 && words[first - 1] && words[first - 1]!.start >= start) first--
  let last = index
  while (last - first + 1 < most && words[last + 1] && words[last + 1]!.end <= end) last++
  return words.slice(first, last + 1).map(rangeOf)
}

export const rangeOf = ({ start, end }: AlignedWord): TextRange => [start, end]

/** The word at an offset of the text, or the next one, or the last. */
export const wordForOffset = (words: readonly AlignedWord[], offset: number): AlignedWord | undefined =>
  words.find(({ end }) => end > offset) ?? words.at(-1)

/** Where something is heard: milliseconds at normal speed into a chunk. */
export interface HeardAt {
  index: number
  ms: number
}

/** How long each chunk sounds at normal speed; `known` holds the measured lengths. */
export const chunkLengthsMs = (
  chunks: readonly ReadingChunk[],
  known: ReadonlyMap<number, number>,
): number[] => chunks.map((chunk, index) => known.get(index) || Math.round(estimate(chunk) * 1000))

/** A jump beyond the end still leaves this much to be heard. */
const LAST_BIT_MS = 250

/** Where a jump lands, across chunks. */
export function skipTarget(lengths: readonly number[], from: HeardAt, byMs: number): HeardAt {
  const before = lengths.slice(0, from.index).reduce((sum, length) => sum + length, 0)
  let rest = before + Math.max(0, from.ms) + byMs
  if (rest <= 0 || lengths.length === 0) return { index: 0, ms: 0 }
  for (const [index, length] of lengths.entries()) {
    if (rest < length) return { index, ms: Math.round(rest) }
    rest -= length
  }
  return { index: lengths.length - 1, ms: Math.max(0, lengths.at(-1)! - LAST_BIT_MS) }
}

/** Where the sound was at a moment of the clock, from which follows where it is now. */
export interface Anchor extends HeardAt {
  wall: number
  rate: number
  playing: boolean
}

export const mediaMsAt = ({ ms, wall, rate, playing }: Anchor, now: number): number =>
  playing ? ms + Math.max(0, now - wall) * (rate || 1) : ms
