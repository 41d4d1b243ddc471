import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { fetchedFolder } from '../models/folders.mjs'
import { MODELS } from '../models/table.mjs'
import { Refusal } from '../refusal'
import { SELDOM, Worker } from '../worker'

/** The argument with which this program becomes the process that makes voice prints. */
export const PRINT_VOICES = '--print-voices'

/** What somebody sounds like: numbers that are alike whenever the same person speaks. */
export interface VoicePrint {
  /** None where too little was said. */
  numbers: Float32Array
  /** So long they were heard. */
  spokenMs: number
}

export interface PrintOrder {
  model: string
  samples: Uint8Array
}

/** Tells voices by their sound, once a model for that is here. */
export class VoicePrints {
  private readonly model: string | null
  private readonly maker = new Worker<PrintOrder, VoicePrint>(
    PRINT_VOICES,
    () => new Refusal('provider_error', 'it ended without a word'),
    SELDOM,
  )
  private hasWorked = false
  private isUseless = false

  constructor(folder = fetchedFolder(MODELS.voicePrints)) {
    this.model = folder && join(folder, MODELS.voicePrints.files[0]!.name)
  }

  /** Null where voices can't be told apart. */
  async of(samples: Uint8Array): Promise<VoicePrint | null> {
    const { model } = this
    if (!model || this.isUseless || !existsSync(model)) return null
    try {
      const print = await this.maker.ask({ model, samples })
      this.hasWorked = true
      return print
    } catch (error) {
      // One that can't even begin would fail each time; anything else may have been bad luck.
      if (!this.hasWorked && !this.isUseless) {
        this.isUseless = true
        console.error(
          `${model} can’t be used (${(error as Error).message}), so that voices aren’t told apart`,
        )
      }
      return null
    }
  }

  close(): void {
    this.isUseless = true
    this.maker.close()
  }
}
