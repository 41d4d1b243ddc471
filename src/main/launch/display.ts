import { app } from 'electron'
import { openAgain, startNextImages } from './open-again'

const SWITCH = 'ozone-platform'
const X = 'x11'

/**
 * On Wayland no window may stay above the others, or say where it wants to stand. Those of X may, and Wayland desktops
 * show them, too. Which kind ours are is settled before any code of ours runs; where the command line doesn't name X, as
 * in an entry that somebody else has written, the application starts once more.
 */
export function takeWindowsOfX(): void {
  const { platform, env, argv } = process
  if (platform !== 'linux' || !env.WAYLAND_DISPLAY || !env.DISPLAY) return
  if (app.commandLine.getSwitchValue(SWITCH) === X) return
  openAgain([...argv.slice(1), `--${SWITCH}=${X}`])
  startNextImages()
  app.exit()
}
