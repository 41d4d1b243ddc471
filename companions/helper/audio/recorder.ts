/*
 * Records a dictation into a WAV file and, when wanted, writes its pieces beside it. Each fragment
 * from the microphone goes to the file, the meter and the segmenter, and about every tenth of a
 * second a level is told, with the samples if they are to be streamed. A recording ends by stop,
 * by cancel or by itself. Stop and a recording that ends by itself share the same finish, whose
 * result is an answer in one case and a message in the other.
 */
import { mkdirSync, rmSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import type { HelperCommands, HelperFields, HelperRecording } from '@ravvel/contract/helper'
import { SAMPLE_RATE, SpeechMeter } from '@ravvel/contract/speech'
import { Refusal, requiredText, type Say } from '../lines'
import { FRAGMENT_MS, type Sound } from '../system'
import { Microphone } from './microphone'
import { Segmenter } from './segments'
import { bytesOf, isDiskFull, WavFile, writeWav } from './wav'

const REPORT_SAMPLES = SAMPLE_RATE / 10

type Wanted = HelperFields<'startRecording'>

interface Deps {
  sound: Sound
  say: Say
  /** The microphone that the person chose, or null for the system's own choice. */
  chosenDevice(): string | null
  /** Plays the sound that says "speak now". */
  startCue(): void
  /** Plays the sound that says that nothing is recorded any more. */
  endCue(): void
}

/** Records dictations, one at a time. */
export class Recorder {
  private current: Recording | null = null

  constructor(private readonly deps: Deps) {}

  async start(wanted: Wanted): Promise<HelperCommands['startRecording']['answer']> {
    if (this.current) throw new Refusal('alreadyRecording', 'a recording is running')
    const recording = newRecording(wanted, this.deps, () => {
      if (this.current === recording) this.current = null
    })
    // Set before sound is awaited, so that stop and cancel reach a recording whose microphone is
    // still opening.
    this.current = recording
    await recording.started
    return { streamEncoding: 'pcm16' }
  }

  stop(tailMs: number): Promise<HelperRecording> {
    return this.take().stop(tailMs)
  }

  cancel(): Promise<void> {
    return this.take().cancel()
  }

  /** Leaves a playable file behind when the process has to go. */
  close(): void {
    this.current?.close()
  }

  private take(): Recording {
    const { current } = this
    if (!current) throw new Refusal('notRecording', 'no recording is running')
    // Cleared before the recording has ended, so a second stop is refused and a new recording can
    // start during the tail of this one.
    this.current = null
    return current
  }
}

function newRecording(...args: ConstructorParameters<typeof Recording>): Recording {
  try {
    return new Recording(...args)
  } catch (error) {
    // Only a full disk becomes a refusal of its own; other errors pass unchanged.
    throw isDiskFull(error) ? new Refusal('diskFull', 'there is no room for the recording') : error
  }
}

class Recording {
  /** Resolves when sound comes in, or when the person has stopped before any did. */
  readonly started: Promise<void>

  private readonly microphone: Microphone
  private readonly file: WavFile
  private readonly meter = new SpeechMeter()
  private readonly segments: SegmentFiles | null
  private readonly maxSamples: number
  private readonly startedAt = performance.now()
  private samples = 0
  private unreported: Int16Array[] = []
  private unreportedSamples = 0
  /**
   * Set during the tail: samples are still taken, but the recording can no longer end by itself.
   */
  private isStopping = false
  /**
   * The file is closed, and samples that still arrive are dropped.
   */
  private isOver = false
  private giveUpWaiting!: () => void

  constructor(
    private readonly wanted: Wanted,
    private readonly deps: Deps,
    private readonly ended: () => void,
  ) {
    const path = requiredText(wanted, 'path')
    const { maxSeconds = Number.POSITIVE_INFINITY, segments, sourceFile, pace } = wanted
    this.maxSamples = maxSeconds * SAMPLE_RATE
    this.segments = segments ? new SegmentFiles(segments, deps.say) : null
    mkdirSync(dirname(path), { recursive: true })
    // A microphone that opens for a file that can't be written would stay open.
    this.file = new WavFile(path)
    this.microphone = new Microphone(
      deps.sound,
      { device: deps.chosenDevice(), orAnother: true, sourceFile, pace },
      { samples: (samples) => this.hear(samples), lost: () => this.stopByItself('deviceLost') },
    )
    const left = new Promise<void>((resolve) => {
      this.giveUpWaiting = resolve
    })
    this.started = Promise.race([this.microphone.heard, left])
    // Closing a microphone before any sound rejects this promise too. Without the check, a stop
    // that came so early would be taken for a failure and its file deleted.
    this.microphone.heard.catch(() => {
      if (this.isStopping || this.isOver) return
      ended()
      void this.cancel()
    })
  }

  async stop(tailMs: number): Promise<HelperRecording> {
    // Comes first, so that a lost device or the longest duration, reached during the tail, doesn't
    // finish the recording a second time.
    this.isStopping = true
    this.giveUpWaiting()
    // What is said in the tail's last moment arrives one fragment later.
    if (tailMs > 0) await pause(tailMs + FRAGMENT_MS)
    // Resolves once everything heard has been delivered, so the result below counts it.
    await this.microphone.stop()
    return this.finish('stopped')
  }

  async cancel(): Promise<void> {
    this.giveUpWaiting()
    // Closed before the microphone, so that the last samples it delivers are dropped and not
    // written to a closed file.
    this.close()
    await this.microphone.stop()
    rmSync(this.file.path, { force: true })
    this.segments?.remove()
  }

  close(): void {
    if (!this.isOver) this.file.close()
    this.isOver = true
  }

  private hear(heard: Int16Array): void {
    if (this.isOver) return
    // Cuts at the longest duration: with 60 s allowed and 59.95 s recorded, a fragment of 0.1 s
    // gives 0.05 s, and the recording then ends by itself. Without a limit the whole fragment
    // stays.
    const samples = heard.subarray(0, this.maxSamples - this.samples)
    // Told with the first fragment and before it is written, so it precedes any level or segment.
    if (this.samples === 0) this.ready()
    this.samples += samples.length
    try {
      this.file.write(samples)
    } catch (error) {
      console.error(error)
      this.stopByItself(isDiskFull(error) ? 'diskFull' : 'writeFailed')
      return
    }
    this.meter.hear(samples)
    this.segments?.add(samples)
    this.unreported.push(samples)
    this.unreportedSamples += samples.length
    if (this.unreportedSamples >= REPORT_SAMPLES) this.report()
    if (this.samples >= this.maxSamples) this.stopByItself('maxSeconds')
  }

  private ready(): void {
    this.deps.say('recordingReady', {
      firstSampleMs: Math.round(performance.now() - this.startedAt),
      droppedZeroMs: 0,
      isBluetooth: this.microphone.isBluetooth,
      fallback: this.microphone.isFallback,
    })
    // Plays unless it is refused outright; a missing value counts as yes.
    if (this.wanted.startCue !== false) this.deps.startCue()
  }

  private report(): void {
    // The meter is read and emptied together with the waiting samples, so a level and its frame
    // cover the same stretch. The last one, sent by finish, may be shorter.
    if (this.unreportedSamples === 0) return
    this.deps.say('level', { ...this.meter.take() })
    if (this.wanted.streamFrames) {
      const pcm16 = Buffer.concat(this.unreported.map(bytesOf)).toString('base64')
      this.deps.say('audioFrame', { encoding: 'pcm16', pcm16, samples: this.unreportedSamples })
    }
    this.unreported = []
    this.unreportedSamples = 0
  }

  /** What was said until then is kept: it reaches the application like any other recording. */
  private stopByItself(reason: HelperRecording['reason']): void {
    if (this.isOver || this.isStopping) return
    // Frees the recorder before the message goes out, so that a new recording can start in answer
    // to it.
    this.ended()
    void this.microphone.stop()
    this.deps.say('recordingStopped', this.finish(reason))
  }

  private finish(reason: HelperRecording['reason']): HelperRecording {
    // The order matters: the rest of the levels and the last pieces are told before the result,
    // and the file is closed before its length is read.
    this.report()
    this.segments?.finish()
    this.close()
    this.deps.endCue()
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
    wanted: NonNullable<Wanted['segments']>,
    private readonly say: Say,
  ) {
    this.dir = requiredText(wanted, 'dir')
    this.prefix = wanted.prefix ?? 'seg'
    this.segmenter = new Segmenter(wanted.maxSeconds)
    mkdirSync(this.dir, { recursive: true })
  }

  add(samples: Int16Array): void {
    // One fragment may complete several pieces or none.
    for (const cut of this.segmenter.add(samples)) this.write(cut, false)
  }

  finish(): void {
    for (const cut of this.segmenter.finish()) this.write(cut, true)
  }

  remove(): void {
    // Takes the whole directory with all that lies in it, so it has to belong to this recording
    // alone.
    rmSync(this.dir, { recursive: true, force: true })
  }

  private write({ startMs, samples }: { startMs: number; samples: Int16Array }, final: boolean): void {
    // Counts on even when the write fails, so the number tells the place of a piece and not how
    // many files exist.
    const index = this.written++
    const path = join(this.dir, `${this.prefix}${index}.wav`)
    try {
      writeWav(path, samples)
    } catch (error) {
      // Told all the same: the application then finds no file, and takes these words from the whole recording.
      console.error(error)
      rmSync(path, { force: true })
    }
    const seconds = samples.length / SAMPLE_RATE
    // The size of the samples alone, two bytes each, without the header of the file.
    const bytes = samples.byteLength
    this.say('segment', { index, path, final, seconds, format: 'wav', startMs, bytes })
  }
}
