import { setImmediate as otherWork } from 'node:timers/promises'
import type { OnlineRecognizer, OnlineStream } from 'sherpa-onnx-node'
import { waveOf } from './audio'
import type { Beginning, Hearing, RecordingOrder, Report } from './engine'
import { Tongues } from './language'
import { codeOf, type StreamingModel } from './model'
import { BYTES_PER_MS } from './pauses'
import type { Phrase } from './phrases'
import { sentencesIn } from './sentences'

/** The model blocks while it works, so it is fed in pieces, and every recording gets its turn. */
const PIECE_BYTES = 500 * BYTES_PER_MS
/** The model was made for speech that begins after a little silence. */
const BEFORE_MS = 300
/** The last word is only written once so much silence has followed it. */
const SILENCE = Buffer.alloc(1000 * BYTES_PER_MS)
const THREADS = 2
/** After so much sound it is sure how fast the model is. */
const MEASURED_MS = 5000

interface Recording extends Beginning {
  stream: OnlineStream
  sound: Uint8Array[]
  isComplete: boolean
}

/** Hears many languages with a model that is fed while somebody speaks. */
export class Streams implements Hearing {
  private readonly recordings = new Map<number, Recording>()
  private isWorking = false
  /** What was heard since the last measurement, and how long that took. */
  private heardMs = 0
  private workedMs = 0

  private constructor(
    private readonly model: OnlineRecognizer,
    private readonly tongues: Tongues,
    private readonly report: (report: Report) => void,
  ) {}

  static async load(
    { tokens, tags, ...transducer }: StreamingModel,
    report: Streams['report'],
  ): Promise<Streams> {
    const { default: engine } = await import('sherpa-onnx-node')
    const model = new engine.OnlineRecognizer({ modelConfig: { transducer, tokens, numThreads: THREADS } })
    const hearing = new Streams(model, await Tongues.load(), report)
    // Some models load, and end the process at the first sound.
    hearing.decode(model.createStream(), SILENCE)
    return hearing
  }

  take(order: RecordingOrder): void {
    const { id } = order
    const recording = this.recordings.get(id)
    if ('begin' in order) this.begin(id, order.begin)
    else if ('hear' in order) recording?.sound.push(order.hear)
    else if (order.end === 'stop') this.recordings.delete(id)
    else if (recording) recording.isComplete = true
    void this.work()
  }

  private begin(id: number, beginning: Beginning): void {
    const stream = this.model.createStream()
    if (beginning.tag) stream.setOption('language', beginning.tag)
    const silence = Buffer.alloc(BEFORE_MS * BYTES_PER_MS)
    this.recordings.set(id, { ...beginning, stream, sound: [silence], isComplete: false })
  }

  private async work(): Promise<void> {
    if (this.isWorking) return
    this.isWorking = true
    for (let turn = this.next(); turn; turn = this.next()) {
      this.goOn(...turn)
      await otherWork()
    }
    this.isWorking = false
  }

  /** Whoever is speaking comes before recordings that were complete when they came. */
  private next(): [number, Recording] | undefined {
    const waiting = [...this.recordings].filter(([, { sound, isComplete }]) => sound.length > 0 || isComplete)
    return waiting.find(([, { live }]) => live) ?? waiting[0]
  }

  private goOn(id: number, recording: Recording): void {
    const { sound, stream, live } = recording
    // The others come first now.
    this.recordings.delete(id)
    if (sound.length === 0) {
      this.decode(stream, SILENCE)
      stream.inputFinished()
      this.decode(stream)
      this.report({ id, said: this.written(recording) })
      return
    }
    this.recordings.set(id, recording)
    const joined = sound.length > 1 ? Buffer.concat(sound.splice(0)) : sound.pop()!
    if (joined.length > PIECE_BYTES) sound.push(joined.subarray(PIECE_BYTES))
    const piece = joined.subarray(0, PIECE_BYTES)
    const began = performance.now()
    const heardMore = this.decode(stream, piece)
    this.measure(piece.length / BYTES_PER_MS, performance.now() - began)
    if (!live || !heardMore) return
    const phrases = this.written(recording)
    const changing = phrases.pop()
    if (changing) this.report({ id, heard: { phrases, changing: changing.text } })
  }

  private measure(heardMs: number, workedMs: number): void {
    this.heardMs += heardMs
    this.workedMs += workedMs
    if (this.heardMs < MEASURED_MS) return
    if (this.workedMs > this.heardMs) this.report({ slow: true })
    this.heardMs = 0
    this.workedMs = 0
  }

  /** Answers whether there was enough sound for the model's next step. */
  private decode(stream: OnlineStream, sound?: Uint8Array): boolean {
    if (sound) stream.acceptWaveform(waveOf(sound))
    const ready = this.model.isReady(stream)
    while (this.model.isReady(stream)) this.model.decode(stream)
    return ready
  }

  private written({ stream, tag, expected, traditional }: Recording): Phrase[] {
    const { tokens, timestamps } = this.model.getResult(stream)
    const phrases = sentencesIn({
      tokens,
      timestamps: timestamps.map((seconds) => Math.max(0, seconds - BEFORE_MS / 1000)),
    })
    const language = tag ?? this.tongues.languageOf(phrases.map(({ text }) => text).join(' '), expected)
    const isChinese = traditional && codeOf(language) === 'zh'
    return phrases.map((phrase) => ({
      ...phrase,
      language: codeOf(language),
      text: isChinese ? this.tongues.traditional(phrase.text) : phrase.text,
    }))
  }
}
