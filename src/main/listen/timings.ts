/*
 * Answers requests for word timings from memory where it can, keyed by voice and chunk, and
 * otherwise through the fetch that the caller passes in. Ids that aren't sound are answered as
 * missing before anything is looked up or fetched.
 */
import type { ListenChunkTimings } from '@ravvel/contract/listen'
import { isSound } from '../../shared/listen/ids'
import type { ListenTimingsAnswer } from '../../shared/records/listen'
import { Recent } from './recent'

const MOST_KEPT = 64

/** The word timings that were asked for last. A failure isn't remembered, so that the next look asks again. */
export class ListenTimingsCache {
  private readonly kept = new Recent<ListenTimingsAnswer>(MOST_KEPT)

  async getOrFetch(
    chunkId: string,
    voice: string,
    fetch: () => Promise<ListenChunkTimings | null>,
    onError: (error: unknown) => void,
  ): Promise<ListenTimingsAnswer> {
    if (!isSound(chunkId, voice)) return { status: 'missing' }
    const key = `${voice}:${chunkId}`
    const kept = this.kept.get(key)
    if (kept) return kept
    try {
      const timings = await fetch()
      // An empty word list counts as missing, just as null does, and that answer is kept. Only a
      // throw bypasses the `set` and reaches `onError`.
      const answer: ListenTimingsAnswer = timings?.words.length
        ? { status: 'ok', timings }
        : { status: 'missing' }
      this.kept.set(key, answer)
      return answer
    } catch (error) {
      onError(error)
      return { status: 'error' }
    }
  }
}
