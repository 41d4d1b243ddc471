/** The fastest playback that never runs out of audio while it still arrives. */
export const STREAM_SAFE_RATE = 1.25

/** How many chunks ahead of the current one to prepare. */
export function warmAheadCount(rate: number): number {
  if (rate <= 2) return 1
  return rate <= 3 ? 2 : 3
}

/** The rate to play at now: it nears the wanted one as more audio is buffered ahead. */
export function bufferedPlaybackRate(rate: number, secondsAhead: number, complete: boolean): number {
  if (complete || rate <= STREAM_SAFE_RATE) return rate
  const safe = STREAM_SAFE_RATE + 0.5 * Math.max(0, secondsAhead)
  return Math.min(rate, Math.round(safe * 20) / 20)
}
