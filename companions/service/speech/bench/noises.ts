/** Samples at 16 kHz, between -1 and 1. */
type Samples = Float64Array

const RATE = 16_000

/** Loudness over a stretch of time, by the seconds that have passed. */
type Course = (second: number) => number

/** Noise around a pitch. It is the same in each run. */
function hiss(seconds: number, hz: number, widthHz: number, course: Course = () => 1): Samples {
  let random = Math.round(hz + widthHz)
  const fading = Math.exp((-Math.PI * widthHz) / RATE)
  const turn = 2 * fading * Math.cos((2 * Math.PI * hz) / RATE)
  let [last, before] = [0, 0]
  const samples = Float64Array.from({ length: seconds * RATE }, () => {
    random = (random * 1_103_515_245 + 12_345) % 2 ** 31
    ;[last, before] = [random / 2 ** 30 - 1 + turn * last - fading ** 2 * before, last]
    return last
  })
  const loudest = samples.reduce((most, it) => Math.max(most, Math.abs(it)), 0)
  return samples.map((it, at) => (it / loudest) * course(at / RATE))
}

/** Tones that sound together. */
const tones = (seconds: number, pitches: number[], course: Course = () => 1): Samples =>
  Float64Array.from({ length: seconds * RATE }, (_, at) => {
    const sum = pitches.reduce(
      (all, hz, index) => all + Math.sin((2 * Math.PI * hz * at) / RATE) / (index + 1),
      0,
    )
    return (sum / 2) * course(at / RATE)
  })

const together = (...sounds: Samples[]): Samples =>
  sounds[0]!.map((_, at) => sounds.reduce((sum, sound) => sum + (sound[at] ?? 0), 0))

/** Something that strikes at these seconds, and fades within so many of them. */
const struck =
  (strikes: number[], fading: number): Course =>
  (second) => {
    const last = strikes.findLast((it) => it <= second)
    return last === undefined ? 0 : Math.exp((last - second) / fading)
  }

const swelling =
  (seconds: number): Course =>
  (second) =>
    Math.sin((Math.PI * second) / seconds) ** 2

/** Each key is heard when it goes down, and when it comes up. */
const KEYS = [0.03, 0.11, 0.2, 0.27, 0.42, 0.5, 0.58, 0.67, 0.74, 0.83, 0.9, 0.97]
const STEPS = [0.05, 0.6, 1.12, 1.7]

/** What is heard before somebody speaks. */
export const TYPING: Record<string, Samples> = {
  'on a laptop': hiss(1, 3000, 2500, struck(KEYS, 0.006)),
  'on loud keys': together(hiss(1, 4500, 1500, struck(KEYS, 0.008)), hiss(1, 350, 150, struck(KEYS, 0.02))),
  'on a desk': together(hiss(1, 180, 80, struck(KEYS, 0.03)), hiss(1, 2200, 1800, struck(KEYS, 0.004))),
}

export const BREATHS: Record<string, Samples> = {
  'through the mouth': hiss(0.9, 1800, 2200, swelling(0.9)),
  'through the nose': hiss(0.9, 800, 700, swelling(0.9)),
  'and out': hiss(0.9, 1100, 1500, (second) => Math.exp(-3 * second)),
}

/** What is heard all the time. */
export const HUMS: Record<string, Samples> = {
  'of the mains': tones(1, [50, 100, 150, 250]),
  'of a fan': together(hiss(1, 300, 500), tones(1, [120, 240])),
}

/** In none of these does anybody speak. */
export const NOISES: Record<string, Samples> = {
  ...TYPING,
  ...BREATHS,
  ...HUMS,
  footsteps: hiss(2, 120, 90, struck(STEPS, 0.06)),
  knocking: hiss(2, 400, 200, struck([0.3, 0.5, 0.7], 0.04)),
  'a door': together(hiss(2, 90, 60, struck([0.5], 0.2)), hiss(2, 1500, 900, struck([0.5], 0.03))),
  'a mouse': hiss(2, 3800, 1200, struck([0.4, 0.48, 1.2, 1.29], 0.004)),
  paper: hiss(2, 5000, 4000, (second) => Math.abs(Math.sin(9 * second) * Math.sin(23 * second))),
  glasses: tones(2, [2300, 3700, 5200], struck([0.4, 1.3], 0.15)),
  'a phone': tones(3, [440, 480], (second) => (second % 1.5 < 0.8 ? 1 : 0)),
  'a beep': tones(1, [1000], (second) => (second > 0.3 && second < 0.6 ? 1 : 0)),
  rain: hiss(3, 4000, 6000),
  traffic: hiss(3, 100, 150, (second) => 0.5 + 0.5 * Math.sin(2 * second)),
  wind: hiss(3, 250, 200, (second) => Math.abs(Math.sin(3 * second) * Math.sin(1.1 * second))),
  water: hiss(3, 1500, 3000, (second) => 0.6 + 0.4 * Math.sin(40 * second)),
  'a vacuum cleaner': together(hiss(3, 900, 1500), tones(3, [210, 420, 630])),
  'a chair': tones(1, [620, 940, 1310], (second) => Math.max(0, Math.sin(60 * second)) * (1 - second)),
  'a cough': together(
    hiss(1, 700, 600, struck([0.1, 0.45], 0.08)),
    hiss(1, 1800, 1500, struck([0.1, 0.45], 0.05)),
  ),
}

/** As 16 bits, so many dB below the loudest that there is. */
export const recorded = (samples: Samples, db = -20): Int16Array =>
  Int16Array.from(samples, (it) => Math.max(-1, Math.min(1, it)) * 32_767 * 10 ** (db / 20))
