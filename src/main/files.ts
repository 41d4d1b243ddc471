import { createWriteStream, mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { rename, rm } from 'node:fs/promises'
import { dirname } from 'node:path'
import { pipeline } from 'node:stream/promises'

/**
 * Writes beside the file and renames, so that a reader never meets half of it. What is written also outlives a power
 * cut; notes of the moment do without (`flush`: false), for the disk can take longer than a key press may.
 */
export function replaceFile(path: string, content: string | Uint8Array, { flush = true } = {}): void {
  mkdirSync(dirname(path), { recursive: true })
  const beside = `${path}.tmp`
  try {
    writeFileSync(beside, content, { mode: 0o600, flush })
    renameSync(beside, path)
  } catch (error) {
    rmSync(beside, { force: true })
    throw error
  }
}

/** The same for a long text, which is written piece by piece while other work goes on. */
export async function replaceLongFile(path: string, pieces: Iterable<string | Uint8Array>): Promise<void> {
  const beside = `${path}.tmp`
  try {
    await pipeline(pieces, createWriteStream(beside, { mode: 0o600, flush: true }))
    await rename(beside, path)
  } catch (error) {
    await rm(beside, { force: true })
    throw error
  }
}

/** Also where the person has used up their own share of it. */
export const isDiskFull = (error: unknown): error is Error =>
  ['ENOSPC', 'EDQUOT'].includes((error as NodeJS.ErrnoException | null)?.code ?? '')
