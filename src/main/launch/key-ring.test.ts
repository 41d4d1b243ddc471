/*
 * Checks on Linux which switch `lookForKeyRing` appends for a desktop. A row holds the desktop's
 * name, whether a store is named already, and the expected calls.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { lookForKeyRing } from './key-ring'

/**
 * `vi.mock` is lifted above the imports, so the mocks it uses must be lifted too.
 */
const { appendSwitch, hasSwitch } = vi.hoisted(() => ({ appendSwitch: vi.fn(), hasSwitch: vi.fn() }))
vi.mock('electron', () => ({ app: { commandLine: { appendSwitch, hasSwitch } } }))

afterEach(() => {
  vi.unstubAllEnvs()
})

it.skipIf(process.platform !== 'linux').each([
  ['sway', false, [['password-store', 'gnome-libsecret']]],
  ['ubuntu:GNOME', false, [['password-store', 'gnome-libsecret']]],
  ['KDE', false, []],
  // The person names a store on the command line.
  ['sway', true, []],
])('on %s (named: %s) looks for a key ring: %j', (desktop, isNamed, set) => {
  appendSwitch.mockClear()
  hasSwitch.mockReturnValue(isNamed)
  vi.stubEnv('XDG_CURRENT_DESKTOP', desktop)
  vi.stubEnv('KDE_FULL_SESSION', '')
  lookForKeyRing()
  expect(appendSwitch.mock.calls).toEqual(set)
})
