import { app } from 'electron'
import { isFresh, readUpdatesFile } from '../updates/host'
import type { Launch } from './launch'

const LOOK_MS = 100
const UPDATE_WAIT_MS = 10_000

/**
 * Whether this is the one copy that may touch the data folder; macOS sees to that itself for what it opens, which is
 * never a program that a terminal starts. After an update, the old copy may still be on its way out: then this waits
 * for its end. Nothing else runs yet, so it may block.
 */
export function claimInstance({ dataDir, testing }: Launch): boolean {
  if (testing || (process.platform === 'darwin' && app.isPackaged)) return true
  if (app.requestSingleInstanceLock()) return true
  const { resume } = readUpdatesFile(dataDir)
  if (!isFresh(resume, Date.now())) return false
  // Whoever holds the lock hears of each request as of one more launch, so this asks just once more.
  waitForEnd(resume.pid)
  return app.requestSingleInstanceLock()
}

function waitForEnd(pid: number): void {
  const deadline = Date.now() + UPDATE_WAIT_MS
  while (isAlive(pid) && Date.now() < deadline) {
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, LOOK_MS)
  }
}

function isAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch {
    return false
  }
}
