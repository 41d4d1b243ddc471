/** The service's voices are MP3 at 48 kbit/s, and a download keeps the same file. */
export const LISTEN_DOWNLOAD_AUDIO_BYTES_PER_SECOND = 6000

const DEFAULT_WORDS_PER_MINUTE = 165
const TIMING_BYTES_PER_WORD = 40

/** Why a download stopped early: "signed_out", or "gone" when the service no longer has the audio. */
export class ListenDownloadStop extends Error {
  override readonly name = 'ListenDownloadStop'

  constructor(
    readonly reason: string,
    message = reason,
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
