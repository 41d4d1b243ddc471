import { setTimeout as pause } from 'node:timers/promises'
import { inForm } from './form'
import type { Translator } from './translator'

/** So long somebody waits for a translation, and a tenth of the time that they spoke: then they get what they said. */
const PATIENCE_MS = 8000

/** One dictation that is typed in another language than it was spoken in. */
export class Interpretation {
  /** By what was said: most sentences are translated while somebody speaks, and asked for again at the end. */
  private readonly sentences = new Map<string, Promise<string>>()
  private newest = ''
  private isAhead = false
  private isOver = false

  constructor(
    private readonly translator: Translator,
    readonly to: string,
    readonly words: string[] = [],
  ) {}

  /** Translates what was said so far, as long as nothing newer comes. */
  async ahead(text: string, from: string): Promise<void> {
    this.newest = text
    if (this.isAhead || from === this.to) return
    this.isAhead = true
    let done = ''
    while (this.newest !== done) {
      done = this.newest
      const isNewest = () => this.newest === done
      await this.written(done, from, isNewest).catch(() => {})
    }
    this.isAhead = false
  }

  /** The whole text; null when it can't be translated. */
  async finish(text: string, from: string, spokenMs: number): Promise<string | null> {
    this.newest = ''
    if (!this.translator.expect(from, this.to)) return null
    const late = pause(PATIENCE_MS + spokenMs / 10, null, { ref: false }).then((nothing) => {
      this.stop()
      return nothing
    })
    try {
      return await Promise.race([this.written(text, from), late])
    } catch (error) {
      console.error(`A dictation stays as it was said: ${(error as Error).message}`)
      return null
    }
  }

  /** Nobody waits for it any more. */
  stop(): void {
    this.isOver = true
  }

  private written(text: string, from: string, isWanted = () => true): Promise<string> {
    return inForm(text, this, async (sentence) => {
      if (this.isOver || !isWanted()) throw new Error('nobody waits for it')
      const said = this.sentences.get(sentence) ?? this.translator.translate(sentence, from, this.to)
      this.sentences.set(sentence, said)
      // A model may arrive meanwhile.
      said.catch(() => this.sentences.delete(sentence))
      return said
    })
  }
}
