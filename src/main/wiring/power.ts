/*
 * Passes the computer's sleep, wake, lock and unlock on to the meeting recording, the detector,
 * the updater and sync.
 */
import { powerMonitor } from 'electron'
import type { Parts } from './parts'

/** The computer sleeps, or the person leaves it. */
export function followPower({ notes, refreshes, updates }: Parts): void {
  const { updater, host, bundle } = updates
  // Resume and unlock both run this, so waking a locked computer can run it twice.
  const cameBack = () => {
    updater.onWake()
    bundle.check('wake')
    notes.offers.detector.onSystemResume()
    refreshes.pokeSyncSoon(1000)
  }
  powerMonitor.on('suspend', () => notes.meeting.onSystemSleep())
  powerMonitor.on('resume', () => {
    cameBack()
    void notes.meeting.onSystemWake()
  })
  powerMonitor.on('lock-screen', () => host.setLocked(true))
  powerMonitor.on('unlock-screen', () => {
    host.setLocked(false)
    cameBack()
  })
}
