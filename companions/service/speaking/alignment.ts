/** What is heard of a sound in each short step, so that it can be compared with another one. */
export type Steps = readonly (readonly number[])[]

export const STEP_MS = 20

/** Pitches by which sounds of speech differ, as far from each other as ears hear them, in Hz. */
const PITCHES = [200, 470, 820, 1270, 1850, 2600, 3600, 5000]
/** Quieter than anybody speaks. */
const SILENCE = 1000

/** How loud a sound is at each pitch, next to how loud it mostly is there: that is alike in different voices. */
export function stepsOf(samples: Int16Array, rate: number): Steps {
  const size = Math.round((rate * STEP_MS) / 1000)
  const waves = PITCHES.map((pitch) => waveOf(pitch, size, rate))
  const steps = Array.from({ length: Math.floor(samples.length / size) }, (_, step) =>
    waves.map((wave) => Math.log(SILENCE + energyOf(samples, step * size, wave))),
  )
  const mean = (of: (step: number[]) => number) =>
    steps.reduce((sum, step) => sum + of(step), 0) / steps.length
  for (const pitch of PITCHES.keys()) {
    const usual = mean((step) => step[pitch]!)
    const spread = Math.sqrt(mean((step) => (step[pitch]! - usual) ** 2))
    for (const step of steps) step[pitch] = (step[pitch]! - usual) / Math.max(1, spread)
  }
  return steps
}

interface Wave {
  cosine: Float64Array
  sine: Float64Array
}

/** One step of a pitch, which begins and ends softly. */
function waveOf(pitch: number, size: number, rate: number): Wave {
  const shape = (turn: (angle: number) => number) =>
    Float64Array.from({ length: size }, (_, at) => {
      const softly = Math.sin((Math.PI * (at + 0.5)) / size) ** 2
      return softly * turn((2 * Math.PI * pitch * at) / rate)
    })
  return { cosine: shape(Math.cos), sine: shape(Math.sin) }
}

function energyOf(samples: Int16Array, from: number, { cosine, sine }: Wave): number {
  let real = 0
  let imaginary = 0
  for (let at = 0; at < cosine.length; at++) {
    real += samples[from + at]! * cosine[at]!
    imaginary += samples[from + at]! * sine[at]!
  }
  return (real ** 2 + imaginary ** 2) / cosine.length
}

/** What it costs that one sound is a second ahead of the other: it decides where both stay the same for long. */
const HASTE = 1

/** Lays two sounds of the same words beside each other: for each step of the first, when it is heard in the second. */
export function alongside(first: Steps, second: Steps): number[] {
  const width = second.length + 1
  const costs = new Float64Array((first.length + 1) * width).fill(Number.POSITIVE_INFINITY)
  costs[0] = 0
  for (let one = 1; one <= first.length; one++) {
    for (let other = 1; other <= second.length; other++) {
      const at = one * width + other
      const ahead = (other - (one / first.length) * second.length) * (STEP_MS / 1000)
      const before = Math.min(costs[at - width - 1]!, costs[at - width]!, costs[at - 1]!)
      costs[at] = before + distance(first[one - 1]!, second[other - 1]!) + HASTE * ahead ** 2
    }
  }
  const heard = first.map(() => ({ sum: 0, count: 0 }))
  for (let one = first.length, other = second.length; one > 0 && other > 0; ) {
    const step = heard[one - 1]!
    step.sum += (other - 1) * STEP_MS
    step.count++
    const at = one * width + other
    const [both, first, second] = [costs[at - width - 1]!, costs[at - width]!, costs[at - 1]!]
    const isTogether = both <= first && both <= second
    if (isTogether || first <= second) one--
    if (isTogether || second < first) other--
  }
  return heard.map(({ sum, count }) => (count > 0 ? sum / count : 0))
}

function distance(one: readonly number[], other: readonly number[]): number {
  let sum = 0
  for (let at = 0; at < one.length; at++) sum += (one[at]! - other[at]!) ** 2
  return Math.sqrt(sum)
}
