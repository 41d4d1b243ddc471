import type { BarReadReport, ReadingChunk } from '../records/bar'

/** 165 words a minute, until a chunk's sound tells its real length. */
const CHARS_PER_SECOND = 15.5

type Heard = Pick<BarReadReport, 'index' | 'at' | 'duration'>

/** A chunk's seconds at normal speed. */
export const estimate = ({ seconds, chars }: ReadingChunk): number =>
  seconds > 0 ? seconds : chars / CHARS_PER_SECOND

export function secondsLeft(chunks: readonly ReadingChunk[], heard: Heard, rate: number): number {
  const current = chunks[heard.index]
  if (!current) return 0
  const rest = chunks.slice(heard.index + 1).reduce((sum, chunk) => sum + estimate(chunk), 0)
  const left = Math.max(0, (heard.duration ?? estimate(current)) - heard.at)
  return Math.max(0, (left + rest) / (rate || 1))
}

/** The share of a reading that was heard, from 0 to 1. */
export function progressOf(chunks: readonly ReadingChunk[], heard: Heard): number {
  const charsOf = (some: readonly ReadingChunk[]) => some.reduce((sum, { chars }) => sum + chars, 0)
  const total = charsOf(chunks)
  if (total === 0) return 0
  const share = heard.duration ? Math.min(1, heard.at / heard.duration) : 0
  const current = chunks[heard.index]?.chars ?? 0
  return Math.min(1, (charsOf(chunks.slice(0, heard.index)) + current * share) / total)
}
