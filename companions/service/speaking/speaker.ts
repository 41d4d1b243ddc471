import { Readable } from 'node:stream'
import { Refusal } from '../refusal'
import { Worker } from '../worker'
import type { Said, SpokenWord } from './library'
import type { NaturalVoices } from './natural'
import { type Piece, piecesOf, sentencesOf } from './sentences'
import { speakingTurns, type Turn } from './turns'
import type { Voice } from './voices'

/** The argument with which this program becomes a speaking process. */
export const SPEAK = '--speak'

export interface Sentence {
  library: 'flite' | 'espeak'
  speaker: string
  text: string
}

export interface Timings {
  durationMs: number
  words: SpokenWord[]
  /** Somebody waited for its first sound, so that it began with a short piece. */
  isHurried: boolean
}

/** A text that is to be read. */
export interface Script {
  id: string
  text: string
  /** The id of what comes before it. */
  after?: string | null
  /** How it was said before: the times of its words hold only for that. */
  isHurried?: boolean
  /** Hears when its words are heard, once all of them are said. */
  onSaid?: (timings: Timings) => void
}

/** Speeches that are kept: a player asks for the sound, then for the words, and again when the person goes back. */
const KEPT = 64

/** From text to sound: the one place that knows how something is read aloud. */
export class Speaker {
  private readonly mouth = new Worker<Sentence, Said>(
    SPEAK,
    () => new Refusal('provider_error', 'Reading aloud stopped unexpectedly'),
  )
  private readonly turns = speakingTurns()
  private readonly speeches = new Map<string, Speech>()
  private runs = 1
  private downloads = 0

  constructor(private readonly natural: Pick<NaturalVoices, 'say'>) {}

  /** Loads the libraries before anybody listens. */
  warm(): void {
    this.mouth.start()
  }

  /** For somebody who waits for it. */
  listen(script: Script, voice: Voice): Speech {
    const before = script.after ? this.speeches.get(keyOf(script.after, voice)) : undefined
    const isAhead = before !== undefined && before.turn.run === this.runs
    const speech = this.speech(script, voice, !isAhead)
    // Whoever goes elsewhere comes before what is read ahead where they were.
    if (isAhead) speech.turn = { run: this.runs, place: before.turn.place + 1 }
    else if (speech.turn.run !== this.runs) speech.turn = { run: ++this.runs, place: 0 }
    return speech
  }

  /** For a download, which has time. */
  keep(script: Script, voice: Voice): Speech {
    return this.speech(script, voice, false)
  }

  close(): void {
    this.mouth.close()
  }

  /** The same script in the same voice is spoken once. */
  private speech(script: Script, voice: Voice, waits: boolean): Speech {
    const key = keyOf(script.id, voice)
    const known = this.speeches.get(key)
    this.speeches.delete(key)
    const speech =
      known && !known.failed
        ? known
        : new Speech(script, voice, script.isHurried ?? waits, { run: 0, place: ++this.downloads }, this.say)
    this.speeches.set(key, speech)
    const [oldest] = this.speeches.keys()
    if (this.speeches.size > KEPT) this.speeches.delete(oldest!)
    return speech
  }

  private readonly say: Say = async (text, goesOn, voice, turnOf) => {
    const { natural, plain } = voice
    try {
      if (natural) return await this.natural.say(text, goesOn, natural, turnOf)
    } catch (error) {
      if (!plain) throw error
    }
    return this.turns.take(turnOf, () => this.mouth.ask({ text, ...plain! }))
  }
}

/** `goesOn`: the sentence isn't over with this text. */
type Say = (text: string, goesOn: boolean, voice: Voice, turnOf: () => Turn) => Promise<Said>

const keyOf = (id: string, voice: Voice): string => `${voice.id} ${id}`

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
    private readonly script: Script,
    private readonly voice: Voice,
    private readonly isHurried: boolean,
    public turn: Turn,
    private readonly say: Say,
  ) {
    this.done = this.speak().finally(() => {
      this.ended = true
      this.wake()
    })
    this.done.catch(() => {
      this.failed = true
    })
    this.timings()
      .then(script.onSaid)
      .catch(() => {})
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

  async timings(): Promise<Timings> {
    await this.done
    return { durationMs: Math.round(this.ms), words: this.words, isHurried: this.isHurried }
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
    const { text } = this.script
    const pieces: Iterable<Piece> = this.voice.natural ? piecesOf(text, this.isHurried) : sentencesOf(text)
    for (const { start, end, goesOn = false } of pieces) {
      const said = await this.say(text.slice(start, end), goesOn, this.voice, () => this.turn)
      for (const word of said.words) this.words.push(moved(word, start, this.ms))
      this.pieces.push(said.mp3)
      this.ms += said.ms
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
