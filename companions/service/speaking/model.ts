import { availableParallelism, constants, setPriority } from 'node:os'
import { join } from 'node:path'
import { SAMPLE_RATE } from '@ravvel/contract/speech'
import type { OfflineTts } from 'sherpa-onnx-node'
import type { Speech } from '../speech/pauses'
import { work } from '../worker'
import type { Espeak } from './espeak'
import { speechOf, wordsIn } from './heard'
import { MP3_RATE, type Said, said } from './library'

/** The argument with which this program becomes the process that speaks with the model. */
export const TALK = '--talk'

/** How the model says something. */
export interface Manner {
  language: string
  /** The model's number of the voice. */
  speaker: number
  /** Who says the same in `espeak-ng` to tell when each word is heard; null when nobody there can. */
  guide: string | null
}

export interface Utterance extends Manner {
  /** Where the model lies. */
  folder: string
  text: string
  /** The sentence isn't over after this text. */
  goesOn: boolean
  /** Only how long it is counts, not how it sounds. */
  isDraft?: boolean
}

export interface Uttered extends Said {
  /** The same sound for our own ears, at 16 kHz. */
  heard: Int16Array
  tookMs: number
}

/** How often the sound is refined: less is faster and rougher. */
const STEPS = 8
const MOST_THREADS = 4

/** So much silence is left around a piece. */
const EDGE_MS = 60
const AFTER_SENTENCE_MS = 350
const AFTER_MARK_MS = 150

/** The life of that process. A damaged model ends it without a word. */
export function talk(): void {
  // A book that is downloaded takes an hour; whoever dictates meanwhile comes first.
  setPriority(constants.priority.PRIORITY_BELOW_NORMAL)
  let voice: Promise<Voice> | undefined
  work<Utterance, Uttered>(async (utterance) => {
    voice ??= Voice.load(utterance.folder)
    return (await voice).say(utterance)
  })
}

class Voice {
  private constructor(
    private readonly model: OfflineTts,
    private readonly resampled: (samples: Float32Array, rate: number) => Int16Array,
    private readonly encode: (samples: Int16Array) => Uint8Array,
    private readonly guide: Espeak | null,
  ) {}

  static async load(folder: string): Promise<Voice> {
    const { default: engine } = await import('sherpa-onnx-node')
    const file = (name: string) => join(folder, name)
    const supertonic = {
      durationPredictor: file('duration_predictor.int8.onnx'),
      textEncoder: file('text_encoder.int8.onnx'),
      vectorEstimator: file('vector_estimator.int8.onnx'),
      vocoder: file('vocoder.int8.onnx'),
      ttsJson: file('tts.json'),
      unicodeIndexer: file('unicode_indexer.bin'),
      voiceStyle: file('voice.bin'),
    }
    const numThreads = Math.min(MOST_THREADS, availableParallelism())
    const model = new engine.OfflineTts({
      model: { supertonic, numThreads, provider: 'cpu' },
      maxNumSentences: 1,
    })
    const resampled = (samples: Float32Array, rate: number) => {
      const floats = new engine.LinearResampler(model.sampleRate, rate).flush(samples)
      // `Int16Array.from` takes twenty times as long.
      return new Int16Array(floats.map((it) => Math.max(-1, Math.min(1, it)) * 32_767))
    }
    return new Voice(model, resampled, await openEncoder(), await openGuide())
  }

  say({ text, language, speaker, guide, goesOn, isDraft }: Utterance): Uttered {
    const started = performance.now()
    const isCut = goesOn && /[\p{L}\p{N}]$/u.test(text)
    const line = text.replace(/\s+/g, ' ')
    const { samples } = this.model.generate({
      // A comma keeps the voice up where the sentence goes on.
      text: isCut ? `${line},` : line,
      generationConfig: { sid: speaker, speed: 1, numSteps: isDraft ? 1 : STEPS, extra: { lang: language } },
    })
    const tookMs = performance.now() - started

    const all = this.resampled(samples, SAMPLE_RATE)
    const spoken = spokenIn(all)
    const heard = partOf(all, SAMPLE_RATE, spoken)
    const afterMs = isCut ? 0 : goesOn ? AFTER_MARK_MS : AFTER_SENTENCE_MS
    if (isDraft)
      return { mp3: new Uint8Array(), ms: spoken.toMs - spoken.fromMs + afterMs, words: [], heard, tookMs }
    const words = wordsIn(text, language, heard, guide ? (this.guide?.speak(text, guide) ?? null) : null)
    const sound = this.resampled(partOf(samples, this.model.sampleRate, spoken), MP3_RATE)
    return { ...said({ mp3: this.encode(withPause(sound, afterMs)), words }), heard, tookMs }
  }
}

/** From where to where somebody speaks, with a little of the silence around it: models differ in how much they leave. */
function spokenIn(sound: Int16Array): Speech {
  const speech = speechOf(sound)
  return {
    fromMs: Math.max(0, (speech[0]?.fromMs ?? 0) - EDGE_MS),
    toMs: (speech.at(-1)?.toMs ?? 0) + EDGE_MS,
  }
}

const partOf = <Samples extends Int16Array | Float32Array>(
  samples: Samples,
  rate: number,
  { fromMs, toMs }: Speech,
) => samples.subarray((fromMs * rate) / 1000, (toMs * rate) / 1000) as Samples

function withPause(sound: Int16Array, ms: number): Int16Array {
  const longer = new Int16Array(sound.length + (ms * MP3_RATE) / 1000)
  longer.set(sound)
  return longer
}

/** `espeak-ng`, where it is installed. */
async function openGuide(): Promise<Espeak | null> {
  try {
    return new (await import('./espeak')).Espeak()
  } catch {
    return null
  }
}

async function openEncoder(): Promise<(samples: Int16Array) => Uint8Array> {
  try {
    const encoder = new (await import('./mp3')).Mp3()
    return (samples) => encoder.encoded(samples, samples.length, MP3_RATE)
  } catch {
    const { encodePlainly } = await import('./windows')
    return (samples) => encodePlainly(samples, samples.length, MP3_RATE)
  }
}
