import { SAMPLE_RATE } from '@ravvel/contract/speech'
import { Refusal } from '../lines'
import type { Sound } from '../system'

/** The notes of each cue, in Hertz, played one after the other. */
const CUES: Record<string, number[]> = { start: [660, 880], stop: [880, 660] }

const NOTE_SECONDS = 0.07
const VOLUME = 0.12

/** The soft sounds that say "speak now" and the like. */
export class Cues {
  private enabled = true
  private hasStarted = false

  constructor(private readonly sound: Sound) {}

  setEnabled(enabled: boolean): void {
    this.enabled = enabled
  }

  play(kind: string): void {
    const notes = Object.hasOwn(CUES, kind) ? CUES[kind]! : undefined
    if (!notes) throw new Refusal('unknownCue', `there is no cue ${kind}`)
    this.hasStarted = kind === 'start'
    if (!this.enabled) return
    this.sound.play(melody(notes))
  }

  /** Says "no longer listening", after a recording that has said when to speak. */
  playEnd(): void {
    if (this.hasStarted) this.play('stop')
  }
}

/** Each note swells and fades, so that none begins or ends with a click. */
function melody(notes: number[]): Int16Array {
  const length = Math.round(NOTE_SECONDS * SAMPLE_RATE)
  return Int16Array.from({ length: notes.length * length }, (_, index) => {
    const place = index % length
    const swell = Math.sin((Math.PI * place) / length) ** 2
    const tone = Math.sin((2 * Math.PI * notes[Math.floor(index / length)]! * place) / SAMPLE_RATE)
    return tone * swell * VOLUME * 32_767
  })
}
