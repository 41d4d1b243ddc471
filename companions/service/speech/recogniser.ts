import { Refusal, refuse } from '../refusal'
import type { Heard, Listening, Phrase } from './ear'
import { Engine } from './engine'
import type { Speaker } from './language'
import { Listeners } from './listeners'
import { codeOf, languagesOf, type Model, modelIn } from './model'

const ENGLISH = ['en']
/** A recording that ended the engine twice is heard without it. */
const TRIES = 2

/**
 * From sound to text: the one place that knows how speech is understood. A model in the given folder hears many
 * languages; until one lies there, or if it can't be used, PocketSphinx hears English.
 */
export class Recogniser {
  private readonly listeners = new Listeners()
  private model: Model | null = null
  private engine: Engine | null = null
  private useless = false
  private closed = false

  constructor(private readonly folder = process.env.RAVVEL_SPEECH_MODEL) {}

  /** What can be heard at the moment. */
  get languages(): string[] {
    const model = this.findModel()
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
    if (!this.running()) this.listeners.warm()
  }

  listen(onHeard: (heard: Heard) => void = () => {}, speaker: Speaker = {}): Listening {
    const engine = this.running()
    if (!engine) return this.listeners.listen(onHeard)
    const kept: Uint8Array[] = []
    const listening = engine.listen(onHeard, speaker)
    let said: Promise<Phrase[]> | undefined
    return {
      hear: (samples) => {
        if (said) return
        kept.push(samples)
        listening.hear(samples)
      },
      finish: () => {
        said ??= listening.finish().catch(() => this.understand(Buffer.concat(kept), speaker))
        return said
      },
      stop: () => listening.stop(),
    }
  }

  /** Understands a whole recording. */
  async understand(samples: Buffer, speaker: Speaker = {}): Promise<Phrase[]> {
    for (let tries = 0; tries < TRIES; tries++) {
      const engine = this.running()
      if (!engine) break
      try {
        return await engine.understand(samples, speaker)
      } catch {
        // The engine has said why it ended.
      }
    }
    if (this.closed) throw new Refusal('provider_error', 'The service is closing')
    if (speaker.language && codeOf(speaker.language) !== 'en')
      refuse('provider_error', 'Speech recognition stopped unexpectedly')
    return this.listeners.understand(samples)
  }

  close(): void {
    this.closed = true
    this.engine?.close()
    this.listeners.close()
  }

  /** The model may arrive while the service runs. */
  private findModel(): Model | null {
    if (!this.model && this.folder) this.model = modelIn(this.folder)
    return this.useless ? null : this.model
  }

  private running(): Engine | null {
    const model = this.findModel()
    if (!model || this.closed) return null
    if (this.engine && !this.engine.ended) return this.engine
    this.engine = new Engine(model, (wasReady, why) => {
      if (this.closed) return
      // One that can't even begin would fail each time; anything else may have been bad luck.
      this.useless ||= !wasReady
      console.error(
        wasReady
          ? 'The speech model stopped unexpectedly, and is loaded again'
          : `The speech model in ${this.folder} can’t be used (${why}), so only English is understood`,
      )
    })
    return this.engine
  }
}
