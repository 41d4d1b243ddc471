// @vitest-environment happy-dom
import { expect, test } from 'vitest'
import type { DeviceRow } from '../../../shared/records/account'
import type { PublicSettings } from '../../../shared/records/settings'
import type { SettingsPageName } from '../../../shared/settings-pages'
import { pageValue, type ShownSettings } from './page-values'

/**
 * Holds just the fields that the tested values read, hence the cast. The master switch and both
 * kinds are on, so a case reaches another summary by turning off a single field.
 */
const settings = {
  hotkey: 'ctrlWin',
  microphone: null,
  language: null,
  voice: null,
  keepHistory: '90days',
  meetingNotifications: true,
  scheduledMeetingNotifications: true,
  autoDetectedMeetingNotifications: true,
} as PublicSettings
const device = (platform: string, current = false) => ({ platform, current }) as DeviceRow
/**
 * `as const` keeps the status a literal but makes the device list read-only, so whoever spreads
 * this person sets a fresh `deviceList`.
 */
const person = { status: 'signedIn', email: 'mira@example.com', notice: null, deviceList: [] } as const
const shown: ShownSettings = {
  account: { ...person, deviceList: [] },
  settings,
  microphones: [{ uid: 'desk', name: 'Desk microphone', default: true }],
  tools: 2,
  calendars: 0,
  voice: null,
  platform: 'darwin',
}
/**
 * Spreads the base settings first, because a case replaces `settings` as a whole.
 */
const set = (change: Partial<PublicSettings>) => ({ settings: { ...settings, ...change } })
const devices = (...deviceList: DeviceRow[]) => ({ account: { ...person, deviceList } })

// Some cases stand for fallbacks: the uid `unplugged` matches no microphone, and `sv` has no entry
// among the dictation languages, so its code is shown as it is. In the last case the current Mac
// is named through `platform`, and the two iPhones are named once.
test.each<[SettingsPageName, Partial<ShownSettings>, string]>([
  ['shortcuts', { platform: 'linux' }, 'Press Ctrl + Super to dictate'],
  ['microphone', set({ microphone: 'desk' }), 'Desk microphone'],
  ['microphone', set({ microphone: 'unplugged' }), 'System default'],
  ['languages', set({ language: 'de' }), 'Deutsch'],
  ['languages', set({ language: 'sv' }), 'sv'],
  ['notifications', {}, 'Scheduled and auto-detected'],
  ['notifications', set({ scheduledMeetingNotifications: false }), 'Auto-detected only'],
  ['notifications', set({ meetingNotifications: false }), 'Off'],
  ['voice', set({ voice: 'ada' }), 'Ada'],
  ['sources', {}, 'None connected'],
  ['aiTools', {}, '2 connected'],
  ['account', { account: { ...person, deviceList: [], status: 'none' } }, 'Not signed in'],
  ['data', {}, 'History kept 90 days'],
  ['devices', devices(device('macos', true)), 'Mac'],
  [
    'devices',
    devices(device('macos', true), device('ios'), device('ios'), device('android')),
    'Mac, iPhone, and Android',
  ],
])('the list says of %s, with %j: %s', (page, change, value) => {
  // The merge is shallow: a case's `settings` or `account` takes the place of the whole base
  // object.
  expect(pageValue(page, { ...shown, ...change })).toBe(value)
})
