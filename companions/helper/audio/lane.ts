import { SAMPLE_RATE } from '@ravvel/contract/speech'
import type { Say } from '../lines'
import type { Sound } from '../system'
import { Microphone, type MicrophoneChoice } from './microphone'

/** Sound may arrive this late without leaving a hole in the recording. */
export const SLACK = SAMPLE_RATE / 5
/** For how long a lane is waited for that has less than is due: a busy computer brings all of it, but late. */
const PATIENCE_MS = 2000
/** The clocks of two devices drift apart; more than this is not kept waiting. */
const LONGEST_WAIT = 10 * SAMPLE_RATE

/** So much at a time is heard or silent. */
const STEP = SAMPLE_RATE / 50
/** So much of a silence always stays, so that sentences stay apart. */
const PAUSE = SAMPLE_RATE / 5

const REOPEN_MS = 2000

/** About -50 dB below full scale. */
export const HEARD_PEAK = 0.0032

export function peakOf(samples: Int16Array): number {
  let peak = 0
  for (const sample of samples) peak = Math.max(peak, Math.abs(sample))
  return Math.round((peak / 32_768) * 10_000) / 10_000
}

/** One of the two sounds of a meeting: the microphone, or what the computer plays. */
export class Lane {
  private microphone: Microphone | null = null
  private waiting: Int16Array[] = []
  /** How many samples wait to be taken. */
  length = 0
  private behindSince: number | null = null
  private reopening: NodeJS.Timeout | undefined

  constructor(
    private readonly sound: Sound,
    readonly name: 'mic' | 'system',
    private readonly choice: () => MicrophoneChoice,
    private readonly say: Say,
  ) {}

  get device(): string | null {
    return this.microphone?.device ?? null
  }

  async open(state: 'started' | 'restarted' = 'started'): Promise<void> {
    const microphone = new Microphone(this.sound, this.choice(), {
      samples: (samples) => this.add(samples),
      lost: () => this.fail(microphone),
    })
    this.microphone = microphone
    await microphone.heard
    const builtIn =
      this.name === 'mic' && microphone.device ? await this.sound.isBuiltIn(microphone.device) : undefined
    this.say('meetingLane', { lane: this.name, state, builtIn })
  }

  async close(): Promise<void> {
    const { microphone } = this
    this.microphone = null
    clearTimeout(this.reopening)
    await microphone?.stop()
  }

  /** Opens it, now or as soon as there is something to hear. */
  async keepOpen(state: 'started' | 'restarted' = 'started'): Promise<void> {
    await this.open(state).catch(() => this.fail(this.microphone))
  }

  /** Starts again, with another device when the system's choice has changed. */
  async reopen(): Promise<void> {
    const { microphone } = this
    clearTimeout(this.reopening)
    await microphone?.stop()
    if (microphone && this.microphone === microphone) await this.keepOpen('restarted')
  }

  /** Whether it has less than `count` samples, and the rest may still come. */
  isBehind(count: number): boolean {
    if (!this.microphone || this.length >= count) {
      this.behindSince = null
      return false
    }
    const now = performance.now()
    this.behindSince ??= now
    return now - this.behindSince < PATIENCE_MS
  }

  /**
   * Takes the next samples. A lane that has fewer gives silence first, and keeps some back: one short gap is less
   * audible than many tiny ones.
   */
  take(count: number): Int16Array {
    this.catchUp(count)
    const taken = new Int16Array(count)
    const missing = this.microphone && this.length < count ? count - this.length + SLACK / 2 : 0
    for (let at = missing; at < count && this.waiting.length > 0; ) {
      const first = this.waiting.shift()!
      const part = first.subarray(0, count - at)
      taken.set(part, at)
      at += part.length
      this.length -= part.length
      if (part.length < first.length) this.waiting.unshift(first.subarray(part.length))
    }
    return taken
  }

  /** After its sound was held up, a lane leaves out its own silence until it is on time again. */
  private catchUp(count: number): void {
    const isLate = () => this.length - count > 2 * SLACK
    if (!isLate()) return
    let silence = 0
    this.waiting = this.waiting.filter((samples) => {
      silence = peakOf(samples) > HEARD_PEAK ? 0 : silence + samples.length
      if (silence <= PAUSE || !isLate()) return true
      this.length -= samples.length
      return false
    })
  }

  private add(samples: Int16Array): void {
    for (let at = 0; at < samples.length; at += STEP) this.waiting.push(samples.subarray(at, at + STEP))
    this.length += samples.length
    while (this.length > LONGEST_WAIT) this.length -= this.waiting.shift()!.length
  }

  private fail(microphone: Microphone | null): void {
    if (!microphone || this.microphone !== microphone) return
    this.say('meetingLane', { lane: this.name, state: 'failed' })
    this.reopening = setTimeout(() => void this.reopen(), REOPEN_MS)
  }
}
