import * as z from 'zod'
import type { BarReadReport, ReadingChunk } from '../records/bar'

/** 165 words a minute, until a chunk's sound tells its real length. */
const CHARS_PER_SECOND = 15.5
/** The service cuts the first chunk short, so that it is heard at once. */
const FIRST_CHUNK_CHARS = 140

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

/** Estimated chunks, when all that is known are their ids and the length of the whole text. */
function chunksOf(ids: readonly string[], length: number): ReadingChunk[] {
  const first = Math.min(FIRST_CHUNK_CHARS, length)
  const others = Math.max(1, (length - first) / (ids.length - 1))
  return ids.map((id, index) => ({ id, chars: Math.round(index === 0 ? first : others), seconds: 0 }))
}

const ChunkMeta = z.object({ id: z.string(), chars: z.number(), seconds: z.number() })

/** The chunks as the service lists them in a header; estimated ones without a usable list. */
export function parseChunkMeta(
  header: string | null | undefined,
  ids: readonly string[],
  length: number,
): ReadingChunk[] {
  const listed = listIn(header).flatMap((entry) => {
    const { data } = ChunkMeta.safeParse(entry)
    if (!data) return []
    return { id: data.id, chars: Math.max(1, Math.round(data.chars)), seconds: Math.max(0, data.seconds) }
  })
  return listed.length > 0 ? listed : chunksOf(ids, length)
}

/** The list that a header holds as JSON; empty when it holds none. */
export function listIn(header: string | null | undefined): unknown[] {
  try {
    const value: unknown = JSON.parse(header ?? '')
    return Array.isArray(value) ? value : []
  } catch {
    return []
  }
}
