/** What is used of the engine; its package describes its types in comments alone. */
declare module 'sherpa-onnx-node' {
  interface Stream {
    acceptWaveform(wave: { samples: Float32Array; sampleRate: number }): void
  }

  export interface OnlineStream extends Stream {
    inputFinished(): void
    setOption(key: 'language', value: string): void
  }

  export class OnlineRecognizer {
    constructor(config: {
      modelConfig: {
        transducer: { encoder: string; decoder: string; joiner: string }
        tokens: string
        numThreads: number
      }
    })
    createStream(): OnlineStream
    isReady(stream: OnlineStream): boolean
    decode(stream: OnlineStream): void
    getResult(stream: OnlineStream): { tokens: string[]; timestamps: number[] }
  }

  export class OfflineRecognizer {
    constructor(config: {
      modelConfig: {
        moonshine: { encoder: string; mergedDecoder: string }
        tokens: string
        numThreads: number
      }
    })
    createStream(): Stream
    /** Works beside this thread. */
    decodeAsync(stream: Stream): Promise<{ text: string }>
  }

  export class SpeakerEmbeddingExtractor {
    constructor(config: { model: string; numThreads: number })
    createStream(): OnlineStream
    /** False: the numbers lie in memory of our own. */
    compute(stream: OnlineStream, enableExternalBuffer: false): Float32Array
  }

  export class OfflineTts {
    constructor(config: {
      model: {
        supertonic: {
          durationPredictor: string
          textEncoder: string
          vectorEstimator: string
          vocoder: string
          ttsJson: string
          unicodeIndexer: string
          voiceStyle: string
        }
        numThreads: number
        provider: 'cpu'
      }
      maxNumSentences: number
    })
    readonly sampleRate: number
    generate(request: {
      text: string
      generationConfig: { sid: number; speed: number; numSteps: number; extra: { lang: string } }
    }): { samples: Float32Array }
  }

  export class LinearResampler {
    constructor(inputRate: number, outputRate: number)
    /** The last samples of a sound, or all of them. */
    flush(samples: Float32Array): Float32Array
  }

  /** Node finds only some of these by their names. */
  const engine: {
    OnlineRecognizer: typeof OnlineRecognizer
    OfflineRecognizer: typeof OfflineRecognizer
    SpeakerEmbeddingExtractor: typeof SpeakerEmbeddingExtractor
    OfflineTts: typeof OfflineTts
    LinearResampler: typeof LinearResampler
  }
  export default engine
}
