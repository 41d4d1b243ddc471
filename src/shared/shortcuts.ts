import { type HelperShortcut, PUNCTUATION_KEY_CODES } from '@ravvel/contract/helper'
import { type Platform, thisPlatform } from './platform'

/** The keys that can start a dictation, by platform, in the order in which they are offered. */
const MAC_HOTKEYS = ['rightOption', 'fn', 'rightCommand', 'rightControl', 'leftOption'] as const
const WINDOWS_HOTKEYS = [
  'rightAlt',
  'ctrlWin',
  'rightCtrl',
  'rightShift',
  'leftAlt',
  'leftCtrl',
  'leftShift',
] as const
const LINUX_HOTKEYS = [
  'rightAlt',
  'ctrlSuper',
  'rightCtrl',
  'rightShift',
  'leftAlt',
  'leftCtrl',
  'leftShift',
  'rightSuper',
  'leftSuper',
] as const

export type Hotkey =
  (typeof MAC_HOTKEYS)[number] | (typeof WINDOWS_HOTKEYS)[number] | (typeof LINUX_HOTKEYS)[number]

export const ALL_HOTKEYS: readonly Hotkey[] = [
  ...new Set<Hotkey>([...MAC_HOTKEYS, ...WINDOWS_HOTKEYS, ...LINUX_HOTKEYS]),
]

/** The right Option or Alt key inside a chord: the left one still types its characters. */
export const RIGHT_OPTION_CAP = 'right ⌥'
export const RIGHT_ALT_CAP = 'right Alt'

interface HotkeyNames {
  mac: string
  win: string
  linux: string
  /** The key as a shortcut's row of key caps writes it. */
  cap: string
  /** The platform that the name alone gives away. */
  only?: Platform
}

const HOTKEY_NAMES: Record<Hotkey, HotkeyNames> = {
  fn: { mac: 'fn', win: 'Ctrl + Win', linux: 'Ctrl + Super', cap: 'fn', only: 'darwin' },
  rightOption: {
    mac: 'right ⌥',
    win: 'right Alt',
    linux: 'right Alt',
    cap: RIGHT_OPTION_CAP,
    only: 'darwin',
  },
  rightCommand: { mac: 'right ⌘', win: 'Right Win', linux: 'Right Super', cap: '⌘', only: 'darwin' },
  rightControl: { mac: 'right ⌃', win: 'Right Ctrl', linux: 'Right Ctrl', cap: '⌃', only: 'darwin' },
  leftOption: { mac: 'left ⌥', win: 'Left Alt', linux: 'Left Alt', cap: '⌥', only: 'darwin' },
  ctrlWin: { mac: 'Ctrl + Win', win: 'Ctrl + Win', linux: 'Ctrl + Super', cap: 'Ctrl + Win', only: 'win32' },
  ctrlSuper: {
    mac: 'Ctrl + Super',
    win: 'Ctrl + Win',
    linux: 'Ctrl + Super',
    cap: 'Ctrl + Super',
    only: 'linux',
  },
  rightAlt: { mac: 'right ⌥', win: 'right Alt', linux: 'right Alt', cap: RIGHT_ALT_CAP },
  leftAlt: { mac: 'left ⌥', win: 'Left Alt', linux: 'Left Alt', cap: 'Alt' },
  rightCtrl: { mac: 'right ⌃', win: 'Right Ctrl', linux: 'Right Ctrl', cap: 'Ctrl' },
  leftCtrl: { mac: 'left ⌃', win: 'Left Ctrl', linux: 'Left Ctrl', cap: 'Ctrl' },
  rightShift: { mac: 'right ⇧', win: 'Right Shift', linux: 'Right Shift', cap: 'Shift' },
  leftShift: { mac: 'left ⇧', win: 'Left Shift', linux: 'Left Shift', cap: 'Shift' },
  rightSuper: { mac: 'right ⌘', win: 'Right Win', linux: 'Right Super', cap: 'Super', only: 'linux' },
  leftSuper: { mac: 'left ⌘', win: 'Left Win', linux: 'Left Super', cap: 'Super', only: 'linux' },
}

export const HOTKEY_CAP = Object.fromEntries(
  ALL_HOTKEYS.map((key) => [key, HOTKEY_NAMES[key].cap]),
) as Record<Hotkey, string>

/** The platform that a hotkey's name belongs to; undefined for names that every PC shares. */
function platformOfHotkey(hotkey: string): Platform | undefined {
  return HOTKEY_NAMES[hotkey as Hotkey]?.only
}

export function hotkeyLabel(hotkey: string, platform: string = thisPlatform()): string {
  const names = Object.hasOwn(HOTKEY_NAMES, hotkey)
    ? HOTKEY_NAMES[hotkey as Hotkey]
    : HOTKEY_NAMES.rightOption
  return platform === 'win32' ? names.win : platform === 'linux' ? names.linux : names.mac
}

/** Keys that type characters together with another one: a press is a dictation only when held alone. */
export function hotkeyTypesCharacters(hotkey: string): boolean {
  return ['rightOption', 'leftOption', 'rightAlt', 'leftAlt'].includes(hotkey)
}

export function defaultHotkeyForPlatform(platform: string): Hotkey {
  return platform === 'win32' || platform === 'linux' ? 'rightAlt' : 'rightOption'
}

export function previousDefaultHotkey(platform: string): Hotkey {
  return platform === 'win32' ? 'ctrlWin' : platform === 'linux' ? 'ctrlSuper' : 'fn'
}

export const SHORTCUT_NAMES = ['edit', 'ask', 'listen', 'translate'] as const
export type ShortcutName = (typeof SHORTCUT_NAMES)[number]
export type Shortcuts = Record<ShortcutName, string[]>

/** A shortcut that left a letter which the keyboard's AltGr types. */
export interface ShortcutMove {
  letter: string
  char: string
  keys: string[]
}

const defaultsWith = (cap: string): Shortcuts => ({
  edit: [cap, 'E'],
  ask: [cap, 'A'],
  listen: [cap, 'L'],
  translate: [cap, 'T'],
})

/** Two earlier generations of defaults, newest last, which migrations recognise. */
export const PREVIOUS_SHORTCUT_DEFAULTS: Record<Platform, Record<ShortcutName, [string[], string[]]>> = {
  darwin: {
    edit: [
      ['fn', '⌥'],
      ['⌥', 'E'],
    ],
    ask: [
      ['⌘', 'J'],
      ['⌥', 'A'],
    ],
    listen: [
      ['fn', 'L'],
      ['⌥', 'L'],
    ],
    translate: [
      ['fn', 'T'],
      ['⌥', 'T'],
    ],
  },
  win32: {
    edit: [
      ['Ctrl', 'Win', 'Alt'],
      ['Alt', 'E'],
    ],
    ask: [
      ['Ctrl', 'J'],
      ['Alt', 'A'],
    ],
    listen: [
      ['Ctrl', 'Win', 'L'],
      ['Alt', 'L'],
    ],
    translate: [
      ['Ctrl', 'Win', 'T'],
      ['Alt', 'T'],
    ],
  },
  linux: {
    edit: [
      ['Ctrl', 'Super', 'Alt'],
      ['Alt', 'E'],
    ],
    ask: [
      ['Ctrl', 'J'],
      ['Alt', 'A'],
    ],
    listen: [
      ['Ctrl', 'Super', 'L'],
      ['Alt', 'L'],
    ],
    translate: [
      ['Ctrl', 'Super', 'T'],
      ['Alt', 'T'],
    ],
  },
}

/** A fresh record: callers may change it. */
export function defaultShortcutsForPlatform(platform: string): Shortcuts {
  return defaultsWith(platform === 'win32' || platform === 'linux' ? RIGHT_ALT_CAP : RIGHT_OPTION_CAP)
}

type CapMap = Record<string, string>

const capMap = (caps: {
  ctrl: string
  alt: string
  meta: string
  shift: string
  fn: string
  rightAlt: string
  esc?: string
}): CapMap => {
  const map: CapMap = { fn: caps.fn }
  const say = (label: string, ...written: string[]) => {
    for (const word of written) map[word] = label
  }
  say(caps.ctrl, '⌃', 'control', 'ctrl')
  say(caps.alt, '⌥', 'option', 'opt', 'alt')
  say(caps.meta, '⌘', 'cmd', 'command', 'meta', 'win', 'super')
  say(caps.shift, '⇧', 'shift')
  say(caps.rightAlt, 'right ⌥', 'right alt', 'rightoption', 'rightalt')
  if (caps.esc) map.esc = caps.esc
  return map
}

/** How a key cap written for any platform reads on a given one. */
const TO_MAC_CAP = capMap({
  ctrl: '⌃',
  alt: '⌥',
  meta: '⌘',
  shift: '⇧',
  fn: 'fn',
  rightAlt: RIGHT_OPTION_CAP,
})
const TO_WIN_CAP = capMap({
  ctrl: 'Ctrl',
  alt: 'Alt',
  meta: 'Win',
  shift: 'Shift',
  fn: 'Ctrl + Win',
  rightAlt: RIGHT_ALT_CAP,
  esc: 'Esc',
})
const TO_LINUX_CAP = capMap({
  ctrl: 'Ctrl',
  alt: 'Alt',
  meta: 'Super',
  shift: 'Shift',
  fn: 'Ctrl + Super',
  rightAlt: RIGHT_ALT_CAP,
  esc: 'Esc',
})

/** Key caps that are modifiers, with the names that the native helper watches them by. */
const MODS: CapMap = {
  fn: 'fn',
  [RIGHT_OPTION_CAP]: 'rightOption',
  '⌘': 'cmd',
  '⌥': 'option',
  '⌃': 'control',
  '⇧': 'shift',
}
const PC_MODS: CapMap = {
  [RIGHT_ALT_CAP]: 'rightAlt',
  Ctrl: 'control',
  Alt: 'alt',
  Shift: 'shift',
  '⌃': 'control',
  '⌥': 'alt',
  '⇧': 'shift',
}
const WIN_MODS: CapMap = { ...PC_MODS, Win: 'win', '⌘': 'win' }
const LINUX_MODS: CapMap = { ...PC_MODS, Super: 'super', Win: 'super', '⌘': 'super' }

const MOD_ORDER = ['fn', '⌃', RIGHT_OPTION_CAP, '⌥', '⇧', '⌘']
const WIN_MOD_ORDER = ['Ctrl', 'Win', RIGHT_ALT_CAP, 'Alt', 'Shift']
const LINUX_MOD_ORDER = ['Ctrl', 'Super', RIGHT_ALT_CAP, 'Alt', 'Shift']

/** macOS virtual key codes by place on the US layout. */
const KEY_CODES: Record<string, number> = {
  A: 0,
  S: 1,
  D: 2,
  F: 3,
  H: 4,
  G: 5,
  Z: 6,
  X: 7,
  C: 8,
  V: 9,
  B: 11,
  Q: 12,
  W: 13,
  E: 14,
  R: 15,
  Y: 16,
  T: 17,
  '1': 18,
  '2': 19,
  '3': 20,
  '4': 21,
  '6': 22,
  '5': 23,
  '=': 24,
  '9': 25,
  '7': 26,
  '-': 27,
  '8': 28,
  '0': 29,
  ']': 30,
  O: 31,
  U: 32,
  '[': 33,
  I: 34,
  P: 35,
  Return: 36,
  L: 37,
  J: 38,
  "'": 39,
  K: 40,
  ';': 41,
  '\\': 42,
  ',': 43,
  '/': 44,
  N: 45,
  M: 46,
  '.': 47,
  Tab: 48,
  Space: 49,
  '`': 50,
  Delete: 51,
  F5: 96,
  F6: 97,
  F7: 98,
  F3: 99,
  F8: 100,
  F9: 101,
  F11: 103,
  F10: 109,
  F12: 111,
  F4: 118,
  F2: 120,
  F1: 122,
}

export const LETTERS = [...'ABCDEFGHIJKLMNOPQRSTUVWXYZ']

/** Windows virtual-key codes; the Linux helper takes them as well. */
const WIN_KEY_CODES: Record<string, number> = {
  ...Object.fromEntries([...LETTERS, ...'0123456789'].map((key) => [key, key.charCodeAt(0)])),
  ...Object.fromEntries(Array.from({ length: 12 }, (_, i) => [`F${i + 1}`, 112 + i])),
  Space: 32,
  Return: 13,
  Enter: 13,
  Tab: 9,
  Delete: 8,
  Backspace: 8,
  ...PUNCTUATION_KEY_CODES,
}

const keyTables = (platform: string) =>
  platform === 'win32'
    ? { caps: TO_WIN_CAP, mods: WIN_MODS, order: WIN_MOD_ORDER, codes: WIN_KEY_CODES }
    : platform === 'linux'
      ? { caps: TO_LINUX_CAP, mods: LINUX_MODS, order: LINUX_MOD_ORDER, codes: WIN_KEY_CODES }
      : { caps: TO_MAC_CAP, mods: MODS, order: MOD_ORDER, codes: KEY_CODES }

const own = <T>(table: Record<string, T>, key: string): T | undefined =>
  Object.hasOwn(table, key) ? table[key] : undefined

/** One key cap as the platform writes it; letters, digits and unknown keys stay as they are. */
export function formatKeycap(key: string, platform = 'darwin'): string {
  const { caps } = keyTables(platform)
  const label = key.trim()
  return own(caps, label) ?? own(caps, label.toLowerCase()) ?? label
}

export function formatKeycaps(keys: string[], platform: string): string[] {
  return keys.map((key) => formatKeycap(key, platform))
}

/** Whether the helper can watch the key as one that is held while another is pressed. */
export const isModifierCap = (cap: string, platform: string): boolean =>
  own(keyTables(platform).mods, cap) !== undefined

/** A shortcut's row: its modifiers in the platform's order, then at most one other key. */
export function normalKeys(keys: string[], platform = 'darwin'): string[] {
  const { order } = keyTables(platform)
  const caps = keys.map((key) =>
    order === MOD_ORDER && order.includes(key) ? key : formatKeycap(key, platform),
  )
  const other = caps.find((cap) => !order.includes(cap))
  return [...order.filter((mod) => caps.includes(mod)), ...(other === undefined ? [] : [other])]
}

/** Null when the keys can't be watched: one key or modifier alone, a capital letter, or a key without a code. */
export function helperSpec(name: string, keys: string[], platform = 'darwin'): HelperShortcut | null {
  const { mods, codes } = keyTables(platform)
  const row = normalKeys(keys, platform)
  const modifiers = row.flatMap((cap) => own(mods, cap) ?? [])
  const key = row.find((cap) => own(mods, cap) === undefined)
  if (key === undefined) return modifiers.length > 1 ? { name, modifiers } : null
  const keyCode = own(codes, key)
  const types = modifiers.every((modifier) => modifier === 'shift') && !/^F\d+$/.test(key)
  return keyCode === undefined || modifiers.length === 0 || types ? null : { name, keyCode, modifiers }
}

/** Whether every key of the dictation key occurs in one shortcut; left and right count as the same key. */
export function hotkeySharesModifierWithShortcuts(
  hotkey: string | undefined,
  shortcuts: Partial<Shortcuts> | undefined,
  platform = 'darwin',
): boolean {
  const cap = hotkey === undefined ? undefined : own(HOTKEY_CAP as Record<string, string>, hotkey)
  if (cap === undefined || !shortcuts) return false
  const on = platformOfHotkey(hotkey!) ?? platform
  const parts = (label: string) =>
    formatKeycap(label, on)
      .split(' + ')
      .map((part) => part.replace(/^right /, ''))
  const wanted = cap.split(' + ').flatMap(parts)
  return Object.values(shortcuts).some((row) => {
    const held = Array.isArray(row) ? row.flatMap(parts) : []
    return wanted.every((part) => held.includes(part))
  })
}

/** The letter of a shortcut that is exactly right Alt and one capital letter. */
export function rightAltLetter(keys: string[], platform: string): string | null {
  const [cap, letter, ...more] = normalKeys(keys, platform)
  return cap === RIGHT_ALT_CAP && more.length === 0 && /^[A-Z]$/.test(letter ?? '') ? letter! : null
}
