import { mkdirSync, renameSync, writeFileSync } from 'node:fs'
import { dirname } from 'node:path'

/** Writes beside the file and renames, so that a reader or a power cut never meets half of it. */
export function replaceFile(path: string, content: string | Uint8Array): void {
  mkdirSync(dirname(path), { recursive: true })
  const beside = `${path}.tmp`
  writeFileSync(beside, content, { mode: 0o600 })
  renameSync(beside, path)
}
