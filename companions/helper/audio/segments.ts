import { SAMPLE_RATE, SpeechMeter } from '@ravvel/contract/speech'

/** A stretch of a recording, cut where the person paused. */
export interface Cut {
  startMs: number
  samples: Int16Array
}

const PAUSE = SAMPLE_RATE / 5
const STEP = SAMPLE_RATE / 50
const USUAL_SECONDS = 8

/**
 * Cuts speech into pieces of 6 to 8 seconds: at the first real pause after the sixth second, and without one at the
 * quietest moment before the eighth. Pieces without speech are left out.
 */
export class Segmenter {
  private readonly longest: number
  private readonly shortest: number
  private readonly held: Int16Array
  private length = 0
  private searched = 0
  private startedAt = 0

  constructor(maxSeconds = USUAL_SECONDS) {
    this.longest = Math.max(PAUSE, Math.round(maxSeconds * SAMPLE_RATE))
    this.shortest = Math.round(this.longest * 0.75)
    this.held = new Int16Array(this.longest)
    this.searched = this.shortest
  }

  add(samples: Int16Array): Cut[] {
    const cuts: Cut[] = []
    for (let taken = 0; taken < samples.length; ) {
      const part = samples.subarray(taken, taken + Math.min(STEP, this.longest - this.length))
      this.held.set(part, this.length)
      this.length += part.length
      taken += part.length
      const at = this.placeToCut()
      if (at) cuts.push(...this.cut(at))
    }
    return cuts
  }

  /** Answers what is left, when the recording ends. */
  finish(): Cut[] {
    return this.cut(this.length)
  }

  private placeToCut(): number | null {
    if (this.length - PAUSE >= this.searched) {
      this.searched = this.length - PAUSE + STEP
      if (!hasSpeech(this.held.subarray(this.length - PAUSE, this.length))) return this.length - PAUSE / 2
    }
    return this.length === this.longest ? this.quietestMoment() : null
  }

  private quietestMoment(): number {
    let quietest = Number.POSITIVE_INFINITY
    let place = this.longest
    for (let at = this.shortest; at + PAUSE <= this.longest; at += STEP) {
      let energy = 0
      for (const sample of this.held.subarray(at, at + PAUSE)) energy += sample * sample
      if (energy < quietest) {
        quietest = energy
        place = at + PAUSE / 2
      }
    }
    return place
  }

  private cut(at: number): Cut[] {
    const samples = this.held.slice(0, at)
    const startMs = Math.round((this.startedAt * 1000) / SAMPLE_RATE)
    this.held.copyWithin(0, at, this.length)
    this.length -= at
    this.startedAt += at
    this.searched = this.shortest
    return hasSpeech(samples) ? [{ startMs, samples }] : []
  }
}

function hasSpeech(samples: Int16Array): boolean {
  const meter = new SpeechMeter()
  meter.hear(samples)
  return meter.speechMs > 0
}
