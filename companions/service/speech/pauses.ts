import { BYTES_PER_MS, PAUSE_MS } from './ear'

/** A part of a recording, and the silence after it. */
export interface Piece {
  samples: Buffer
  pauseMs: number
  /** Where its first sound lies in the recording. */
  soundMs: number
}

const WINDOW_MS = 50
/** The recogniser's last step takes longer the longer a piece is. */
const LONGEST_MS = 20_000
/** Next to the recording's average loudness. */
const QUIET = 0.12

/** Cuts a recording in the middle of its pauses; a piece without any is cut where it is quietest. */
export function cutAtPauses(samples: Buffer): Piece[] {
  const loudness = loudnessOf(samples)
  const quiet = (QUIET * loudness.reduce((sum, it) => sum + it, 0)) / loudness.length
  const pieces: Piece[] = []
  let start = 0
  let silence = 0
  const cut = (end: number, pauseMs: number) => {
    const place = (window: number) => window * WINDOW_MS * BYTES_PER_MS
    const sound = loudness.findIndex((it, window) => window >= start && it > quiet)
    const soundMs = (sound < 0 ? start : sound) * WINDOW_MS
    pieces.push({ samples: samples.subarray(place(start), place(end)), pauseMs, soundMs })
    start = end
  }
  for (let at = 0; at <= loudness.length; at++) {
    if (at < loudness.length && loudness[at]! <= quiet) {
      silence++
      continue
    }
    const pauseMs = silence * WINDOW_MS
    if (pauseMs >= PAUSE_MS) cut(at - Math.floor(silence / 2), pauseMs)
    silence = 0
    if ((at - start) * WINDOW_MS >= LONGEST_MS) cut(quietest(loudness, (start + at) >> 1, at), 0)
  }
  if (start < loudness.length) cut(loudness.length, 0)
  return pieces
}

function loudnessOf(samples: Buffer): number[] {
  const step = WINDOW_MS * BYTES_PER_MS
  return Array.from({ length: Math.ceil(samples.length / step) }, (_, window) => {
    let sum = 0
    // Every fourth sample tells enough.
    const end = Math.min((window + 1) * step, samples.length) - 1
    for (let place = window * step; place < end; place += 8) sum += Math.abs(samples.readInt16LE(place))
    return sum
  })
}

function quietest(loudness: number[], from: number, to: number): number {
  let best = from
  for (let at = from; at < to; at++) if (loudness[at]! < loudness[best]!) best = at
  return best
}
