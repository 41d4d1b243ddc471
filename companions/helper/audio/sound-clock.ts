import { SAMPLE_RATE } from '@ravvel/contract/speech'

/** By how much a device's clock may differ from the computer's. */
const DRIFT = 0.001

const msOf = (samples: number): number => (samples * 1000) / SAMPLE_RATE

/**
 * Tells when sound was heard that comes without its time. It may arrive late, when something was busy, but never early:
 * the piece that waited least sets the clock for all.
 */
export class SoundClock {
  private startedAt = Number.POSITIVE_INFINITY
  private samples = 0

  /** Answers when the next `count` samples began, given that they are all here. */
  next(count: number, arrivedAt: number): number {
    const before = msOf(this.samples)
    this.samples += count
    const latest = arrivedAt - msOf(this.samples)
    this.startedAt = Math.min(this.startedAt + msOf(count) * DRIFT, latest)
    return this.startedAt + before
  }
}
