/** What is used of the engine; its package describes its types in comments alone. */
declare module 'sherpa-onnx-node' {
  export interface OnlineStream {
    acceptWaveform(wave: { samples: Float32Array; sampleRate: number }): void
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
}
