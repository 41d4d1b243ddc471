import { Chromium, type OpenedWindow } from './chromium'
import { openContents } from './registry'
import { screen } from './screen'
import { Server } from './server'
import { type Build, type Report, Surface } from './surface'

/** Without a display the windows exist as pages and data only. */
export const headless = process.env.RAVVEL_HOST_HEADLESS === '1' || !process.env.DISPLAY

export const server = new Server()

/** Settled by the application before it is ready. */
export const settings = {
  /** Where pages keep their storage between runs. */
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
  started.once('gone', (code, signal) => {
    current = undefined
    const reason = signal ? 'killed' : code === 0 ? 'clean-exit' : 'crashed'
    for (const contents of openContents.values()) contents.processGone({ reason, exitCode: code ?? 0 })
  })
  return started
}

export function openSurface(
  _opened: Promise<OpenedWindow>,
  report: Report,
  build: Build,
  bounds: Electron.Rectangle,
): Surface {
  return new Surface(report, build, bounds, () => screen.getDisplayMatching(bounds).workArea)
}

export async function startPlatform(): Promise<void> {
  await server.listen()
  await chromium()
}

export async function stopPlatform(): Promise<void> {
  const running = await current?.catch(() => undefined)
  await running?.close()
}
