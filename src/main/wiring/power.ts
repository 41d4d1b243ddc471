import { powerMonitor } from 'electron'
import type { Parts } from './parts'

/** The computer sleeps, or the person leaves it. */
export function followPower({ notes, refreshes, updates }: Parts): void {
  const { updater, host, bundle } = updates
  const cameBack = () => {
    updater.onWake()
    bundle.check('wake')
    notes.look()
    refreshes.pokeSyncSoon(1000)
  }
  powerMonitor.on('suspend', notes.sleep)
  powerMonitor.on('resume', () => {
    cameBack()
    notes.wake()
  })
  powerMonitor.on('lock-screen', () => host.setLocked(true))
  powerMonitor.on('unlock-screen', () => {
    host.setLocked(false)
    cameBack()
  })
}
