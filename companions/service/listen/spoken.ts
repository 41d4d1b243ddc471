import type { Service } from '../service'
import type { Timings } from '../speaking/speaker'

/**
 * How a chunk was spoken for a device. That keeps sounds and the times of their words for as long as it likes, and asks
 * for one without the other: so a chunk is always spoken by the same.
 */
export interface Spoken extends Timings {
  isNatural: boolean
}

export function keepSpoken({ db }: Service, place: Place, spoken: Spoken): void {
  db.run('INSERT OR REPLACE INTO listen_timing VALUES (?, ?, ?, ?)', ...place, JSON.stringify(spoken))
}

export function spokenAt({ db }: Service, place: Place): Spoken | null {
  const kept = db.get<{ timings: string }>(
    'SELECT timings FROM listen_timing WHERE person_id = ? AND chunk_id = ? AND voice = ?',
    ...place,
  )
  return kept ? JSON.parse(kept.timings) : null
}

type Place = [personId: string, chunkId: string, voice: string]

/** Whether a device has heard a chunk from others than those who speak now. */
export const wasSpokenOtherwise = (
  { db }: Service,
  personId: string,
  chunkId: string,
  isNatural: boolean,
): boolean =>
  db.get(
    `SELECT 1 FROM listen_timing
     WHERE person_id = ? AND chunk_id = ? AND json_extract(timings, '$.isNatural') <> ?`,
    ...[personId, chunkId, isNatural ? 1 : 0],
  ) !== undefined
