/*
 * Pins how key caps are written for each platform, which chords the native helper can watch, and
 * how dictation keys and shortcuts get on together. Platforms are passed in as names, so the cases
 * don't depend on the computer that runs them.
 */
import { expect, test } from 'vitest'
import { avoidAltGrLetters } from './altgr'
import {
  defaultShortcutsForPlatform,
  formatKeycap,
  helperSpec,
  hotkeyLabel,
  hotkeySharesModifierWithShortcuts,
  normalKeys,
} from './shortcuts'

// "constructor" must come back as it is: a plain lookup would find the one that objects inherit.
test.each([
  ['Cmd', 'darwin', '⌘'],
  ['Cmd', 'win32', 'Win'],
  [' Command ', 'linux', 'Super'],
  ['right alt', 'darwin', 'right ⌥'],
  ['esc', 'darwin', 'esc'],
  ['esc', 'linux', 'Esc'],
  ['constructor', 'linux', 'constructor'],
])('the key cap %j reads on %s as %j', (key, platform, label) => {
  expect(formatKeycap(key, platform)).toBe(label)
})

// On Windows fn turns into "Ctrl + Win", which is neither a modifier nor a key with a code; it
// also takes the place of L, so nothing can be watched.
test.each([
  ['darwin', ['right ⌥', 'E'], { keyCode: 14, modifiers: ['rightOption'] }],
  ['win32', ['Ctrl', 'Shift', 'K', 'J'], { keyCode: 75, modifiers: ['control', 'shift'] }],
  ['linux', ['Ctrl', 'Super', 'T'], { keyCode: 84, modifiers: ['control', 'super'] }],
  ['darwin', ['⌘', '⇧'], { modifiers: ['shift', 'cmd'] }],
  ['darwin', ['⌥'], null],
  ['linux', ['E'], null],
  ['linux', ['Shift', 'A'], null],
  ['linux', ['Shift', 'F5'], { keyCode: 116, modifiers: ['shift'] }],
  ['win32', ['Ctrl', 'Up'], null],
  ['win32', ['fn', 'L'], null],
])('on %s the helper watches %j as %j', (platform, keys, spec) => {
  expect(helperSpec('edit', keys, platform)).toEqual(spec && { name: 'edit', ...spec })
})

// The doubled ⌘ collapses, and K is dropped because J came first.
test('a row keeps its modifiers in order and one other key', () => {
  expect(normalKeys(['J', '⌘', '⌘', 'K'])).toEqual(['⌘', 'J'])
})

test('labels of a dictation key follow the platform, also for unknown names', () => {
  expect(['fn', 'rightOption', 'nope'].map((key) => hotkeyLabel(key, 'linux'))).toEqual([
    'Ctrl + Super',
    'right Alt',
    'right Alt',
  ])
})

// Ctrl + J lacks the Win of ctrlWin. Left and right count as one key, so left ⌥ clashes with right
// ⌥ + E.
test('a dictation key shares its modifier with a chord only when the chord holds all of it', () => {
  const defaults = defaultShortcutsForPlatform('win32')
  expect(hotkeySharesModifierWithShortcuts('rightAlt', defaults, 'win32')).toBe(true)
  expect(hotkeySharesModifierWithShortcuts('ctrlWin', { ask: ['Ctrl', 'J'] }, 'win32')).toBe(false)
  expect(hotkeySharesModifierWithShortcuts('leftOption', { edit: ['right ⌥', 'E'] }, 'darwin')).toBe(true)
})

test('shortcuts leave the letters that AltGr types, and fall back to older keys when none is free', () => {
  const shortcuts = defaultShortcutsForPlatform('win32')
  const german = avoidAltGrLetters(shortcuts, { altGr: true, altGrLetters: { E: '€' } }, 'win32')
  expect(german.shortcuts.edit).toEqual(['right Alt', 'D'])
  expect(german.moves).toEqual({ edit: { letter: 'E', char: '€', keys: ['right Alt', 'D'] } })
  expect(shortcuts.edit).toEqual(['right Alt', 'E'])

  // With every letter taken, edit gets the older of its two previous Windows defaults, which has
  // no letter.
  const full = Object.fromEntries([...'ABCDEFGHIJKLMNOPQRSTUVWXYZ'].map((it) => [it, 'ø']))
  const none = avoidAltGrLetters(shortcuts, { altGr: true, altGrLetters: full }, 'win32')
  expect(none.shortcuts.edit).toEqual(['Ctrl', 'Win', 'Alt'])
})
