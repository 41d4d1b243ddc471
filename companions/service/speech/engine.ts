import { type ChildProcess, fork } from 'node:child_process'
import { type Speaker, writesTraditional } from './language'
import { codeOf, type Model, tagFor } from './model'
import type { Heard, Listening, Phrase } from './phrases'

/** The argument with which this program becomes the engine's process. */
export const HEAR = '--hear'

export interface Beginning {
  /** The model's own tag of the language that is spoken. */
  tag?: string
  /** The language of the person's device. */
  expected: string
  traditional: boolean
  /** Somebody waits for its text so far. */
  live: boolean
  answerPauseMs?: number
}

/** What the process is told: the model to load, then what happens to each of the numbered recordings. */
export type Order = { load: Model } | RecordingOrder
export type RecordingOrder =
  { id: number; begin: Beginning } | { id: number; hear: Uint8Array } | { id: number; end: 'finish' | 'stop' }

/**
 * What it answers: that it can hear, that it can't, or that it takes longer than people do to speak; what a recording
 * says so far, or everything that was said.
 */
export type Report =
  | { ready: true }
  | { unable: string }
  | { slow: true }
  | { id: number; heard: Heard }
  | { id: number; said: Phrase[] }

/** Hears recordings in that process, with a model that is loaded. */
export interface Hearing {
  take(order: RecordingOrder): void
}

/** So long after a slow moment, it may be over. */
const SLOW_MS = 10 * 60_000

interface Waiting {
  onHeard(heard: Heard): void
  answer?: { resolve(phrases: Phrase[]): void; reject(error: Error): void }
}

/**
 * A process that hears all recordings with one model, which takes up to a gigabyte. A model that doesn't fit ends its
 * process without a word, so the service never loads one itself.
 */
export class Engine {
  ended = false
  /** The language of what it understood last. */
  heard: string | undefined
  private slowUntil = 0
  private ready = false
  private why = 'it ended without a word'
  private lastId = 0
  private readonly process: ChildProcess
  private readonly recordings = new Map<number, Waiting>()

  constructor(
    private readonly model: Model,
    /** Told before the recordings that it heard are given up. */
    private readonly onEnd: (wasReady: boolean, why: string) => void,
  ) {
    this.process = fork(__filename, [HEAR], {
      serialization: 'advanced',
      stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
    })
    this.process.on('message', (report: Report) => this.take(report))
    this.process.on('error', () => this.end())
    // Its channel closes long before a process of this size is gone.
    this.process.on('disconnect', () => this.end())
    this.tell({ load: model })
  }

  /** Whoever speaks for long would wait for their text for ever. */
  get isSlow(): boolean {
    return performance.now() < this.slowUntil
  }

  listen(onHeard: (heard: Heard) => void, speaker: Speaker, live = true): Listening {
    const id = ++this.lastId
    const recording: Waiting = { onHeard }
    this.recordings.set(id, recording)
    const tag = speaker.language && tagFor(speaker.language, this.model)
    this.tell({
      id,
      begin: {
        ...(tag && { tag }),
        expected: codeOf(speaker.locale ?? 'en'),
        traditional: writesTraditional(speaker),
        live,
        answerPauseMs: speaker.answerPauseMs,
      },
    })
    return {
      hear: (samples) => this.tell({ id, hear: samples }),
      finish: () =>
        new Promise((resolve, reject) => {
          recording.answer = { resolve, reject }
          if (this.ended) reject(new Error(this.why))
          else this.tell({ id, end: 'finish' })
        }),
      stop: () => {
        if (!this.recordings.delete(id)) return
        this.tell({ id, end: 'stop' })
        recording.answer?.reject(new Error('Nobody waits for it any more'))
      },
    }
  }

  understand(samples: Buffer, speaker: Speaker, signal?: AbortSignal): Promise<Phrase[]> {
    const listening = this.listen(() => {}, speaker, false)
    signal?.addEventListener('abort', listening.stop, { once: true })
    listening.hear(samples)
    return listening.finish()
  }

  close(): void {
    this.process.kill()
    this.end()
  }

  private tell(order: Order): void {
    if (this.process.connected) this.process.send(order, () => {})
  }

  private take(report: Report): void {
    if ('ready' in report) this.ready = true
    else if ('slow' in report) this.slowUntil = performance.now() + SLOW_MS
    else if ('unable' in report) this.why = report.unable
    else if ('heard' in report) this.recordings.get(report.id)?.onHeard(report.heard)
    else {
      this.heard = report.said[0]?.language ?? this.heard
      this.recordings.get(report.id)?.answer?.resolve(report.said)
      this.recordings.delete(report.id)
    }
  }

  private end(): void {
    if (this.ended) return
    this.ended = true
    this.onEnd(this.ready, this.why)
    for (const { answer } of this.recordings.values()) answer?.reject(new Error(this.why))
    this.recordings.clear()
  }
}
