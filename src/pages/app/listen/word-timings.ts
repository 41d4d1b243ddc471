import type { ListenChunk, ListenChunkTimings, ListenWordTiming } from '@ravvel/contract/listen'
import type { ListenTimingsAnswer } from '../../../shared/records/listen'

/** Offsets into the open text. */
export interface Span {
  start: number
  end: number
}

type Words = readonly ListenWordTiming[]
type Place = Pick<ListenChunk, 'start' | 'end'>

/** A sound that was sent to a word's first moment may say that it is a little before it. */
const ROUNDING_MS = 5

/** The word that is heard at a time of its chunk; null before the first one. */
export function spokenSpan({ start, end }: Place, words: Words, ms: number): Span | null {
  const word = words[lastBefore(words, ({ s }) => s <= ms + ROUNDING_MS)]
  if (!word) return null
  const from = Math.min(end, start + word.cs)
  return { start: from, end: Math.min(end, Math.max(from, start + word.ce)) }
}

/** When a place of the text is heard in its chunk: at its word, or between two words at the next one. */
export function wordMs({ start }: Place, words: Words, position: number): number | null {
  const at = lastBefore(words, ({ cs }) => cs <= position - start)
  const word = words[at]
  const inWord = word && position - start < word.ce
  return (inWord ? word : (words[at + 1] ?? word))?.s ?? null
}

/** The place of the text that a share of a chunk's sound comes to. */
export const offsetAt = ({ start, end }: Place, fraction: number): number =>
  Math.round(start + Math.min(1, Math.max(0, fraction)) * (end - start))

/** The index of the last item for which the test holds, which it does for the first ones only; -1 for none. */
export function lastBefore<Item>(items: readonly Item[], test: (item: Item) => boolean): number {
  let from = 0
  let to = items.length
  while (from < to) {
    const middle = (from + to) >> 1
    if (test(items[middle]!)) from = middle + 1
    else to = middle
  }
  return from - 1
}

const MOST_KEPT = 64

/** The times of the words of chunks that were or will soon be heard. */
export class WordTimings {
  /** Null for a chunk that has none. */
  private readonly known = new Map<string, ListenChunkTimings | null>()
  private readonly asked = new Map<string, Promise<ListenChunkTimings | null>>()

  constructor(
    private readonly fetch: (chunk: string, voice: string) => Promise<ListenTimingsAnswer>,
    private readonly onNews: () => void,
  ) {}

  of = (chunk: string, voice: string): Words | null => this.known.get(`${voice}:${chunk}`)?.words ?? null

  /** A failure is forgotten, so that the next call tries again. */
  load(chunk: string, voice: string): Promise<ListenChunkTimings | null> {
    const key = `${voice}:${chunk}`
    if (this.known.has(key)) return Promise.resolve(this.known.get(key)!)
    const asked = this.asked.get(key) ?? this.ask(key, this.fetch(chunk, voice))
    this.asked.set(key, asked)
    return asked
  }

  private async ask(key: string, answer: Promise<ListenTimingsAnswer>): Promise<ListenChunkTimings | null> {
    const result = await answer.catch(() => ({ status: 'error' }) as const)
    this.asked.delete(key)
    if (result.status === 'error') return null
    const timings = result.status === 'ok' && result.timings.words.length > 0 ? result.timings : null
    if (this.known.size >= MOST_KEPT) this.known.delete(this.known.keys().next().value!)
    this.known.set(key, timings)
    this.onNews()
    return timings
  }
}
