/*
 * Checks how long `claimInstance` keeps asking for a lock that another copy holds, with and
 * without a recent update on file.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { Launch } from './launch'
import { claimInstance } from './single-instance'

/** How often the lock is still held by another copy. */
let heldFor = 0
// Refuses while `heldFor` counts 3, 2, 1 and grants the fourth request, about 300 ms later when
// the caller waits.
vi.mock('electron', () => ({ app: { requestSingleInstanceLock: () => heldFor-- <= 0 } }))

let dataDir: string
beforeEach(() => {
  dataDir = mkdtempSync(join(tmpdir(), 'ravvel-instance-'))
  heldFor = 3
})
afterEach(() => rmSync(dataDir, { recursive: true }))

const claim = () => claimInstance({ dataDir, testing: false } as Launch)

// Without `updates.json` the deadline is now, so the first refusal is final. On macOS
// `claimInstance` answers true before it asks for the lock.
it.skipIf(process.platform === 'darwin')('leaves the data to the copy that runs', () => {
  expect(claim()).toBe(false)
})

it.skipIf(process.platform === 'darwin')('waits for the old copy to end after an update', () => {
  writeFileSync(join(dataDir, 'updates.json'), JSON.stringify({ resume: { at: Date.now() } }))
  expect(claim()).toBe(true)
})
