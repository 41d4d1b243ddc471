import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { Launch } from './launch'
import { claimInstance } from './single-instance'

const { lock } = vi.hoisted(() => ({ lock: vi.fn() }))
vi.mock('electron', () => ({ app: { requestSingleInstanceLock: lock } }))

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

describe.skipIf(process.platform === 'darwin')('a second copy', () => {
  it('leaves the data to the one that runs', () => {
    expect(claim()).toBe(false)
    expect(lock).toHaveBeenCalledOnce()
  })

  it('waits after an update for the old one’s end, which hears of it once', () => {
    writeFileSync(join(dataDir, 'updates.json'), JSON.stringify({ resume: { at: Date.now(), pid: 4711 } }))
    const looks = [true, true]
    vi.spyOn(process, 'kill').mockImplementation(() => {
      if (!looks.pop()) throw new Error('ESRCH')
      return true
    })
    lock.mockReturnValueOnce(false).mockImplementation(() => looks.length === 0)
    expect(claim()).toBe(true)
    expect(lock).toHaveBeenCalledTimes(2)
  })
})
