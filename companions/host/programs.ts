import { execFile, spawn } from 'node:child_process'
import { accessSync, constants } from 'node:fs'
import path from 'node:path'

/** Whether the desktop has a program. */
export function has(program: string): boolean {
  return (process.env.PATH ?? '').split(':').some((folder) => {
    try {
      accessSync(path.join(folder, program), constants.X_OK)
      return true
    } catch {
      return false
    }
  })
}

/** Runs a program to its end; answers how it ended and what it wrote. */
export function run(
  program: string,
  args: string[],
  input?: Buffer,
): Promise<{ code: number; output: Buffer }> {
  return new Promise((resolve) => {
    const child = execFile(program, args, { encoding: 'buffer', maxBuffer: 1 << 28 }, (error, output) => {
      resolve({ code: error ? (typeof error.code === 'number' ? error.code : -1) : 0, output })
    })
    child.stdin?.on('error', () => {})
    child.stdin?.end(input)
  })
}

/** Starts a program that goes on by itself; fails when it can't be started. */
export function start(program: string, args: string[]): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, { detached: true, stdio: 'ignore' })
    child.once('error', reject)
    child.once('spawn', () => {
      child.unref()
      resolve()
    })
  })
}
