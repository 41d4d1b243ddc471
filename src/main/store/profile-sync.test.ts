/*
 * Checks both directions between the account's stored texts and the settings of this computer.
 * `decodeField` is tried on single texts. The reconcile and push functions run against a small
 * store in memory, whose `rows` hold an account value and a device value for each key. Tests fill
 * `rows`, make a call, then compare the returned patch or the rows that are left.
 */
import { beforeEach, describe, expect, it, test } from 'vitest'
import type { Settings } from '../../shared/records/settings'
import { DEFAULT_SETTINGS } from '../settings'
import {
  decodeField,
  type ProfileField,
  pushPersonalSettingsPatchToStore,
  reconcilePersonalProfileFromStore,
} from './profile-sync'

// Each row gives a field, the stored text and the expected value. Text that isn't JSON is trimmed
// and taken as it is, so both `"dark"` in quotes and a bare dark are read. The results undefined
// and null differ: undefined refuses the text, while null is a valid choice of nothing. A rate of
// 1.999 is rounded to two decimals and gives 2; 6 is above the limit of 5 and is refused.
test.each<[ProfileField, string, unknown]>([
  ['appearance', '"dark"', 'dark'],
  ['appearance', ' dark ', 'dark'],
  ['appearance', '"Dark"', undefined],
  ['appearance', '1', undefined],
  ['keepHistory', '"month"', '30days'],
  ['keepHistory', 'year', 'year'],
  ['language', 'en-GB', 'en-GB'],
  ['language', 'e', undefined],
  ['language', '"e"', undefined],
  ['language', 'null', null],
  ['language', '', null],
  ['translateInto', '{"code":"de"}', 'de'],
  ['translateInto', '{"code":null}', 'en'],
  ['translateInto', '{}', undefined],
  ['translateInto', '["de"]', undefined],
  ['translateInto', '', 'en'],
  ['translateInto', '"German"', undefined],
  ['soundEffects', '"false"', false],
  ['soundEffects', 'true', true],
  ['soundEffects', 'yes', undefined],
  ['voice', '" anna "', 'anna'],
  ['voice', '""', null],
  ['voice', '"Anna"', undefined],
  ['readRate', '"2"', 2],
  ['readRate', '1.999', 2],
  ['readRate', '6', undefined],
  ['readRate', '""', undefined],
  ['silencedMeetingApps', '["b"," a","","b"]', ['a', 'b']],
  ['silencedMeetingApps', '["a",1]', undefined],
])('%s: %s stands for %j', (field, text, value) => {
  expect(decodeField(field, text)).toEqual(value)
})

type Row = { account?: string; device?: string }

let rows: Record<string, Row>
const store = {
  available: true,
  // The key also serves as the row's id, so `deleteSettingRow` finds the same entry again.
  inspectAccountSetting(key: string) {
    const { account = null, device = null } = rows[key] ?? {}
    return { accountValue: account, legacyDeviceValue: device, deviceRowIds: device === null ? [] : [key] }
  },
  deleteSettingRow: (key: string) => void delete rows[key]!.device,
  setAccountSetting(key: string, account: string) {
    // Replaces the whole entry, so a device value under this key goes with it.
    rows[key] = { account }
  },
}

beforeEach(() => {
  rows = {}
})

describe('what the account says', () => {
  const here: Settings = { ...DEFAULT_SETTINGS, keepHistory: '30days', accent: 'sky' }

  it('changes the settings here, and nothing that it doesn’t name or that can’t be read', () => {
    // The rate isn't a number and is skipped, and the accent equals the one here, so neither
    // enters the patch. `translate_into` is the older key, read because `translate_to` has no row.
    rows = {
      appearance_mode: { account: '"dark"' },
      listen_rate: { account: 'fast' },
      brand_accent: { account: '"sky"' },
      translate_into: { account: '"fr"' },
    }
    expect(reconcilePersonalProfileFromStore(store, here)).toEqual({
      patch: { appearance: 'dark', translateInto: 'fr' },
      mutatedStore: false,
    })
  })

  it('is all that counts after another person: the rest goes back to its default', () => {
    rows = { brand_accent: { account: 'solar' } }
    const { patch } = reconcilePersonalProfileFromStore(store, here, { resetMissingToDefaults: true })
    // Only `keepHistory` and `accent` differ from the defaults in `here`. The first has no row and
    // is reset; the second takes the account's value instead of its default.
    expect(patch).toEqual({ keepHistory: 'forever', accent: 'solar' })
  })

  it('takes the place of what single devices chose', () => {
    rows = {
      sound_effects: { account: 'true', device: 'false' },
      keep_history: { device: 'month' },
      phone_style: { device: '{"tone":"formal","finalPeriod":false}' },
    }
    // The device's `sound_effects` row is deleted because the account has a value, which makes
    // `mutatedStore` true. `keep_history` has only a device value: it is applied here, but its row
    // stays until promotion is asked for.
    expect(reconcilePersonalProfileFromStore(store, DEFAULT_SETTINGS)).toEqual({
      patch: { keepHistory: '30days' },
      mutatedStore: true,
    })
    expect(rows.keep_history).toEqual({ device: 'month' })

    // Promotion copies the stored text, so `keep_history` becomes month and not the decoded
    // 30days. The style text alone is parsed and written anew, which fills in its other fields.
    reconcilePersonalProfileFromStore(store, DEFAULT_SETTINGS, { promoteLegacyDeviceRows: true })
    expect(rows).toEqual({
      sound_effects: { account: 'true' },
      keep_history: { account: 'month' },
      phone_style: {
        account: '{"tone":"formal","finalPeriod":true,"finalPeriodExplicit":true,"lists":"bullets"}',
      },
    })
  })
})

test('the account hears only what the person changed, as the settings hold it now', () => {
  const push = (patch: Partial<Settings>) => {
    rows = {}
    // The settings passed here differ from the patches on purpose: the patch decides which fields
    // are sent, the settings decide their values.
    pushPersonalSettingsPatchToStore(
      store,
      { ...DEFAULT_SETTINGS, scheduledMeetingNotifications: false },
      patch,
    )
    return rows
  }
  expect(push({ microphone: 'usb', hotkey: 'fn' })).toEqual({})
  // The account gets the rate 1 that the settings hold, not the 9 of the patch. A field that is
  // undefined counts as unchanged.
  expect(push({ readRate: 9, voice: undefined })).toEqual({ listen_rate: { account: '1' } })
  // The one switch marks both fields as edited, but each is sent with its own value from the
  // settings: false and true.
  expect(push({ meetingNotifications: false })).toEqual({
    scheduled_meeting_notifications: { account: 'false' },
    auto_detected_meeting_notifications: { account: 'true' },
  })
})
