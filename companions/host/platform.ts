import { Chromium, type OpenedWindow } from './chromium'
import { followPower } from './power'
import { openContents } from './registry'
import { screen } from './screen'
import { Server } from './server'
import { type Build, type Report, Surface } from './surface'
import { XDesktop } from './x-desktop'
import { XSurface } from './x-surface'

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
let desktop: XDesktop | undefined

/** The running Chromium; a new one when the last has gone. */
export function chromium(): Promise<Chromium> {
  current ??= startChromium()
  return current
}

async function startChromium(): Promise<Chromium> {
  const started = await Chromium.start({
    ...settings,
    headless,
    catchWindow: desktop && ((pid) => desktop!.catchWindow(pid)),
  })
  started.once('gone', (code, signal) => {
    current = undefined
    const reason = signal ? 'killed' : code === 0 ? 'clean-exit' : 'crashed'
    for (const contents of [...openContents.values()]) {
      contents.processGone({ reason, exitCode: code ?? 0 })
      contents.gone()
    }
  })
  return started
}

/** Opens a window, hidden at first, and gives it its place on the desktop. */
export function openWindow(
  bounds: Electron.Rectangle,
  build: Build,
  report: Report,
): { opened: Promise<OpenedWindow>; surface: Surface } {
  const opened = chromium().then((running) => running.openWindow(bounds))
  const workArea = () => screen.getDisplayMatching(bounds).workArea
  if (!desktop) return { opened, surface: new Surface(report, build, bounds, workArea) }
  return { opened, surface: new XSurface(desktop, opened, report, build, bounds, workArea) }
}

/** Whether a window can be transparent. */
export const isComposited = (): boolean => desktop?.isComposited ?? true

export async function startPlatform(): Promise<void> {
  await server.listen()
  if (!headless) {
    desktop = await XDesktop.open()
    desktop.display.once('gone', endWithDisplay)
    followPower().catch(() => {})
  }
  await chromium()
}

/** The person has logged out: Chromium ends by itself, and nothing is left to refuse. */
async function endWithDisplay(): Promise<void> {
  const running = await current?.catch(() => undefined)
  await running?.gone
  process.kill(process.pid, 'SIGHUP')
}

export async function stopPlatform(): Promise<void> {
  const running = await current?.catch(() => undefined)
  await running?.close()
}
