import { spawn } from 'node:child_process'
import { app } from 'electron'
import { log } from '../log'

/** What AppImages are to be started with at the very end. */
const waiting: string[][] = []

/**
 * Has the application open again once this copy has ended. The platform would start the next one from inside an
 * AppImage, which goes away with its first process: there, `startNextImages` has to follow.
 */
export function openAgain(args: string[]): void {
  if (process.env.APPIMAGE) waiting.push(args)
  else app.relaunch({ args })
}

/** The last step before the platform quits, when all data is closed. */
export function startNextImages(): void {
  if (waiting.length > 0) app.releaseSingleInstanceLock()
  for (const args of waiting.splice(0)) {
    const next = spawn(process.env.APPIMAGE!, args, { detached: true, stdio: 'inherit' })
    next.on('error', (error) => log(`the application did not open again: ${error.message}`))
    next.unref()
  }
}
