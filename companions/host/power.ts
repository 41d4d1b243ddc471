import { EventEmitter } from 'node:events'

interface PowerEvents {
  suspend: []
  resume: []
  'lock-screen': []
  'unlock-screen': []
}

const started = Date.now()

class PowerMonitor extends EventEmitter<PowerEvents> {
  /** When the person last touched the keyboard or the mouse, as far as the desktop tells. */
  lastInput: () => number = () => started

  /** In seconds. */
  getSystemIdleTime(): number {
    return Math.max(0, Math.floor((Date.now() - this.lastInput()) / 1000))
  }
}

export const powerMonitor = new PowerMonitor()

const LOGIN = 'org.freedesktop.login1'
const SLEEP = `type='signal',interface='${LOGIN}.Manager',member='PrepareForSleep'`

/** Hears from the system's login service when the computer goes to sleep. Of a locked screen, Electron tells only elsewhere. */
export async function followPower(): Promise<void> {
  const dbus = (await import('dbus-native')).default
  const busAddress = process.env.DBUS_SYSTEM_BUS_ADDRESS || 'unix:path=/run/dbus/system_bus_socket'
  const bus = dbus.createClient({ busAddress, plainValues: true, timeout: 2000 })
  // A system without that service never tells.
  bus.connection.on('error', () => {})
  bus.connection.on('message', ({ member, body = [] }) => {
    if (member === 'PrepareForSleep') powerMonitor.emit(body[0] ? 'suspend' : 'resume')
  })
  await bus.addMatch(SLEEP)
}
