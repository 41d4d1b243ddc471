/** Of 16 kHz samples, mono, 16 bits. */
export const BYTES_PER_MS = 32

/** Where somebody speaks, in milliseconds. */
export interface Speech {
  fromMs: number
  toMs: number
}

export const WINDOW_MS = 20
const WINDOW = WINDOW_MS * BYTES_PER_MS

/** The loudness of each 20 ms; an incomplete one at the end is left out. */
export function loudnessOf(samples: Buffer): number[] {
  return Array.from({ length: Math.floor(samples.length / WINDOW) }, (_, window) => {
    let energy = 0
    // Every other sample tells enough.
    for (let at = window * WINDOW; at < (window + 1) * WINDOW; at += 4) energy += samples.readInt16LE(at) ** 2
    return Math.sqrt((4 * energy) / WINDOW)
  })
}

/** A pause this long mostly ends a sentence. */
export const PAUSE_MS = 800
/** A shorter silence lies within any sentence. */
export const BREATH_MS = 200
/** Nobody speaks where no 20 ms are as loud as this: -50 dB. */
const SPOKEN = 104
/** Of a quiet voice, much is quieter than that; anything below this is silence. */
const SILENCE = 26
/** Next to the loudest of what is said. */
const QUIET = 0.06
/** A noise that never ends is no speech, unless it is nearly as loud. */
const [NOISE, LOUDEST_NOISE] = [1.5, 0.25]

/** Finds speech between silences of at least 0.2 s. */
export function speechIn(loudness: number[]): Speech[] {
  const sorted = Float64Array.from(loudness).sort()
  const spoken = sorted.filter((it) => it >= SPOKEN)
  if (spoken.length === 0) return []
  const noise = at(0.1, sorted)
  // Of a short answer after a long silence, most is what the microphone hisses.
  const loudest = Math.max(at(0.95, sorted), at(0.8, spoken))
  const limit = Math.max(SILENCE, QUIET * loudest, Math.min(NOISE * noise, LOUDEST_NOISE * loudest))
  const speech: Speech[] = []
  loudness.forEach((it, window) => {
    if (it <= limit) return
    const fromMs = window * WINDOW_MS
    const last = speech.at(-1)
    if (last && fromMs - last.toMs < BREATH_MS) last.toMs = fromMs + WINDOW_MS
    else speech.push({ fromMs, toMs: fromMs + WINDOW_MS })
  })
  return speech
}

const at = (part: number, sorted: Float64Array): number => sorted[Math.floor(part * sorted.length)]!

/** A recording that goes on for so long without a pause is cut all the same. */
const ENDLESS_MS = 20_000

/** The middle of the last pause, in milliseconds; 0 when there is none. */
export function lastPauseIn(samples: Buffer): number {
  const loudness = loudnessOf(samples)
  const wholeMs = loudness.length * WINDOW_MS
  const speech = speechIn(loudness)
  const pauses = speech.map(({ toMs }, index) => [toMs, speech[index + 1]?.fromMs ?? wholeMs] as const)
  const last = pauses.findLast(([fromMs, toMs]) => toMs - fromMs >= PAUSE_MS)
  if (last) return Math.floor((last[0] + last[1]) / 2)
  return wholeMs >= ENDLESS_MS ? quietestMs(loudness, wholeMs / 2, wholeMs) : 0
}

/** Where a stretch is quietest, in milliseconds. */
export function quietestMs(loudness: number[], fromMs: number, toMs: number): number {
  const part = loudness.slice(Math.floor(fromMs / WINDOW_MS), toMs / WINDOW_MS)
  // A single quiet moment lies within many a word.
  const around = part.map((_, at) => Math.max(...part.slice(Math.max(0, at - 2), at + 3)))
  return (Math.floor(fromMs / WINDOW_MS) + around.indexOf(Math.min(...around))) * WINDOW_MS
}
