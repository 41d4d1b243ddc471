import { EventEmitter } from 'node:events'

interface PowerEvents {
  suspend: []
  resume: []
  'lock-screen': []
  'unlock-screen': []
}

class PowerMonitor extends EventEmitter<PowerEvents> {
  /** When the person last touched the keyboard or the mouse, as far as the desktop tells. */
  lastInput: () => number = () => started

  /** In seconds. */
  getSystemIdleTime(): number {
    return Math.max(0, Math.floor((Date.now() - this.lastInput()) / 1000))
  }
}

const started = Date.now()

export const powerMonitor = new PowerMonitor()
