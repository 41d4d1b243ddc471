import { runHelper } from '../helper'
import { xSystem } from './x11/system'

async function system() {
  if (!process.env.WAYLAND_DISPLAY) return xSystem()
  const { waylandSystem } = await import('./wayland/system')
  return waylandSystem()
}

void system().then(runHelper)
