/*
 * Runs `findKeyRing` against a session bus of its own and reads the outcome from `keyRing`. The
 * same bus is asked before and after a client takes the key ring's name, so only that name can
 * change the answer.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import dbus from 'dbus-native'
import { afterEach, expect, it, vi } from 'vitest'
import { findKeyRing, keyRing } from './key-ring'
import { has } from './programs'

afterEach(() => {
  vi.unstubAllEnvs()
})

it.skipIf(!has('dbus-daemon'))(
  'a key ring that Chromium would take counts only where it answers',
  async () => {
    const daemon = spawn('dbus-daemon', ['--session', '--nofork', '--print-address'])
    const [address] = await once(daemon.stdout, 'data')
    const busAddress = String(address).trim()
    const answers = async (at: string, named: string) => {
      // `keyRing` is shared state, so each lookup has to finish before the next begins.
      vi.stubEnv('DBUS_SESSION_BUS_ADDRESS', at)
      await findKeyRing(named)
      return keyRing.answers
    }
    expect(await answers('unix:path=/nowhere', 'gnome-libsecret')).toBe(false)
    expect(await answers(busAddress, 'gnome-libsecret')).toBe(false)
    const ring = dbus.createClient({ busAddress })
    await ring.requestName('org.freedesktop.secrets', 0)
    expect(await answers(busAddress, 'gnome-libsecret')).toBe(true)
    // `basic` has no service to ask for, so the answer is false although the name is still taken.
    expect(await answers(busAddress, 'basic')).toBe(false)
    ring.connection.end()
    daemon.kill()
  },
)
