import { type FileHandle, mkdir, open, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { segmentDirOf } from './recordings'

/** Recordings are 16 kHz, mono, 16 bits, after a header of 44 bytes. */
const HEADER_BYTES = 44
const BYTES_PER_MS = 32
/** Meetings have two channels, so their headers must tell. */
const BYTES_PER_SECOND_AT = 28

/**
 * The length of a recording that nobody stopped. Its header may never have been finished, so the file's size
 * tells, and the header is put right. Null when there is nothing to read.
 */
export async function salvage(path: string): Promise<number | null> {
  const file = await open(path, 'r+').catch(() => null)
  if (!file) return null
  try {
    const bytes = (await file.stat()).size - HEADER_BYTES
    if (bytes <= 0) return null
    const header = await read(file, 0, HEADER_BYTES)
    await file.write(sized(header, bytes), 0, HEADER_BYTES, 0)
    return Math.floor(bytes / (header.readUInt32LE(BYTES_PER_SECOND_AT) / 1000 || BYTES_PER_MS))
  } finally {
    await file.close()
  }
}

/** Writes a part of the recording among its segments, and answers the new file's path. */
export async function sliceWav(path: string, fromMs: number, toMs: number): Promise<string> {
  const dir = segmentDirOf(path)
  const slice = join(dir, `from-${Math.round(fromMs)}.wav`)
  await mkdir(dir, { recursive: true, mode: 0o700 })
  const file = await open(path)
  try {
    const header = await read(file, 0, HEADER_BYTES)
    const data = await read(file, HEADER_BYTES + offsetOf(fromMs), offsetOf(toMs) - offsetOf(fromMs))
    await writeFile(slice, Buffer.concat([sized(header, data.length), data]), { mode: 0o600 })
    return slice
  } finally {
    await file.close()
  }
}

/** The last pause in the seconds before a moment, or that moment itself when nobody paused. */
export async function pauseBefore(path: string, beforeMs: number): Promise<number> {
  const fromMs = beforeMs - SEARCH_MS
  const file = await open(path)
  try {
    const sound = await read(file, HEADER_BYTES + offsetOf(fromMs), offsetOf(SEARCH_MS))
    const loudness: number[] = []
    for (let ms = 0; offsetOf(ms + PAUSE_MS) <= sound.length; ms += PAUSE_MS) {
      loudness.push(loudnessOf(sound.subarray(offsetOf(ms), offsetOf(ms + PAUSE_MS))))
    }
    const average = loudness.reduce((sum, one) => sum + one, 0) / loudness.length
    const pause = loudness.findLastIndex((one) => one < average * PAUSE_SHARE)
    return pause < 0 ? beforeMs : fromMs + (pause + 0.5) * PAUSE_MS
  } finally {
    await file.close()
  }
}

const SEARCH_MS = 10_000
const PAUSE_MS = 200
/** A pause is this much quieter than what surrounds it. */
const PAUSE_SHARE = 0.2

function loudnessOf(samples: Buffer): number {
  let sum = 0
  for (let at = 0; at + 1 < samples.length; at += 2) sum += Math.abs(samples.readInt16LE(at))
  return sum
}

/** Where a moment lies in the sound, on a whole sample. */
const offsetOf = (ms: number): number => Math.floor(ms * 16) * 2

async function read(file: FileHandle, position: number, length: number): Promise<Buffer> {
  const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, position)
  return buffer.subarray(0, bytesRead)
}

/** The header for so much sound. */
function sized(header: Buffer, bytes: number): Buffer {
  const copy = Buffer.from(header)
  copy.writeUInt32LE(HEADER_BYTES - 8 + bytes, 4)
  copy.writeUInt32LE(bytes, 40)
  return copy
}
