/*
 * Runs `claimInstance` with a mocked Electron lock, a temporary data folder and, where a wait is
 * tested, a faked `process.kill`, so that no second copy has to start. The lock is refused by
 * default; a test that wants another outcome sets it up itself or writes `updates.json` into the
 * folder.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { Launch } from './launch'
import { claimInstance } from './single-instance'

const { app } = vi.hoisted(() => ({ app: { requestSingleInstanceLock: vi.fn(), isPackaged: false } }))
vi.mock('electron', () => ({ app }))
const lock = app.requestSingleInstanceLock

let dataDir: string
beforeEach(() => {
  dataDir = mkdtempSync(join(tmpdir(), 'ravvel-instance-'))
  lock.mockReset().mockReturnValue(false)
})
afterEach(() => {
  vi.restoreAllMocks()
  rmSync(dataDir, { recursive: true })
})

const claim = () => claimInstance({ dataDir, testing: false } as Launch)

describe('a second copy', () => {
  it('leaves the data to the one that runs', () => {
    expect(claim()).toBe(false)
    expect(lock).toHaveBeenCalledOnce()
  })

  it('is asked for on macOS, too, unless the system itself keeps to one', () => {
    vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin')
    expect(claim()).toBe(false)
    app.isPackaged = true
    expect(claim()).toBe(true)
    // `restoreAllMocks` doesn't know this plain field, and the tests share one `app`, so it is put
    // back by hand.
    app.isPackaged = false
  })

  it('waits after an update for the old one’s end, which hears of it once', () => {
    writeFileSync(join(dataDir, 'updates.json'), JSON.stringify({ resume: { at: Date.now(), pid: 4711 } }))
    const looks = [true, true]
    // Two looks find the process alive; the third pops undefined and throws, which counts as its
    // end.
    vi.spyOn(process, 'kill').mockImplementation(() => {
      if (!looks.pop()) throw new Error('ESRCH')
      return true
    })
    lock.mockReturnValueOnce(false).mockImplementation(() => looks.length === 0)
    expect(claim()).toBe(true)
    expect(lock).toHaveBeenCalledTimes(2)
  })
})
