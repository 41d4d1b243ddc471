import { rmSync } from 'node:fs'
import path from 'node:path'
import { Chromium } from './chromium'
import { Server } from './server'

/** Without a display the windows exist as pages and data only. */
export const headless = process.env.RAVVEL_HOST_HEADLESS === '1' || !process.env.DISPLAY

export const server = new Server()

/** Settled by the application before it is ready. */
export const settings = {
  profile: '',
  switches: [] as string[],
}

let current: Promise<Chromium> | undefined

/** The running Chromium; a new one when the last has gone. */
export function chromium(): Promise<Chromium> {
  current ??= startChromium()
  return current
}

async function startChromium(): Promise<Chromium> {
  const started = await Chromium.start({ ...settings, headless })
  started.once('gone', () => {
    current = undefined
  })
  return started
}

export async function startPlatform(): Promise<void> {
  await server.listen()
  await chromium()
}

export async function stopPlatform(): Promise<void> {
  const running = await current?.catch(() => undefined)
  await running?.close()
  rmSync(path.join(settings.profile, 'start.html'), { force: true })
}
