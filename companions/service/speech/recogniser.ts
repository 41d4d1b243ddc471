import { dirname } from 'node:path'
import { fetchedFolder } from '../models/folders.mjs'
import { MODELS } from '../models/table.mjs'
import { Refusal, refuse } from '../refusal'
import { Engine } from './engine'
import type { Speaker } from './language'
import { codeOf, languagesOf, type Model, modelIn, smallModel } from './model'
import type { Heard, Listening, Phrase } from './phrases'

const ENGLISH = ['en']
/** A recording that ended an engine twice is heard without it. */
const TRIES = 2

/**
 * From sound to text: the one place that knows how speech is understood. A model in the given folder hears many
 * languages; until one lies there, or if it can't be used, the small one hears English.
 */
export class Recogniser {
  private readonly large: Hearer
  private readonly small = new Hearer(smallModel, 'so that nothing is understood')
  private closed = false

  constructor(folder = process.env.RAVVEL_SPEECH_MODEL ?? fetchedFolder(MODELS.speech)) {
    this.large = new Hearer(
      () => (folder ? modelIn(folder) : null),
      'so that only English is understood',
      true,
    )
  }

  /** What can be heard at the moment. */
  get languages(): string[] {
    const { model } = this.large
    return model ? languagesOf(model) : ENGLISH
  }

  expect({ language }: Speaker): void {
    const { languages } = this
    if (!language || languages.includes(codeOf(language))) return
    const names = new Intl.DisplayNames('en', { type: 'language' })
    const list = new Intl.ListFormat('en').format(languages.map((code) => names.of(code)!))
    refuse('not_configured', `Only ${list} can be understood here`)
  }

  /** Loads the model before anybody speaks. */
  warm(): void {
    this.engineFor({})
  }

  listen(onHeard: (heard: Heard) => void = () => {}, speaker: Speaker = {}): Listening {
    const kept: Uint8Array[] = []
    let engine = this.engineFor(speaker)
    let listening = engine?.listen(onHeard, speaker)
    const changeEngine = () => {
      listening?.stop()
      engine = this.engineFor(speaker)
      listening = engine?.listen(onHeard, speaker)
      for (const samples of kept) listening?.hear(samples)
    }
    let said: Promise<Phrase[]> | undefined
    const givenUp = new AbortController()
    const again = () => this.understand(Buffer.concat(kept), speaker, givenUp.signal)
    return {
      hear: (samples) => {
        if (said) return
        kept.push(samples)
        if (engine?.isSlow && this.engineFor(speaker) !== engine) changeEngine()
        else listening?.hear(samples)
      },
      finish: () => {
        said ??= listening ? listening.finish().catch(again) : again()
        return said
      },
      stop: () => {
        givenUp.abort()
        listening?.stop()
      },
    }
  }

  /** Understands a whole recording, as long as somebody waits for it. */
  async understand(samples: Buffer, speaker: Speaker = {}, signal?: AbortSignal): Promise<Phrase[]> {
    for (const hearer of this.hearersFor(speaker)) {
      for (let tries = 0; tries < TRIES; tries++) {
        signal?.throwIfAborted()
        try {
          const said = await hearer.engine?.understand(samples, speaker, signal)
          if (said) return said
        } catch {
          // The engine has said why it ended.
        }
      }
    }
    if (this.closed) throw new Refusal('provider_error', 'The service is closing')
    if (!this.large.model && !this.small.model) refuse('not_configured', MISSING)
    return refuse('provider_error', 'Speech recognition stopped unexpectedly')
  }

  close(): void {
    this.closed = true
    this.large.close()
    this.small.close()
  }

  private hearersFor({ language, locale }: Speaker): Hearer[] {
    const isEnglish = codeOf(language ?? locale ?? 'en') === 'en'
    if (language && !isEnglish) return [this.large]
    // A computer in English may belong to somebody who speaks German.
    const isSure = isEnglish && (language !== undefined || this.large.heard === 'en')
    return isSure && this.large.isSlow ? [this.small, this.large] : [this.large, this.small]
  }

  private engineFor(speaker: Speaker): Engine | null {
    for (const { engine } of this.hearersFor(speaker)) if (engine) return engine
    return null
  }
}

const MISSING = 'Speech can’t be understood here yet: “npm start” fetches the model that it takes'

/** A model that may arrive while the service runs, and the engine that hears with it. */
class Hearer {
  private found: Model | null = null
  private running: Engine | null = null
  private useless = false
  private closed = false

  constructor(
    private readonly find: () => Model | null,
    /** What follows when it can't be used. */
    private readonly loss: string,
    /** There is another one to fall back on. */
    private readonly isExtra = false,
  ) {}

  get model(): Model | null {
    this.found ??= this.find()
    return this.useless ? null : this.found
  }

  /** On this computer, its model takes longer than people do to speak. */
  get isSlow(): boolean {
    return this.running?.isSlow ?? false
  }

  get heard(): string | undefined {
    return this.running?.heard
  }

  /** Starts when it is asked for, and again after it ended. */
  get engine(): Engine | null {
    const { model } = this
    if (!model || this.closed) return null
    if (this.running && !this.running.ended) return this.running
    this.running = new Engine(model, (wasReady, why) => {
      if (this.closed) return
      // One that can't even begin would fail each time; anything else may have been bad luck. The last one gets a chance.
      this.useless ||= !wasReady && this.isExtra
      console.error(
        wasReady
          ? 'The speech model stopped unexpectedly, and is loaded again'
          : `The speech model in ${dirname(model.tokens)} can’t be used (${why}), ${this.loss}`,
      )
    })
    return this.running
  }

  close(): void {
    this.closed = true
    this.running?.close()
  }
}
