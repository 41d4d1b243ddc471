/*
 * Turns recordings and live sound into raw 16-bit samples at 16 kHz, and those into what speech
 * models take. A whole file goes through `samplesOf`, which leaves all but WAV to ffmpeg.
 * `LiveDecoder` keeps one ffmpeg running, fed by `write` until `finish` or `stop`. Sound that
 * can't be decoded ends in a Refusal.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { buffer } from 'node:stream/consumers'
import { SAMPLE_RATE, SpeechMeter } from '@ravvel/contract/speech'
import { isWav, samplesOfWav } from '@ravvel/contract/wav'
import { Refusal, refuse } from '../refusal'
import { BYTES_PER_MS } from './pauses'

const RAW = ['-f', 's16le', '-ar', '16000', '-ac', '1', 'pipe:1']

export const durationOf = (samples: Buffer): number => Math.round(samples.length / BYTES_PER_MS)

/** Samples as speech models take them. */
export function waveOf(sound: Uint8Array): { samples: Float32Array; sampleRate: number } {
  // A Buffer may start at an odd offset in a larger block, which an Int16Array would not accept.
  // 16384 becomes 0.5; an odd last byte is dropped.
  const view = new DataView(sound.buffer, sound.byteOffset, sound.length)
  const valueAt = (at: number) => view.getInt16(2 * at, true) / 32_768
  const samples = Float32Array.from({ length: sound.length >> 1 }, (_, at) => valueAt(at))
  return { samples, sampleRate: SAMPLE_RATE }
}

/** The samples of a recording, WAV or M4A, at 16 kHz. */
export async function samplesOf(file: Uint8Array): Promise<Buffer> {
  try {
    return isWav(file) ? Buffer.from(samplesOfWav(file).buffer) : await decoded(file)
  } catch (error) {
    // Keeps the advice to install ffmpeg from turning into the general message.
    if (error instanceof Refusal) throw error
    return refuse('unsupported_format', 'This recording can’t be read')
  }
}

/** Ffmpeg has to go back and forth in an M4A file, so it gets one. */
async function decoded(file: Uint8Array): Promise<Buffer> {
  const folder = await mkdtemp(join(tmpdir(), 'ravvel-audio-'))
  const path = join(folder, 'audio')
  try {
    await writeFile(path, file, { mode: 0o600 })
    const decoder = ffmpeg(['-i', path, ...RAW])
    // The output is read while waiting: with a full pipe, ffmpeg would block and never end.
    const [samples] = await Promise.all([buffer(decoder.stdout!), ended(decoder)])
    return samples
  } finally {
    await rm(folder, { recursive: true, force: true })
  }
}

/** Decodes sound as it arrives. `kind` tells ffmpeg what comes in. */
export class LiveDecoder {
  private readonly decoder: ChildProcess
  private readonly done: Promise<void>

  constructor(kind: string[], onSamples: (samples: Buffer) => void) {
    const atOnce = ['-fflags', 'nobuffer', '-probesize', '32', '-analyzeduration', '0']
    this.decoder = ffmpeg([...atOnce, ...kind, '-i', 'pipe:0', '-flush_packets', '1', ...RAW])
    this.decoder.stdout!.on('data', onSamples)
    // Writing to an ffmpeg that has quit emits an error, which would be thrown without a listener.
    // `done` tells of the failure.
    this.decoder.stdin!.on('error', () => {})
    this.done = ended(this.decoder)
    // After `stop` nobody may be waiting for `done`, and its rejection would go unhandled.
    // `finish` still passes it on.
    this.done.catch(() => {})
  }

  write(sound: Uint8Array): void {
    this.decoder.stdin!.write(sound)
  }

  finish(): Promise<void> {
    this.decoder.stdin!.end()
    return this.done
  }

  stop(): void {
    this.decoder.stdout!.removeAllListeners('data')
    this.decoder.kill()
  }
}

const ffmpeg = (options: string[]): ChildProcess =>
  spawn('ffmpeg', ['-v', 'error', '-nostdin', ...options], { stdio: ['pipe', 'pipe', 'ignore'] })

function ended(decoder: ChildProcess): Promise<void> {
  return new Promise((resolve, reject) => {
    decoder.on('error', () =>
      reject(new Refusal('unsupported_format', 'Compressed recordings can’t be read here: install ffmpeg')),
    )
    // 'close' comes once the output has ended too, not just the process. A killed ffmpeg has the
    // code null, so it is refused.
    decoder.on('close', (code) =>
      code === 0 ? resolve() : reject(new Refusal('unsupported_format', 'This recording can’t be read')),
    )
  })
}

/** Refuses a recording in which nobody speaks. */
export function expectSpeech(samples: Buffer): void {
  const meter = new SpeechMeter()
  // An Int16Array needs an even offset, and the copy starts at 0.
  meter.hear(new Int16Array(new Uint8Array(samples).buffer, 0, samples.length >> 1))
  if (meter.speechMs === 0) refuse('no_speech', 'The recording holds no speech')
}
