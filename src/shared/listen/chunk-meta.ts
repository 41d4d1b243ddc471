import * as z from 'zod'
import type { ReadingChunk } from '../records/bar'

/** The service cuts the first chunk short, so that it is heard at once. */
const FIRST_CHUNK_CHARS = 140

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

/** Estimated chunks, when all that is known are their ids and the length of the whole text. */
function chunksOf(ids: readonly string[], length: number): ReadingChunk[] {
  const first = Math.min(FIRST_CHUNK_CHARS, length)
  const others = Math.max(1, (length - first) / (ids.length - 1))
  return ids.map((id, index) => ({ id, chars: Math.round(index === 0 ? first : others), seconds: 0 }))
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
