/*
 * Opens a microphone and tells its level every 100 ms until the test is stopped, a minute has
 * passed or the device is lost. Samples go into a meter and are not kept. Whichever end comes
 * first clears the current test, so later ones do nothing.
 */
import { SpeechMeter } from '@ravvel/contract/speech'
import { Refusal, type Say } from '../lines'
import type { Sound } from '../system'
import { Microphone } from './microphone'

const LEVEL_MS = 100
const LONGEST_MS = 60_000

/** Lets the person see whether a microphone hears them, without recording anything. */
export class MicTest {
  private current: { probeId: string; close(): Promise<void> } | null = null

  constructor(
    private readonly sound: Sound,
    private readonly say: Say,
  ) {}

  async start(probeId: string, device: string | null): Promise<void> {
    if (this.current) throw new Refusal('alreadyRecording', 'a microphone test is running')
    const meter = new SpeechMeter()
    const microphone = new Microphone(
      this.sound,
      { device },
      { samples: (samples) => meter.hear(samples), lost: () => this.end('deviceLost') },
    )
    const levels = setInterval(() => this.say('micTestLevel', { probeId, db: meter.take().db }), LEVEL_MS)
    const longest = setTimeout(() => this.end('timeout'), LONGEST_MS)
    const close = () => {
      clearInterval(levels)
      clearTimeout(longest)
      return microphone.stop()
    }
    // Set before the first sound is awaited, so that stop can end a test whose microphone is still
    // opening. That makes the wait reject, and the stop below then finds nothing to do.
    this.current = { probeId, close }
    await microphone.heard.catch((refusal) => {
      void this.stop(probeId)
      throw refusal
    })
  }

  /** Ends the test with this id; one that is over already is no mistake. */
  async stop(probeId: string): Promise<void> {
    const { current } = this
    if (!current || current.probeId !== probeId) return
    this.current = null
    await current.close()
  }

  private end(reason: 'timeout' | 'deviceLost'): void {
    if (!this.current) return
    const { probeId } = this.current
    // Clears the current test at once, before its first wait, so the end is told once.
    void this.stop(probeId)
    this.say('micTestEnded', { probeId, reason })
  }
}
