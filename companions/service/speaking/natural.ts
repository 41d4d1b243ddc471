import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { countWords } from '@ravvel/contract/words'
import { wordsIn } from '../answers/sentences'
import { fetchedFolder } from '../models/folders.mjs'
import { MODELS } from '../models/table.mjs'
import { Refusal } from '../refusal'
import type { Recogniser } from '../speech/recogniser'
import { SELDOM, Worker } from '../worker'
import { type Manner, TALK, type Utterance, type Uttered } from './model'
import { speakingTurns, type Turn } from './turns'

/** A text in which a voice says who it is. */
export interface Sample {
  id: string
  text: string
  manner: Manner
}

/** The model may arrive at any time. */
const LOOK_MS = 2000
/** So often in a row it may end without a word. */
const MOST_ENDS = 3

/** Beside the model: that it has proved itself on this computer, and how many words each voice says in a minute. */
const PROOF = 'proved.json'
type Pace = Record<string, number>

/** What it says for that. */
const SENTENCE = 'The children went down to the beach in the morning, and looked for shells.'
const ENGLISH: Manner = { language: 'en', speaker: 0, guide: null }
/** The share of its words that our own ears must understand. */
const UNDERSTOOD = 0.75
/** The longest that a second of speech may take, at the best of several times. */
const SLOWEST = 1 / 3
const TRIES = 3

/** Voices that sound like people, once their model is here and has shown what it can do. */
export class NaturalVoices {
  /** Null as long as none of them speaks. */
  pace: Pace | null = null
  private readonly model = new Worker<Utterance, Uttered>(
    TALK,
    () => new Refusal('provider_error', 'their model ended without a word'),
    SELDOM,
  )
  private readonly turns = speakingTurns()
  private ends = 0
  private isClosed = false
  private looking: NodeJS.Timeout | undefined

  constructor(
    private readonly recogniser: Pick<Recogniser, 'understand'>,
    private readonly samples: Sample[],
    private readonly folder = fetchedFolder(MODELS.voices),
  ) {
    this.look()
  }

  /** Loads the model before anybody listens. */
  warm(): void {
    if (this.pace) this.say('Yes.', false, ENGLISH, () => ({ run: 0, place: 0 })).catch(() => {})
  }

  say(text: string, goesOn: boolean, manner: Manner, turnOf: () => Turn): Promise<Uttered> {
    const utterance = { ...manner, text, goesOn }
    return this.turns.take(turnOf, () => this.ask(utterance).catch(() => this.ask(utterance)))
  }

  close(): void {
    this.isClosed = true
    this.pace = null
    clearTimeout(this.looking)
    this.model.close()
  }

  private look(): void {
    if (!this.folder) return
    if (existsSync(this.folder)) void this.begin(this.folder)
    else this.looking = setTimeout(() => this.look(), LOOK_MS).unref()
  }

  private async begin(folder: string): Promise<void> {
    try {
      this.pace = proofIn(folder) ?? (await this.prove(folder))
    } catch (error) {
      this.giveUp(error)
    }
  }

  /** Nobody knows how a model speaks that this computer has never heard, nor how fast. */
  private async prove(folder: string): Promise<Pace> {
    let slowness = Number.POSITIVE_INFINITY
    for (let tries = 0; tries < TRIES && slowness > SLOWEST; tries++) {
      const { heard, tookMs } = await this.ask({ ...ENGLISH, text: SENTENCE, goesOn: false })
      if (tries === 0) await this.expectUnderstood(heard)
      slowness = Math.min(slowness, tookMs / (heard.length / 16))
    }
    if (slowness > SLOWEST) throw new Error(`they take ${slowness.toFixed(1)} s for a second of speech`)
    const pace: Pace = {}
    for (const { id, text, manner } of this.samples) {
      const { ms } = await this.ask({ ...manner, text, goesOn: false, isDraft: true })
      pace[id] = Math.round(countWords(text) / (ms / 60_000))
    }
    try {
      writeFileSync(join(folder, PROOF), JSON.stringify(pace))
    } catch {
      // It proves itself again at the next start.
    }
    return pace
  }

  private async expectUnderstood({ buffer, byteOffset, byteLength }: Int16Array): Promise<void> {
    const samples = Buffer.from(buffer, byteOffset, byteLength)
    const phrases = await this.recogniser.understand(samples, { language: 'en' })
    const text = phrases.map((phrase) => phrase.text).join(' ')
    const words = wordsIn(text)
    const understood = wordsIn(SENTENCE).filter((word) => words.includes(word))
    if (understood.length < UNDERSTOOD * wordsIn(SENTENCE).length)
      throw new Error(`“${SENTENCE}” is heard as “${text}”`)
  }

  private async ask(utterance: Omit<Utterance, 'folder'>): Promise<Uttered> {
    if (this.isClosed) throw new Refusal('provider_error', 'The service is closing')
    try {
      const said = await this.model.ask({ folder: this.folder!, ...utterance })
      this.ends = 0
      return said
    } catch (error) {
      if (++this.ends === MOST_ENDS) this.giveUp(error)
      throw error
    }
  }

  /** The next start tries again. */
  private giveUp(error: unknown): void {
    if (this.isClosed) return
    const why = error instanceof Error ? error.message : String(error)
    console.error(`The natural voices aren’t used (${why}): everything is read in the simpler ones`)
    this.close()
  }
}

function proofIn(folder: string): Pace | null {
  try {
    return JSON.parse(readFileSync(join(folder, PROOF), 'utf8'))
  } catch {
    return null
  }
}
