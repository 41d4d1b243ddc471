import { createWriteStream, mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { rename, rm } from 'node:fs/promises'
import { dirname } from 'node:path'
import { pipeline } from 'node:stream/promises'
import { setTimeout as pause } from 'node:timers/promises'

/** Virus scanners and indexers open what was just written, and Windows lets nobody replace or delete an open file. */
const HELD_MS = 1000
const TRY_AGAIN_MS = 20

/**
 * Writes beside the file and renames, so that a reader never meets half of it. What is written also outlives a power
 * cut; notes of the moment do without (`flush`: false), for the disk can take longer than a key press may.
 */
export function replaceFile(path: string, content: string | Uint8Array, { flush = true } = {}): void {
  mkdirSync(dirname(path), { recursive: true })
  const beside = `${path}.tmp`
  try {
    writeFileSync(beside, content, { mode: 0o600, flush })
    insist(() => renameSync(beside, path))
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
    await insistAside(() => rename(beside, path))
  } catch (error) {
    await rm(beside, { force: true })
    throw error
  }
}

/** Deletes a file, or a folder with all that it holds. */
export const remove = (path: string): Promise<void> =>
  insistAside(() => rm(path, { recursive: true, force: true }))

async function insistAside(change: () => Promise<void>): Promise<void> {
  for (const since = performance.now(); ; await pause(TRY_AGAIN_MS)) {
    const error = await change().catch((error: unknown) => error)
    if (!error) return
    if (!isHeld(error, since)) throw error
  }
}

/** Changes a file that another program may have open for a moment. */
export function insist(change: () => void): void {
  const since = performance.now()
  for (;;) {
    try {
      change()
      return
    } catch (error) {
      if (!isHeld(error, since)) throw error
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, TRY_AGAIN_MS)
    }
  }
}

const isHeld = (error: unknown, since: number): boolean =>
  process.platform === 'win32' &&
  ['EPERM', 'EACCES', 'EBUSY'].includes((error as NodeJS.ErrnoException).code ?? '') &&
  performance.now() - since < HELD_MS

/** Also where the person has used up their own share of it. */
export const isDiskFull = (error: unknown): error is Error =>
  ['ENOSPC', 'EDQUOT'].includes((error as NodeJS.ErrnoException | null)?.code ?? '')
