import { app } from 'electron'

const SWITCH = 'ozone-platform'

/**
 * On Wayland no window may stay above the others, or say where it wants to stand. Those of X may, and Wayland desktops
 * show them, too. Which kind ours are is settled by the command line before any code of ours runs; where it doesn't
 * say, as in an entry that somebody else has written, the application starts once more.
 */
export function takeWindowsOfX(): void {
  const { platform, env, argv } = process
  if (platform !== 'linux' || !env.WAYLAND_DISPLAY || !env.DISPLAY || app.commandLine.hasSwitch(SWITCH))
    return
  // The program inside an AppImage goes with its first process.
  const image = env.APPIMAGE && { execPath: env.APPIMAGE }
  app.relaunch({ ...image, args: [...argv.slice(1), `--${SWITCH}=x11`] })
  app.exit()
}
