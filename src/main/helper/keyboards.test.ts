import { expect, it } from 'vitest'
import { keyboardSpec, parseIoregKeyboards } from './keyboards'

it('finds the keyboards among the devices of a Mac', () => {
  const listing = `+-o Keyboard  <class IOHIDDevice>
  | {
  |   "PrimaryUsagePage" = 1
  |   "PrimaryUsage" = 6
  |   "Built-In" = Yes
  | }
+-o Mouse  <class IOHIDDevice>
  |   "PrimaryUsagePage" = 1
  |   "PrimaryUsage" = 2
+-o Other  <class IOHIDDevice>
  |   "Product" = "Magic Keyboard with Numeric Keypad"
  |   "VendorID" = 1452
  |   "PrimaryUsagePage" = 1
  |   "PrimaryUsage" = 6`
  expect(parseIoregKeyboards(listing)).toEqual([
    { name: 'Keyboard', vendorId: null, builtIn: true },
    { name: 'Magic Keyboard with Numeric Keypad', vendorId: 1452, builtIn: false },
  ])
})

const builtIn = { name: 'Keyboard', vendorId: null, builtIn: true }
const magic = { name: 'Magic Keyboard', vendorId: 1452, builtIn: false }
const other = { name: 'Keys', vendorId: 1, builtIn: false }

it.each([
  ['darwin', [], 'iso', 'en', { kind: 'macbook', layout: 'iso' }],
  ['darwin', [builtIn, other], undefined, 'ja', { kind: 'macbook', layout: 'jis' }],
  ['darwin', [builtIn, magic], undefined, 'en', { kind: 'apple', layout: 'ansi', numpad: false }],
  ['darwin', [other], 'iso', 'en', { kind: 'pc', layout: 'ansi' }],
  ['win32', [], undefined, 'ja', { kind: 'pc', layout: 'jis', altGr: true }],
  ['linux', [], undefined, 'de', { kind: 'pc', layout: 'iso', altGr: true, linux: true }],
] as const)(
  'draws, on %s with %o, layout %s and language %s, %o',
  async (platform, keyboards, layout, locale, spec) => {
    const helper = { call: async () => ({ event: 'keyboardLayout', altGr: true }) }
    const env = { RAVVEL_E2E_KEYBOARDS: JSON.stringify(keyboards) }
    expect(await keyboardSpec({ helper, platform, env, layout: () => layout, locale: () => locale })).toEqual(
      spec,
    )
  },
)
