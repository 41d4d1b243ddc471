/*
 * Checks how key presses turn into dictation keys, shortcuts and key caps, and with what words a
 * shortcut is refused. Recording has a memory: `capture` plays a whole sequence into one
 * `KeyCapture`, and the `comboStep` test shares one set of held caps, so the order of presses
 * matters within a case.
 */
import { expect, test } from 'vitest'
import { defaultShortcutsForPlatform } from '../../shared/shortcuts'
import {
  comboMatchesEvent,
  comboStep,
  dictationKeyCapture,
  keyCapOfEvent,
  newKeyCapture,
} from './shortcut-keys'
import { shortcutProblem } from './shortcut-rules'

/** Presses "+ControlLeft" and lets go "-ControlLeft"; answers what the presses have chosen. */
function capture(platform: string, presses: string): string[] {
  const keys = newKeyCapture()
  return presses.split(' ').flatMap((press) => {
    // "+AltRight=AltGraph" gives the code `AltRight` and the key `AltGraph`. Without "=" the key
    // is undefined and falls back to its default.
    const [code = '', key] = press.slice(1).split('=')
    // A null becomes an empty array, which `flatMap` drops, so only the presses that chose
    // something are listed.
    return dictationKeyCapture(keys, code, press[0] === '+', platform, key) ?? []
  })
}

// Left Windows alone is "invalid" only when let go, since until then it may still become Ctrl with
// Windows. With Ctrl held, A answers "invalid" at once and marks the capture as mixed, so letting
// go of Ctrl adds no second answer.
test.each([
  ['win32', '+AltRight -AltRight', ['rightAlt']],
  ['win32', '+ControlLeft +MetaLeft', ['ctrlWin']],
  ['linux', '+MetaRight +ControlRight', ['ctrlSuper']],
  ['linux', '+MetaLeft -MetaLeft', ['leftSuper']],
  ['win32', '+MetaLeft -MetaLeft', ['invalid']],
  ['win32', '+ControlLeft +KeyA -KeyA -ControlLeft', ['invalid']],
  ['win32', '+ShiftLeft +AltLeft -AltLeft -ShiftLeft', []],
  // Each key comes from the page and from the helper.
  ['linux', '+ShiftRight +ShiftRight -ShiftRight -ShiftRight', ['rightShift']],
  ['linux', '+ShiftLeft +ShiftLeft +AltLeft +AltLeft -AltLeft -AltLeft -ShiftLeft -ShiftLeft', []],
  // Windows sends a left Ctrl before AltGr, and the helper tells of it before or after the page.
  ['win32', '+ControlLeft +AltRight=AltGraph -ControlLeft -AltRight', ['rightAlt']],
  ['win32', '+ControlLeft +AltRight +ControlLeft +AltRight=AltGraph -ControlLeft -AltRight', ['rightAlt']],
  ['win32', '+ControlLeft +AltRight=AltGraph +ControlLeft +AltRight -ControlLeft -AltRight', ['rightAlt']],
])('on %s the dictation key of %s is %j', (platform, presses, wanted) => {
  expect(capture(platform, presses)).toEqual(wanted)
})

test('a shortcut ends with its last key, or with letting go one of two modifiers', () => {
  const held = new Set<string>()
  const step = (code: string, key: string, down: boolean, platform = 'darwin') =>
    comboStep(held, { code, key }, down, platform)
  expect(step('MetaLeft', 'Meta', true)).toEqual({ show: ['⌘'] })
  expect(step('KeyJ', 'j', true)).toEqual({ pick: ['⌘', 'J'] })
  // Picking ⌘ J left ⌘ in `held`. It now comes up as the only one, which picks nothing.
  expect(step('MetaLeft', 'Meta', false)).toEqual({ show: [] })
  step('ControlLeft', 'Control', true)
  step('AltLeft', 'Alt', true)
  expect(step('AltLeft', 'Alt', false)).toEqual({ pick: ['⌃', '⌥'] })
  // Letting go of Alt took only ⌥ out, so ⌃ would still be held in the next steps.
  held.clear()
  step('ControlLeft', 'Control', true, 'win32')
  // The AltGr press takes out the Ctrl that came just before it.
  expect(step('AltRight', 'AltGraph', true, 'win32')).toEqual({ show: ['right Alt'] })
  // Null rather than `show`: a masked press changes nothing.
  expect(step('', 'Unidentified', true, 'win32')).toBeNull()
})

const SHORTCUTS = { ...defaultShortcutsForPlatform('darwin'), ask: ['⌘', 'J'] }

test.each([
  ['darwin', 'Ctrl C', null],
  ['darwin', '⌘ V', '⌘ V already pastes on every Mac. Pick other keys.'],
  ['darwin', 'J ⌘', '⌘ J already opens Ask. Pick other keys.'],
  ['darwin', 'right⌥', 'right ⌥ alone is the dictation key. Add another key.'],
  ['darwin', '⌥', '⌥ alone fires while you type. Add a letter, such as right ⌥ E.'],
  ['darwin', '⌃ ⌥', null],
  ['darwin', 'K', 'Ravvel can’t watch K. Use fn, ⌘, ⌥ or ⌃ with a letter or a number.'],
  ['win32', 'Ctrl Win', null],
  ['win32', 'fn K', 'Ravvel can’t watch Ctrl + Win. Use Ctrl, Win or Alt with a letter or a number.'],
  ['linux', 'Super L', 'Super L already locks the screen on Linux. Pick other keys.'],
  ['linux', 'Ctrl Del', 'Ravvel can’t watch Ctrl Del. Use Ctrl, Super or Alt with a letter or a number.'],
])('on %s the keys %s: %s', (platform, keys, wanted) => {
  // "right ⌥" holds a blank itself, so the table writes it without one to survive the split.
  const row = keys.split(' ').map((key) => key.replace('right⌥', 'right ⌥'))
  expect(shortcutProblem('edit', row, SHORTCUTS, 'right ⌥', platform)).toBe(wanted)
})

test('the two keys that dictate together are no shortcut', () => {
  // The keys stand in the other order than in the dictation key, and are still known as the same
  // pair.
  const problem = shortcutProblem('edit', ['Win', 'Ctrl'], SHORTCUTS, 'Ctrl + Win', 'win32')
  expect(problem).toBe('Ctrl Win alone is the dictation key. Add another key.')
})

test('a key is called by its place, and never by another one that types the same', () => {
  // Without a `keyCode` it counts as 0, outside the letters 65 to 90, so the caps below come out
  // alike on each platform.
  const event = (code: string, key: string, held: object = {}) => ({
    code,
    key,
    ...{ metaKey: false, altKey: false, ctrlKey: false, shiftKey: false },
    ...held,
  })
  // The key beside T on a German keyboard.
  const besideT = { ...event('KeyY', 'z'), keyCode: 90 }
  // Off the Mac, `keyCode` 90 decides and gives Z; the Mac goes by the place `KeyY`.
  expect(['darwin', 'win32', 'linux'].map((it) => keyCapOfEvent(besideT, it))).toEqual(['Y', 'Z', 'Z'])
  expect(keyCapOfEvent(event('Backspace', 'Backspace'))).toBe('Delete')
  expect(keyCapOfEvent(event('Delete', 'Delete'))).toBe('Del')
  // "1" is already the cap of `Digit1`, so the code stands in for it.
  expect(keyCapOfEvent(event('Numpad1', '1'))).toBe('Numpad1')

  const askKeys = ['⌘', 'J']
  expect(comboMatchesEvent(askKeys, event('KeyJ', 'j', { metaKey: true }))).toBe(true)
  // Modifiers must match exactly: a Shift too many is as wrong as a missing ⌘.
  expect(comboMatchesEvent(askKeys, event('KeyJ', 'J', { metaKey: true, shiftKey: true }))).toBe(false)
  // An event has no flag for fn, so such a shortcut is not matched here.
  expect(comboMatchesEvent(['fn', 'J'], event('KeyJ', 'j'))).toBe(false)
  // Nor is one that ends with a modifier.
  expect(comboMatchesEvent(['⌃', '⌥'], event('AltLeft', 'Alt', { ctrlKey: true }))).toBe(false)
})
