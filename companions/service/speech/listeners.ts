import { type ChildProcess, fork } from 'node:child_process'
import { Refusal } from '../refusal'
import { followedBy, type Heard, type Listening, type Phrase } from './ear'
import type { Order, Report } from './listener'
import { cutAtPauses } from './pauses'

/** The argument with which this program becomes a listening process. */
export const LISTEN = '--listen'

/** Idle processes that stay, each with the model in its memory. */
const READY = 2
/** Recordings that are complete leave room for the people who are speaking. */
const AT_ONCE = 3

/** English as PocketSphinx hears it, in processes that take one recording at a time. */
export class Listeners {
  private idle: Listener[] = []
  private readonly all = new Set<Listener>()
  private running = 0
  private readonly waiting: (() => void)[] = []

  /** Loads the model before anybody speaks. */
  warm(): void {
    if (this.all.size === 0) this.idle.push(this.open())
  }

  listen(onHeard: (heard: Heard) => void = () => {}): Listening {
    const listener = this.take()
    listener.onHeard = onHeard
    // Whatever the process reports before it has answered is about this recording: nobody else may have it yet.
    let said: Promise<Phrase[]> | undefined
    const finish = () => {
      said ??= listener.ask('finish').finally(() => this.release(listener))
      return said
    }
    return {
      hear: (samples) => {
        if (!said) listener.tell(samples)
      },
      finish,
      stop: () => void finish().catch(() => {}),
    }
  }

  /** Understands a whole recording, several phrases at once. A long silence before the first is a phrase too. */
  async understand(samples: Buffer): Promise<Phrase[]> {
    const pieces = cutAtPauses(samples)
    const said = await Promise.all(
      pieces.map(async ({ samples, pauseMs, soundMs }) => {
        const phrases = (await this.inTurn(() => this.read(samples))).map((phrase) => later(phrase, soundMs))
        return phrases.length > 0 ? followedBy(pauseMs, phrases) : [{ text: '', pauseMs }]
      }),
    )
    return said.flat()
  }

  close(): void {
    for (const listener of this.all) listener.close()
  }

  private async read(samples: Buffer): Promise<Phrase[]> {
    const listener = this.take()
    try {
      return await listener.ask({ whole: samples })
    } finally {
      this.release(listener)
    }
  }

  private take(): Listener {
    return this.idle.pop() ?? this.open()
  }

  private release(listener: Listener): void {
    listener.onHeard = () => {}
    if (this.idle.length < READY && !listener.ended) this.idle.push(listener)
    else listener.close()
  }

  private async inTurn<T>(work: () => Promise<T>): Promise<T> {
    if (this.running >= AT_ONCE) await new Promise<void>((resolve) => this.waiting.push(resolve))
    this.running++
    try {
      return await work()
    } finally {
      this.running--
      this.waiting.shift()?.()
    }
  }

  private open(): Listener {
    const listener = new Listener(() => {
      this.all.delete(listener)
      this.idle = this.idle.filter((it) => it !== listener)
    })
    this.all.add(listener)
    return listener
  }
}

const later = ({ startMs = 0, endMs = 0, ...phrase }: Phrase, ms: number): Phrase => ({
  ...phrase,
  startMs: startMs + ms,
  endMs: endMs + ms,
})

/** A listening process. What it is told before its model is loaded waits for it. */
class Listener {
  onHeard: (heard: Heard) => void = () => {}
  ended = false
  private readonly process: ChildProcess
  private answer: { resolve(phrases: Phrase[]): void; reject(error: Error): void } | null = null
  private failure = new Refusal('provider_error', 'Speech recognition stopped unexpectedly')

  constructor(onEnd: () => void) {
    this.process = fork(__filename, [LISTEN], { serialization: 'advanced' })
    this.process.on('message', (report: Report) => {
      if ('heard' in report) this.onHeard(report.heard)
      else if ('said' in report) this.answer?.resolve(report.said)
      else {
        this.failure = unable(report.unable)
        this.close()
      }
    })
    this.process.on('error', () => this.close())
    this.process.on('exit', () => {
      this.ended = true
      onEnd()
      this.answer?.reject(this.failure)
    })
  }

  tell(order: Order): void {
    if (this.process.connected) this.process.send(order, () => {})
  }

  /** Gives an order that is answered with what was said. */
  ask(order: Order): Promise<Phrase[]> {
    return new Promise((resolve, reject) => {
      if (this.ended) return reject(this.failure)
      this.answer = { resolve, reject }
      this.tell(order)
    })
  }

  /** Until it is gone it could still be handed a recording, which it would take with it. */
  close(): void {
    this.ended = true
    this.process.kill()
  }
}

const unable = (why: string) =>
  new Refusal(
    'not_configured',
    `Speech can’t be understood here: ${why}. Install Debian’s packages pocketsphinx and pocketsphinx-en-us.`,
  )
