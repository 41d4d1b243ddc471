import { Refusal } from '../refusal'
import { SELDOM, Worker } from '../worker'
import { Directions } from './directions'
import { TRADITIONAL } from './languages'

/** The argument with which this program becomes the translating process. */
export const TRANSLATE = '--translate'

export interface Order {
  /** Nothing, when the models shall only be loaded. */
  sentence: string
  /** The folders of the models that it goes through. */
  models: string[]
  /** Chinese comes and goes in signs of its own, and models know the simplified ones alone. */
  simplify: boolean
  complicate: boolean
}

/** From one language to another: the one place that knows how something is translated. */
export class Translator {
  private readonly interpreter = new Worker<Order, string>(
    TRANSLATE,
    () => new Refusal('provider_error', 'it ended without a word'),
    SELDOM,
  )

  constructor(private readonly directions = new Directions()) {}

  /** Whether it can do that by now. What is missing is fetched. */
  expect(from: string, to: string): boolean {
    if (this.directions.between(from, to)) return true
    this.directions.fetch(from, to)
    return false
  }

  /** Loads what is here, before anybody waits for it. */
  warm(from: string, to: string): void {
    if (from !== to) this.translate('', from, to).catch(() => {})
  }

  /** One sentence. */
  async translate(sentence: string, from: string, to: string): Promise<string> {
    const models = this.directions.between(from, to)
    if (!models) throw new Error('a model is missing')
    const [simplify, complicate] = [from === TRADITIONAL, to === TRADITIONAL]
    return this.interpreter.ask({ sentence, models, simplify, complicate })
  }

  close(): void {
    this.interpreter.close()
  }
}
