/*
 * Runs the clipboard keeper when the first argument asks for it, otherwise the helper on Wayland
 * or X11, by WAYLAND_DISPLAY.
 */
import { runHelper } from '../helper'
import { KEEP_CLIPBOARD, keepClipboard } from './x11/clipboard-keeper'
import { xSystem } from './x11/system'

async function system() {
  if (!process.env.WAYLAND_DISPLAY) return xSystem()
  const { waylandSystem } = await import('./wayland/system')
  return waylandSystem()
}

if (process.argv[2] === KEEP_CLIPBOARD) void keepClipboard()
else void system().then(runHelper)
