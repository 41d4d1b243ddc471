import { app, type BrowserWindow } from 'electron'
import { setTransparency } from '../windows/windows'
import type { Parts } from './parts'

/** On a desktop of X, the helper keeps the floating windows in front, since no window manager knows them. */
export function keepFloatingInFront({ helper, windows }: Parts): void {
  if (process.platform !== 'linux' || process.env.WAYLAND_DISPLAY) return
  const floating = () => [windows.bar, windows.prompt, windows.nub]
  const tell = () => {
    const shown = floating().filter(
      (it): it is BrowserWindow => it !== null && !it.isDestroyed() && it.isVisible(),
    )
    const ids = shown.map((window) => window.getNativeWindowHandle().readUInt32LE())
    helper.manager.call('keepInFront', { windows: ids }).then(
      ({ transparent }) => setTransparency(transparent),
      () => {},
    )
  }
  helper.manager.on('ready', tell)
  app.on('browser-window-created', (_event, window) => {
    window.on('show', () => floating().includes(window) && tell())
  })
}
