import { open, rm } from 'node:fs/promises'

/** Recordings are 16 kHz, mono, 16 bits, after a header of 44 bytes. */
const HEADER_BYTES = 44
const BYTES_PER_MS = 32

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
    await file.write(uint32(HEADER_BYTES - 8 + bytes), 0, 4, 4)
    await file.write(uint32(bytes), 0, 4, 40)
    return Math.floor(bytes / BYTES_PER_MS)
  } finally {
    await file.close()
  }
}

function uint32(value: number): Buffer {
  const bytes = Buffer.alloc(4)
  bytes.writeUInt32LE(value)
  return bytes
}

export const segmentDirOf = (wavPath: string): string => wavPath.replace(/\.wav$/, '-seg')

/** Deletes what was cut from a recording. A file that can't be deleted stays. */
export const deleteSegments = (wavPath: string): Promise<void> =>
  rm(segmentDirOf(wavPath), { recursive: true, force: true }).catch(() => {})

/** Deletes a recording with everything cut from it. */
export async function deleteRecording(wavPath: string): Promise<void> {
  await rm(wavPath, { force: true }).catch(() => {})
  await deleteSegments(wavPath)
}
