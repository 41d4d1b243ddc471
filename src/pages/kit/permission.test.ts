// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import type { Permissions } from '../../shared/records/permissions'
import { permissionNotice } from './permission'

const granted: Permissions = {
  microphone: 'granted',
  accessibility: 'granted',
  postEvents: 'granted',
  inputMonitoring: 'granted',
}
/**
 * The macOS cases about typing and the shortcut need accessibility to be missing: once it is
 * granted, `postEvents` and `inputMonitoring` are not looked at.
 */
const mac = { ...granted, accessibility: 'denied' as const }

// A row holds the case's name, the state, the platform, whether it is the store's edition, and the
// permission expected, `undefined` standing for no notice. Rows that lack several permissions pin
// down which one wins.
test.each<[string, Permissions | null, string, boolean, string | undefined]>([
  ['nothing known', null, 'darwin', false, undefined],
  ['nothing missing', granted, 'darwin', false, undefined],
  [
    'the microphone first',
    { ...mac, microphone: 'denied', postEvents: 'denied' },
    'darwin',
    false,
    'microphone',
  ],
  ['accessibility granted after all', { ...granted, postEvents: 'denied' }, 'darwin', false, undefined],
  ['both', { ...mac, postEvents: 'denied', inputMonitoring: 'denied' }, 'darwin', false, 'accessibility'],
  ['typing alone', { ...mac, postEvents: 'denied' }, 'darwin', false, 'postEvents'],
  ['hearing the key alone', { ...mac, inputMonitoring: 'denied' }, 'darwin', false, 'inputMonitoring'],
  ['the store’s edition', { ...mac, inputMonitoring: 'denied' }, 'darwin', true, 'accessibility'],
  [
    'the keys on Wayland',
    { ...granted, inputMonitoring: 'notDetermined' },
    'linux',
    false,
    'inputMonitoring',
  ],
  ['no such thing on Windows', { ...mac, postEvents: 'denied' }, 'win32', false, undefined],
])('asks for one permission: %s', (_, state, platform, appStore, permission) => {
  // The optional chaining turns a null notice into `undefined`. Only the permission is compared,
  // so a changed message or action passes here.
  expect(permissionNotice(state, platform, appStore)?.permission).toBe(permission)
})

test('a microphone that an administrator keeps off can’t be asked for', () => {
  // The whole notice is compared, so an `action` with a key in it would fail: without one the
  // banner shows no button.
  expect(permissionNotice({ ...granted, microphone: 'restricted' }, 'linux', false)).toEqual({
    permission: 'microphone',
    message: 'setup.permissions.mic.restricted.linux',
  })
})
