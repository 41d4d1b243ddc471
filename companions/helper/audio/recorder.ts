import { mkdirSync, rmSync, statSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { setTimeout as sleep } from 'node:timers/promises'
import { type Fields, number, Refusal, requiredText, text } from '../lines'
import { type Capture, captureDevice, FRAGMENT_MS, type Listener, playSpeech } from './capture'
import { Segmenter } from './segments'
import { SpeechMeter } from './speech'
import { bytesOf, readSpeech, SAMPLE_RATE, WavFile } from './wav'

const REPORT_SAMPLES = SAMPLE_RATE / 10
const FIRST_SOUND_MS = 3500

interface Deps {
  say(event: string, fields: Fields): void
  /** The microphone that the person chose, or null for the system's own choice. */
  chosenDevice(): string | null
  /** Plays the sound that says "speak now". */
  startCue(): void
}

/** Records dictations, one at a time. */
export class Recorder {
  private current: Recording | null = null

  constructor(private readonly deps: Deps) {}

  get busy(): boolean {
    return this.current !== null
  }

  async start(fields: Fields): Promise<Fields> {
    if (this.current) throw new Refusal('alreadyRecording', 'a recording is running')
    const recording = new Recording(fields, this.deps, () => {
      if (this.current === recording) this.current = null
    })
    this.current = recording
    await recording.heard
    return { streamEncoding: 'pcm16' }
  }

  async stop(tailMs: number): Promise<Fields> {
    return this.take().stop(tailMs)
  }

  async cancel(): Promise<undefined> {
    await this.take().cancel()
  }

  /** Leaves a playable file behind when the process has to go. */
  close(): void {
    this.current?.close()
  }

  private take(): Recording {
    const { current } = this
    if (!current) throw new Refusal('notRecording', 'no recording is running')
    this.current = null
    return current
  }
}

class Recording {
  /** Resolves with the first sound; rejects with the refusal when none comes. */
  readonly heard: Promise<void>

  private readonly file: WavFile
  private readonly meter = new SpeechMeter()
  private readonly segments: SegmentFiles | null
  private readonly frames: boolean
  private readonly maxSamples: number
  private readonly startedAt = performance.now()
  private readonly silence: NodeJS.Timeout
  private capture: Capture
  private samples = 0
  private unreported: Int16Array[] = []
  private unreportedSamples = 0
  private fallback = false
  private over = false
  private begin!: () => void
  private refuse!: (refusal: Refusal) => void

  constructor(
    private readonly fields: Fields,
    private readonly deps: Deps,
    private readonly ended: () => void,
  ) {
    const path = requiredText(fields, 'path')
    mkdirSync(dirname(path), { recursive: true })
    this.maxSamples = (number(fields.maxSeconds) ?? Number.POSITIVE_INFINITY) * SAMPLE_RATE
    this.frames = fields.streamFrames === true
    this.segments = fields.segments ? new SegmentFiles(fields.segments as Fields, deps.say) : null
    this.heard = new Promise((resolve, reject) => {
      this.begin = resolve
      this.refuse = reject
    })
    const source = text(fields.sourceFile)
    const speech = source ? readSpeech(source) : null
    this.file = new WavFile(path)
    this.capture = speech
      ? playSpeech(speech, number(fields.pace) ?? 1, this.listener)
      : captureDevice(deps.chosenDevice(), this.listener)
    this.silence = setTimeout(() => this.fail('noInput', 'the microphone gives no sound'), FIRST_SOUND_MS)
  }

  async stop(tailMs: number): Promise<Fields> {
    this.begin()
    // What is said in the tail's last moment arrives one fragment later.
    if (tailMs > 0) await sleep(tailMs + FRAGMENT_MS)
    await this.capture.stop()
    return this.finish('stopped')
  }

  async cancel(): Promise<void> {
    this.begin()
    this.close()
    await this.capture.stop()
    rmSync(this.file.path, { force: true })
    this.segments?.remove()
  }

  close(): void {
    if (this.over) return
    this.over = true
    clearTimeout(this.silence)
    this.file.close()
  }

  private readonly listener: Listener = {
    samples: (samples) => this.hear(samples),
    ended: (device) => this.lose(device),
  }

  private hear(heard: Int16Array): void {
    if (this.over) return
    if (this.samples === 0 && this.hearsTheComputer()) {
      this.fail('noDevice', 'there is no microphone')
      return
    }
    const samples = heard.subarray(0, this.maxSamples - this.samples)
    if (this.samples === 0) this.ready()
    this.samples += samples.length
    this.file.write(samples)
    this.meter.hear(samples)
    this.segments?.add(samples)
    this.unreported.push(samples)
    this.unreportedSamples += samples.length
    if (this.unreportedSamples >= REPORT_SAMPLES) this.report()
    if (this.samples >= this.maxSamples) this.stopByItself('maxSeconds')
  }

  /** Without any microphone the sound server offers the computer's own sound as the default input. */
  private hearsTheComputer(): boolean {
    const { device } = this.capture
    return device?.endsWith('.monitor') === true && device !== this.deps.chosenDevice()
  }

  private ready(): void {
    clearTimeout(this.silence)
    this.deps.say('recordingReady', {
      firstSampleMs: Math.round(performance.now() - this.startedAt),
      droppedZeroMs: 0,
      isBluetooth: this.capture.device?.startsWith('bluez') ?? false,
      fallback: this.fallback,
    })
    if (this.fields.startCue !== false) this.deps.startCue()
    this.begin()
  }

  private report(): void {
    this.deps.say('level', { ...this.meter.take() })
    if (this.frames && this.unreportedSamples > 0) {
      const pcm16 = Buffer.concat(this.unreported.map(bytesOf)).toString('base64')
      this.deps.say('audioFrame', { encoding: 'pcm16', pcm16, samples: this.unreportedSamples })
    }
    this.unreported = []
    this.unreportedSamples = 0
  }

  /** A chosen microphone that is gone gives way to the system's; one that goes while the person speaks ends it. */
  private lose(device: string | null): void {
    if (this.over) return
    if (this.samples > 0) {
      this.stopByItself('deviceLost')
    } else if (device === null && !this.fallback && this.deps.chosenDevice()) {
      this.fallback = true
      this.capture = captureDevice(null, this.listener)
    } else {
      this.fail('noDevice', 'there is no microphone')
    }
  }

  private fail(code: string, message: string): void {
    this.refuse(new Refusal(code, message))
    this.ended()
    void this.cancel()
  }

  private stopByItself(reason: string): void {
    this.ended()
    void this.capture.stop()
    this.deps.say('recordingStopped', this.finish(reason))
  }

  private finish(reason: string): Fields {
    this.report()
    this.segments?.finish()
    this.close()
    return { path: this.file.path, seconds: this.file.seconds, speechMs: this.meter.speechMs, reason }
  }
}

/** Writes the pieces of a recording beside it while it goes on. */
class SegmentFiles {
  private readonly dir: string
  private readonly prefix: string
  private readonly segmenter: Segmenter
  private written = 0

  constructor(
    fields: Fields,
    private readonly say: Deps['say'],
  ) {
    this.dir = requiredText(fields, 'dir')
    this.prefix = text(fields.prefix) ?? 'seg'
    this.segmenter = new Segmenter(number(fields.maxSeconds))
    mkdirSync(this.dir, { recursive: true })
  }

  add(samples: Int16Array): void {
    for (const cut of this.segmenter.add(samples)) this.write(cut, false)
  }

  finish(): void {
    for (const cut of this.segmenter.finish()) this.write(cut, true)
  }

  remove(): void {
    rmSync(this.dir, { recursive: true, force: true })
  }

  private write({ startMs, samples }: { startMs: number; samples: Int16Array }, final: boolean): void {
    const index = this.written++
    const path = join(this.dir, `${this.prefix}${index}.wav`)
    const file = new WavFile(path)
    file.write(samples)
    file.close()
    const { seconds } = file
    this.say('segment', { index, path, final, seconds, format: 'wav', startMs, bytes: statSync(path).size })
  }
}
