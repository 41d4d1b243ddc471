import { mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'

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
