import { Refusal } from '../lines'
import { type Capture, type CaptureListener, COMPUTER_SOUND, type Sound } from '../system'
import { playSpeech } from './played'
import { readSpeech } from './wav'

/** A Bluetooth headset takes a second or two to switch its microphone on. */
const FIRST_SOUND_MS = 3500

export interface MicrophoneChoice {
  /** The chosen microphone, `COMPUTER_SOUND` in place of one, or null for the system's own choice. */
  device: string | null
  /** Use the system's microphone when the chosen one isn't there. */
  orAnother?: boolean
  /** A recording to hear in place of a microphone, and how much faster than spoken. */
  sourceFile?: string
  pace?: number
}

interface Listener {
  /** `at`: when the first of them was heard, by `performance.now()`. */
  samples(samples: Int16Array, at: number): void
  /** The microphone was taken away after it had been heard. */
  lost(): void
}

/** An open microphone. */
export class Microphone {
  /** Resolves with the first sound; rejects with the refusal when none comes. */
  readonly heard: Promise<void>

  private capture: Capture
  private isHeard = false
  private isLost = false
  private hasTriedAnother = false
  private confirm!: () => void
  private refuse!: (refusal: Refusal) => void
  private readonly tooLate: NodeJS.Timeout

  constructor(
    private readonly sound: Sound,
    private readonly choice: MicrophoneChoice,
    private readonly listener: Listener,
  ) {
    this.heard = new Promise((resolve, reject) => {
      this.confirm = resolve
      this.refuse = reject
    })
    this.heard.catch(() => {})
    const { sourceFile, pace = 1, device } = choice
    this.capture = sourceFile
      ? playSpeech(readSpeech(sourceFile), pace, this.ears)
      : sound.capture(device, this.ears)
    this.tooLate = setTimeout(() => {
      this.refuse(new Refusal('noInput', 'the microphone gives no sound'))
      void this.stop()
    }, FIRST_SOUND_MS)
  }

  get device(): string | null {
    return this.capture.device
  }

  get isBluetooth(): boolean {
    return this.capture.isBluetooth
  }

  /** Whether the system's microphone stands in for the chosen one. Some put it there without being asked. */
  get isFallback(): boolean {
    const { device } = this.choice
    return Boolean(device && device !== COMPUTER_SOUND && this.device && this.device !== device)
  }

  /** Closes it; resolves when everything heard until now has been delivered. */
  stop(): Promise<void> {
    clearTimeout(this.tooLate)
    this.refuse(new Refusal('stopped', 'the microphone was closed before any sound came'))
    return this.capture.stop()
  }

  private readonly ears: CaptureListener = {
    samples: (samples, at) => {
      if (this.isFallback && !this.choice.orAnother) {
        this.lose()
        return
      }
      clearTimeout(this.tooLate)
      this.isHeard = true
      this.confirm()
      this.listener.samples(samples, at)
    },
    ended: (device, why) => {
      if (!this.isHeard && !device && !this.hasTriedAnother && this.choice.device && this.choice.orAnother) {
        this.hasTriedAnother = true
        this.capture = this.sound.capture(null, this.ears)
      } else {
        this.lose(why)
      }
    },
  }

  private lose(why = new Refusal('noDevice', 'there is no microphone')): void {
    if (this.isLost) return
    this.isLost = true
    if (this.isHeard) this.listener.lost()
    else this.refuse(why)
    void this.stop()
  }
}
