import type { SpeakerEmbeddingExtractor } from 'sherpa-onnx-node'
import { work } from '../worker'
import { waveOf } from './audio'
import { BYTES_PER_MS, loudnessOf, speechIn } from './pauses'
import type { PrintOrder, VoicePrint } from './voice-prints'

/** A model wants more than a click. */
const LEAST_MS = 200

/** Makes voice prints with one model. It blocks while it does. */
export class VoicePrinter {
  private constructor(private readonly model: SpeakerEmbeddingExtractor) {}

  static async load(model: string): Promise<VoicePrinter> {
    const { default: engine } = await import('sherpa-onnx-node')
    return new VoicePrinter(new engine.SpeakerEmbeddingExtractor({ model, numThreads: 1 }))
  }

  /** Silence sounds alike, whoever is silent. */
  print(samples: Buffer): VoicePrint {
    const parts = speechIn(loudnessOf(samples)).map(({ fromMs, toMs }) =>
      samples.subarray(fromMs * BYTES_PER_MS, toMs * BYTES_PER_MS),
    )
    const speech = Buffer.concat(parts)
    const stream = this.model.createStream()
    stream.acceptWaveform(waveOf(speech))
    stream.inputFinished()
    const spokenMs = speech.length / BYTES_PER_MS
    return { numbers: spokenMs < LEAST_MS ? new Float32Array() : this.model.compute(stream, false), spokenMs }
  }
}

/** The life of the process that does so. */
export function printVoices(): void {
  let printer: Promise<VoicePrinter> | undefined
  work<PrintOrder, VoicePrint>(async ({ model, samples }) => {
    printer ??= VoicePrinter.load(model)
    return (await printer).print(Buffer.from(samples))
  })
}
