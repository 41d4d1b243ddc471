/** Speech is recorded and understood at this rate, whatever the device runs at. */
export const SAMPLE_RATE = 16_000

/** The service hears speech in a recording that has any 20 ms as loud as this. */
const SPEECH_DB = -50
const WINDOW = SAMPLE_RATE / 50
const FULL_SCALE = 32_768

const SPEECH_ENERGY = WINDOW * (FULL_SCALE * 10 ** (SPEECH_DB / 20)) ** 2

export interface Loudness {
  /** The loudest 20 ms, in dB below full scale; -120 for digital silence. */
  db: number
  speech: boolean
}

/**
 * Measures the loudness of the last 20 ms at every single sample. A coarser grid would miss a short word that the
 * service, which cuts its windows elsewhere, still hears.
 */
export class SpeechMeter {
  private readonly squares = new Float64Array(WINDOW)
  private next = 0
  private energy = 0
  private loudest = 0
  private loudSamples = 0

  /** How much of everything heard so far was speech; above 0 as soon as there was any. */
  get speechMs(): number {
    return Math.ceil((this.loudSamples * 1000) / SAMPLE_RATE)
  }

  hear(samples: Int16Array): void {
    for (const sample of samples) {
      const square = sample * sample
      this.energy += square - this.squares[this.next]!
      this.squares[this.next] = square
      this.next = (this.next + 1) % WINDOW
      if (this.energy > this.loudest) this.loudest = this.energy
      if (this.energy >= SPEECH_ENERGY) this.loudSamples++
    }
  }

  /** Answers the loudness since the last call. */
  take(): Loudness {
    const { loudest } = this
    this.loudest = this.energy
    const db = 10 * Math.log10(loudest / WINDOW / FULL_SCALE ** 2)
    return { db: Math.max(-120, Math.round(db * 10) / 10), speech: loudest >= SPEECH_ENERGY }
  }
}
