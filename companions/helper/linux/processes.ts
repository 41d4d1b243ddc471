import { readdir, readFile, readlink } from 'node:fs/promises'
import { basename } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import type { Apps } from '../system'

const QUIT_MS = 4000

export const apps: Apps = { running, quit }

async function running(bundleIds: string[]): Promise<string[]> {
  const known = new Set((await processes()).map(({ bundleId }) => bundleId))
  return bundleIds.filter((bundleId) => known.has(bundleId))
}

async function quit(bundleId: string): Promise<boolean> {
  const own = (await processes()).filter((process) => process.bundleId === bundleId)
  if (own.length === 0) return false
  const pids = new Set(own.map(({ pid }) => pid))
  // The helpers of an application end with it; told to quit themselves they would look like crashes.
  for (const { pid } of own.filter(({ parent }) => !pids.has(parent))) process.kill(pid, 'SIGTERM')
  for (const end = Date.now() + QUIT_MS; Date.now() < end; await pause(100)) {
    if ((await running([bundleId])).length === 0) return true
  }
  return false
}

interface Process {
  pid: number
  /** Its number in its sandbox, where it is in one. */
  innerPid: number
  parent: number
  bundleId: string
}

/** The processes whose executable we may know, which are the person's own. */
async function processes(): Promise<Process[]> {
  const pids = (await readdir('/proc')).map(Number).filter(Boolean)
  const all = await Promise.all(
    pids.map(async (pid) => {
      const status = await readFile(`/proc/${pid}/status`, 'utf8').catch(() => '')
      return {
        pid,
        innerPid: Number(/^NSpid:.*\s(\d+)$/m.exec(status)?.[1]),
        parent: Number(/^PPid:\s*(\d+)/m.exec(status)?.[1]),
        bundleId: await executableOf(pid),
      }
    }),
  )
  return all.filter(({ bundleId }) => bundleId)
}

/** A program in a sandbox tells only the number that its process has in there; answers the one that it has out here. */
export async function outerPidOf(pid: number, executable: string): Promise<number> {
  if ((await executableOf(pid)) === executable) return pid
  const all = await processes()
  return all.find(({ innerPid, bundleId }) => innerPid === pid && bundleId === executable)?.pid ?? pid
}

export async function executableOf(pid: number): Promise<string> {
  const path = await readlink(`/proc/${pid}/exe`).catch(() => '')
  return basename(path.replace(/ \(deleted\)$/, ''))
}
