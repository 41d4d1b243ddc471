/** The service's voices are MP3 at 48 kbit/s, and a download keeps the same file. */
export const LISTEN_DOWNLOAD_AUDIO_BYTES_PER_SECOND = 6000

const DEFAULT_WORDS_PER_MINUTE = 165
const TIMING_BYTES_PER_WORD = 40

export type ListenDownloadStopReason = 'limit' | 'signed_out' | 'gone'

/** Why a download stopped early: "signed_out", or "gone" when the service no longer has the audio. */
export class ListenDownloadStop extends Error {
  override readonly name = 'ListenDownloadStop'

  constructor(
    readonly reason: ListenDownloadStopReason,
    message: string = reason,
  ) {
    super(message)
  }
}

/** About how many bytes an item takes once downloaded. */
export function listenDownloadBytes(words: number, wordsPerMinute = DEFAULT_WORDS_PER_MINUTE): number {
  const spoken = Math.max(0, words)
  const seconds = (spoken / Math.max(1, wordsPerMinute)) * 60
  return Math.round(seconds * LISTEN_DOWNLOAD_AUDIO_BYTES_PER_SECOND + spoken * TIMING_BYTES_PER_WORD)
}

export function listenDownloadEstimate(
  items: readonly { words: number }[],
  wordsPerMinute = DEFAULT_WORDS_PER_MINUTE,
): { items: number; bytes: number } {
  const bytes = items.reduce((sum, item) => sum + listenDownloadBytes(item.words, wordsPerMinute), 0)
  return { items: items.length, bytes }
}

/** A byte count in decimal megabytes, for a sentence that ends in "MB". */
export function formatDownloadMegabytes(bytes: number): string {
  if (bytes <= 0) return '0'
  const megabytes = bytes / 1_000_000
  if (megabytes >= 1) return String(Math.round(megabytes))
  return String(Math.max(0.1, Math.round(megabytes * 10) / 10))
}

/** "gone": the service no longer has a chunk; "cancelled": told to stop. What was saved stays in every case. */
export type ListenDownloadStatus = 'done' | 'failed' | 'cancelled' | 'limit' | 'signed_out' | 'gone'

export interface ListenDownloadProgress {
  done: number
  total: number
  /** What this run has saved. */
  bytes: number
}

export interface ListenDownloadRun<Chunk> {
  /** In reading order. */
  chunks: readonly { id: string }[]
  /** Whether a chunk is here already. */
  has(id: string): boolean
  /** A `ListenDownloadStop` ends the run; any other failure is tried again. */
  fetch(id: string): Promise<Chunk>
  /** Answers how many bytes it took. */
  save(id: string, chunk: Chunk): Promise<number>
  onProgress?(progress: ListenDownloadProgress): void
  signal?: AbortSignal
  tries?: number
  concurrency?: number
  sleep?(ms: number): Promise<void>
}

const FIRST_WAIT_MS = 500

/** Downloads what is missing of an item, a few chunks at a time. It never fails: the status says how it ended. */
export async function runListenDownload<Chunk>(
  run: ListenDownloadRun<Chunk>,
): Promise<ListenDownloadProgress & { status: ListenDownloadStatus }> {
  const { chunks, signal, concurrency = 4, sleep = timer } = run
  const tries = Math.max(1, run.tries ?? 3)
  const missing = chunks.filter(({ id }) => !run.has(id))
  const progress = { done: chunks.length - missing.length, total: chunks.length, bytes: 0 }
  let stopped: ListenDownloadStatus | undefined
  const stop = (status: ListenDownloadStatus) => {
    stopped ??= status
  }

  async function download(id: string): Promise<void> {
    for (let tried = 1; !stopped; tried++) {
      try {
        // What is already on its way is kept, whatever stopped the run.
        const bytes = await run.save(id, await run.fetch(id))
        progress.bytes += bytes
        progress.done++
        run.onProgress?.({ ...progress })
        return
      } catch (error) {
        if (error instanceof ListenDownloadStop) stop(error.reason)
        else if (signal?.aborted) stop('cancelled')
        else if (tried === tries) stop('failed')
        else await sleep(FIRST_WAIT_MS * 2 ** (tried - 1))
      }
    }
  }

  async function worker(): Promise<void> {
    while (!stopped) {
      const next = missing.shift()
      if (!next) return
      if (signal?.aborted) return stop('cancelled')
      await download(next.id)
    }
  }

  run.onProgress?.({ ...progress })
  await Promise.all(Array.from({ length: Math.max(1, Math.min(concurrency, missing.length)) }, worker))
  return { ...progress, status: stopped ?? (progress.done === progress.total ? 'done' : 'failed') }
}

const timer = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms))
