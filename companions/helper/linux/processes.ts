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

/** The processes whose executable we may know, which are the person's own. */
async function processes(): Promise<Array<{ pid: number; parent: number; bundleId: string }>> {
  const pids = (await readdir('/proc')).map(Number).filter(Boolean)
  const all = await Promise.all(
    pids.map(async (pid) => {
      const status = await readFile(`/proc/${pid}/status`, 'utf8').catch(() => '')
      return { pid, parent: Number(/^PPid:\s*(\d+)/m.exec(status)?.[1]), bundleId: await executableOf(pid) }
    }),
  )
  return all.filter(({ bundleId }) => bundleId)
}

export async function executableOf(pid: number): Promise<string> {
  const path = await readlink(`/proc/${pid}/exe`).catch(() => '')
  return basename(path.replace(/ \(deleted\)$/, ''))
}
