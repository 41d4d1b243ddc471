import { Readable } from 'node:stream'
import { Refusal } from '../refusal'
import { Worker } from '../worker'
import { sentencesOf } from './sentences'
import type { Voice } from './voices'

/** The argument with which this program becomes a speaking process. */
export const SPEAK = '--speak'

export interface Sentence extends Pick<Voice, 'library' | 'speaker'> {
  text: string
}

/** Where a word stands in its text, and when it is heard. */
export interface SpokenWord {
  start: number
  end: number
  fromMs: number
  toMs: number
}

export interface Said {
  mp3: Uint8Array
  ms: number
  words: SpokenWord[]
}

/** Speeches that are kept: a player asks for the sound, then for the words, and again when the person goes back. */
const KEPT = 64

/** From text to sound: the one place that knows how something is read aloud. */
export class Speaker {
  private readonly mouth = new Worker<Sentence, Said>(
    SPEAK,
    () => new Refusal('provider_error', 'Reading aloud stopped unexpectedly'),
  )
  private readonly speeches = new Map<string, Speech>()

  /** Loads the libraries before anybody listens. */
  warm(): void {
    this.mouth.start()
  }

  /** The same words in the same voice are spoken once. */
  speech(text: string, voice: Voice): Speech {
    const key = `${voice.id} ${text}`
    const known = this.speeches.get(key)
    this.speeches.delete(key)
    const speech = known && !known.failed ? known : new Speech(text, voice, (it) => this.mouth.ask(it))
    this.speeches.set(key, speech)
    const [oldest] = this.speeches.keys()
    if (this.speeches.size > KEPT) this.speeches.delete(oldest!)
    return speech
  }

  close(): void {
    this.mouth.close()
  }
}

/** A text in one voice. Its MP3 can be heard from the beginning while the rest is still being spoken. */
export class Speech {
  private readonly pieces: Uint8Array[] = []
  private readonly words: SpokenWord[] = []
  private ms = 0
  private ended = false
  private wake = () => {}
  private more = this.nextPiece()
  private readonly done: Promise<void>
  failed = false

  constructor(
    private readonly text: string,
    private readonly voice: Voice,
    private readonly say: (sentence: Sentence) => Promise<Said>,
  ) {
    this.done = this.speak().finally(() => {
      this.ended = true
      this.wake()
    })
    this.done.catch(() => {
      this.failed = true
    })
  }

  /** Its length in bytes, once everything is said. */
  get size(): number | null {
    return this.ended ? this.pieces.reduce((sum, { length }) => sum + length, 0) : null
  }

  /** Answers when the first sound is there, and throws when none will come. */
  async sound(): Promise<Readable> {
    if (this.pieces.length === 0) await Promise.race([this.more, this.done])
    return Readable.from(this.heard(), { objectMode: false })
  }

  async whole(): Promise<Buffer> {
    await this.done
    return Buffer.concat(this.pieces)
  }

  async timings(): Promise<{ durationMs: number; words: SpokenWord[] }> {
    await this.done
    return { durationMs: Math.round(this.ms), words: this.words }
  }

  private async *heard(): AsyncGenerator<Uint8Array> {
    for (let at = 0; ; ) {
      const { more } = this
      if (at < this.pieces.length) yield this.pieces[at++]!
      else if (this.ended) return void (await this.done)
      else await more
    }
  }

  private nextPiece(): Promise<void> {
    return new Promise((resolve) => {
      this.wake = resolve
    })
  }

  private async speak(): Promise<void> {
    const { library, speaker } = this.voice
    for (const { start, end } of sentencesOf(this.text)) {
      const { mp3, ms, words } = await this.say({ text: this.text.slice(start, end), library, speaker })
      for (const word of words) this.words.push(moved(word, start, this.ms))
      this.pieces.push(mp3)
      this.ms += ms
      this.wake()
      this.more = this.nextPiece()
    }
  }
}

const moved = ({ start, end, fromMs, toMs }: SpokenWord, characters: number, ms: number): SpokenWord => ({
  start: start + characters,
  end: end + characters,
  fromMs: Math.round(fromMs + ms),
  toMs: Math.round(toMs + ms),
})
