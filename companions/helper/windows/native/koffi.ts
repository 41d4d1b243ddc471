import { createHash } from 'node:crypto'
import { readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { getAsset } from 'node:sea'
import { workerData } from 'node:worker_threads'
import type * as Koffi from 'koffi'

/** The compiled part of what calls Windows. It lies inside our own executable, but Windows loads only files. */
export const koffiFile: string = workerData?.koffiFile ?? unpack()

function unpack(): string {
  const content = Buffer.from(getAsset('koffi.node'))
  const hash = createHash('sha256').update(content).digest('hex').slice(0, 16)
  const path = join(tmpdir(), `ravvel-helper-${hash}.node`)
  if (holds(path, content)) return path
  const beside = join(tmpdir(), `ravvel-helper-${hash}-${process.pid}.node`)
  writeFileSync(beside, content)
  try {
    renameSync(beside, path)
  } catch {
    // Another helper was faster, or somebody has a damaged one open. Then any name will do.
    if (!holds(path, content)) return beside
    rmSync(beside, { force: true })
  }
  return path
}

function holds(path: string, content: Buffer): boolean {
  try {
    return readFileSync(path).equals(content)
  } catch {
    return false
  }
}

const loaded = { exports: {} }
process.dlopen(loaded, koffiFile)
export const koffi = loaded.exports as typeof Koffi

export type Call = ReturnType<Koffi.LibraryHandle['func']>

/** Calls a function of Windows on another thread, since it may wait for a program that hangs. */
export const aside = (call: Call, ...args: unknown[]): Promise<number> =>
  new Promise((resolve, reject) => {
    call.async(...args, (error: Error | null, result: number) => (error ? reject(error) : resolve(result)))
  })
