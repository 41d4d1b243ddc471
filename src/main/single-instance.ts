import { app } from 'electron'
import type { Launch } from './launch'
import { isFresh, readUpdatesFile } from './updates/host'

const AGAIN_MS = 100
const UPDATE_WAIT_MS = 10_000

/**
 * Whether this is the one copy that may touch the data folder; macOS sees to that itself. After an update, the old copy may still be on its
 * way out: then this waits. Nothing else runs yet, so it may block.
 */
export function claimInstance({ dataDir, testing }: Launch): boolean {
  if (process.platform === 'darwin' || testing) return true
  const followsUpdate = isFresh(readUpdatesFile(dataDir).resume, Date.now())
  const deadline = Date.now() + (followsUpdate ? UPDATE_WAIT_MS : 0)
  while (!app.requestSingleInstanceLock()) {
    if (Date.now() >= deadline) return false
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, AGAIN_MS)
  }
  return true
}
