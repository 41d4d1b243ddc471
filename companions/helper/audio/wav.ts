/*
 * Turns 16-bit samples into WAV data and back. One function builds the header from the number of
 * data bytes, and both the file that grows on disk and the one made in memory put it before their
 * samples. The growing file keeps one descriptor open from construction until its owner calls
 * close.
 */
import { closeSync, openSync, readFileSync, writeFileSync, writeSync } from 'node:fs'
import { SAMPLE_RATE } from '@ravvel/contract/speech'
import { samplesOfWav } from '@ravvel/contract/wav'

const HEADER_BYTES = 44

function wavHeader(dataBytes: number, channels: number): Buffer {
  const header = Buffer.alloc(HEADER_BYTES)
  header.write('RIFF', 0)
  // The size here leaves out the 8 bytes up to and including this field: 3200 bytes of data give
  // 3236.
  header.writeUInt32LE(HEADER_BYTES - 8 + dataBytes, 4)
  header.write('WAVEfmt ', 8)
  header.writeUInt32LE(16, 16)
  header.writeUInt16LE(1, 20)
  header.writeUInt16LE(channels, 22)
  header.writeUInt32LE(SAMPLE_RATE, 24)
  header.writeUInt32LE(SAMPLE_RATE * channels * 2, 28)
  header.writeUInt16LE(channels * 2, 32)
  header.writeUInt16LE(16, 34)
  header.write('data', 36)
  header.writeUInt32LE(dataBytes, 40)
  return header
}

/**
 * Offset and length matter for a subarray, which would otherwise bring along the rest of its
 * buffer.
 */
export const bytesOf = (samples: Int16Array): Buffer =>
  Buffer.from(samples.buffer, samples.byteOffset, samples.byteLength)

/**
 * A recording on disk. Samples are written as they come and the header follows each time, so that the file can be
 * played whenever the process ends.
 */
export class WavFile {
  private readonly file: number
  private dataBytes = 0

  constructor(
    readonly path: string,
    private readonly channels = 1,
  ) {
    this.file = openSync(path, 'w', 0o600)
    try {
      writeSync(this.file, wavHeader(0, channels), 0, HEADER_BYTES, 0)
    } catch (error) {
      // A constructor that throws leaves the caller nothing to close, so the descriptor is given
      // back here.
      this.close()
      throw error
    }
  }

  get seconds(): number {
    return this.dataBytes / 2 / this.channels / SAMPLE_RATE
  }

  write(samples: Int16Array): void {
    const data = bytesOf(samples)
    // Sound goes in before the header that counts it: an end between the two leaves the older
    // header, which still fits the earlier sound.
    writeSync(this.file, data, 0, data.length, HEADER_BYTES + this.dataBytes)
    this.dataBytes += data.length
    writeSync(this.file, wavHeader(this.dataBytes, this.channels), 0, HEADER_BYTES, 0)
  }

  close(): void {
    closeSync(this.file)
  }
}

/** Also where the person has used up their own share of it. */
export const isDiskFull = (error: unknown): boolean =>
  ['ENOSPC', 'EDQUOT'].includes((error as NodeJS.ErrnoException | null)?.code ?? '')

export const wavOf = (samples: Int16Array): Buffer =>
  Buffer.concat([wavHeader(samples.byteLength, 1), bytesOf(samples)])

export const writeWav = (path: string, samples: Int16Array): void =>
  writeFileSync(path, wavOf(samples), { mode: 0o600 })

export const readSpeech = (path: string): Int16Array => samplesOfWav(readFileSync(path))
