import type { ListenChunk, ListenChunkTimings, ListenWordTiming } from '@ravvel/contract/listen'
import { seekTo } from '../../../shared/listen/place'
import { lastBefore, wordMs } from './word-timings'

/** A place in the sound: a share of a chunk, unless milliseconds say it exactly. */
export interface SoundPlace {
  index: number
  fraction: number
  ms?: number
}

/** Where a player is to go. */
export interface Target extends SoundPlace {
  /** Finds the exact place, for which a chunk may have to be spoken first; null when nobody can tell. */
  exact?: () => Promise<SoundPlace | null>
}

type Timings = Pick<ListenChunkTimings, 'durationMs' | 'words'>
type Words = readonly ListenWordTiming[]
type Chunks = readonly Pick<ListenChunk, 'start' | 'end' | 'seconds'>[]

/** When the words of each chunk are heard. */
export interface Times {
  /** Null unless they have been loaded. */
  known(index: number): Words | null
  load(index: number): Promise<Timings | null>
}

/** The word at a place of the text. Where a chunk begins, nobody needs to wait for the times of its words. */
export function toWord(chunks: Chunks, position: number, times: Times): Target {
  const { index, fraction } = seekTo(chunks, position)
  if (fraction === 0) return { index, fraction, ms: 0 }
  const msIn = (words: Words | null | undefined) => (words ? wordMs(chunks[index]!, words, position) : null)
  const ms = msIn(times.known(index))
  if (ms !== null) return { index, fraction, ms }
  const exact = async () => {
    const found = msIn((await times.load(index))?.words)
    return found === null ? null : { index, fraction, ms: found }
  }
  return { index, fraction, exact }
}

/** So many seconds from a place, by the real lengths of the chunks between, at the beginning of a word. */
export async function away(chunks: Chunks, from: Target, seconds: number, times: Times): Promise<SoundPlace> {
  const lengthOf = async (at: number) => (await times.load(at))?.durationMs ?? chunks[at]!.seconds * 1000
  const place = (await from.exact?.()) ?? from
  let { index } = place
  let ms = (place.ms ?? place.fraction * (await lengthOf(index))) + seconds * 1000
  while (ms < 0 && index > 0) ms += await lengthOf(--index)
  for (let length = await lengthOf(index); ms >= length && index < chunks.length - 1; ) {
    ms -= length
    length = await lengthOf(++index)
  }
  return { index, fraction: 0, ms: wordStart(times.known(index), Math.max(0, ms)) }
}

/** When the word began that is heard at a time, as far as that is known. */
export function wordStart(words: Words | null, ms: number): number {
  return words?.[lastBefore(words, ({ s }) => s <= ms)]?.s ?? ms
}
