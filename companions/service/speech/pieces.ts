/*
 * Each recording has its own ear, kept under its id, while all share one recognizer. Orders go to
 * the ear with their id, and what it hears or has understood is reported under the same id. Pieces
 * of live recordings are decoded at once; those of the others take turns.
 */
import type { OfflineRecognizer } from 'sherpa-onnx-node'
import { waveOf } from './audio'
import { Ear } from './ear'
import type { Beginning, Hearing, RecordingOrder, Report } from './engine'
import type { SmallModel } from './model'
import { BYTES_PER_MS } from './pauses'

/** Recordings that are complete leave room for the people who are speaking. */
const AT_ONCE = 2

/** Hears English with a model that takes whole pieces of a recording. */
export class Pieces implements Hearing {
  private readonly ears = new Map<number, Ear>()
  private running = 0
  private readonly waiting: (() => void)[] = []

  private constructor(
    private readonly model: OfflineRecognizer,
    private readonly report: (report: Report) => void,
  ) {}

  static async load(
    { encoder, mergedDecoder, tokens }: SmallModel,
    report: Pieces['report'],
  ): Promise<Pieces> {
    const { default: engine } = await import('sherpa-onnx-node')
    const moonshine = { encoder, mergedDecoder }
    const model = new engine.OfflineRecognizer({ modelConfig: { moonshine, tokens, numThreads: 1 } })
    const pieces = new Pieces(model, report)
    // The first time takes longer than all others.
    await pieces.read(Buffer.alloc(1000 * BYTES_PER_MS))
    return pieces
  }

  /**
   * Sound for an id without an ear is dropped. Removing the ear is all that "stop" does: its
   * waiting pieces then come out empty.
   */
  take(order: RecordingOrder): void {
    const { id } = order
    if ('begin' in order) this.ears.set(id, this.earFor(id, order.begin))
    else if ('hear' in order) this.ears.get(id)?.hear(order.hear)
    else if (order.end === 'stop') this.ears.delete(id)
    else void this.finish(id)
  }

  private async finish(id: number): Promise<void> {
    const said = await this.ears.get(id)?.finish()
    // A recording stopped during the wait has no ear left, so `delete` gives false and nothing is
    // reported.
    if (said && this.ears.delete(id)) this.report({ id, said })
  }

  private earFor(id: number, { live, answerPauseMs }: Beginning): Ear {
    return live
      ? new Ear(this.read, (heard) => this.report({ id, heard }))
      : new Ear((samples) => this.readInTurn(id, samples), undefined, answerPauseMs)
  }

  /**
   * An arrow function, because `Ear` gets it without its object.
   */
  private read = async (samples: Buffer): Promise<string> => {
    const stream = this.model.createStream()
    stream.acceptWaveform(waveOf(samples))
    return (await this.model.decodeAsync(stream)).text.trim()
  }

  private async readInTurn(id: number, samples: Buffer): Promise<string> {
    // With two pieces running, a third waits here until one of them ends.
    if (this.running >= AT_ONCE) await new Promise<void>((resolve) => this.waiting.push(resolve))
    this.running++
    try {
      // By now, nobody may wait for it any more.
      return this.ears.has(id) ? await this.read(samples) : ''
    } finally {
      this.running--
      // Runs after a failure too, or the longest waiting piece might never be woken.
      this.waiting.shift()?.()
    }
  }
}
