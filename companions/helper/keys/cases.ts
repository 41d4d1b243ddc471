/*
 * Holds, as plain data, a set of shortcuts and the key scripts with the events expected from them.
 * A script is read left to right, and its events must come in the order listed; an empty string
 * means nothing is heard. The scripts show the timing by example: a press of 100 ms is a tap and
 * one of 400 ms a hold, while a second press 200 ms after a tap gives `doubleTap` and one after
 * 400 ms starts anew. Changing a shortcut here changes what the scripts that press it should
 * yield.
 */
import type { HelperShortcut } from '@ravvel/contract/helper'

/**
 * The cases rely on these exact entries. Codes 69 and 84 are the E and T keys in the scripts, and
 * `listen` has no code because its modifiers alone set it off. `rightAlt` names a side, so left
 * Alt with E yields nothing, whereas `control`, `super` and `alt` are met by the left-hand keys.
 * Modifiers must match exactly: right Alt, left Shift and E give `cancel` and not `edit down`.
 * `translate` contains both keys of the `ctrlSuper` dictation key, so `pressStart` is heard before
 * it takes over.
 */
export const SHORTCUTS: HelperShortcut[] = [
  { name: 'edit', keyCode: 69, modifiers: ['rightAlt'] },
  { name: 'translate', keyCode: 84, modifiers: ['control', 'super'] },
  { name: 'listen', modifiers: ['control', 'super', 'alt'] },
]

/**
 * What the application hears of what the person does, on every system. "+rightAlt" presses, "-rightAlt" lets go, letters
 * stand for their own keys, "mouse" for the mouse button, and a number lets so many milliseconds pass.
 */
export const CASES: Array<[what: string, script: string, heard: string, hotkey?: string]> = [
  ['a tap', '+rightAlt 100 -rightAlt', 'pressStart, release, tap'],
  ['a hold', '+rightAlt 800 -rightAlt', 'pressStart, holdStart, release, holdEnd'],
  [
    'two taps',
    '+rightAlt 90 -rightAlt 200 +rightAlt 90 -rightAlt',
    'pressStart, release, tap, doubleTap, release, tap',
  ],
  [
    'three taps: the third begins anew',
    '+rightAlt 50 -rightAlt 50 +rightAlt 50 -rightAlt 50 +rightAlt 50 -rightAlt',
    'pressStart, release, tap, doubleTap, release, tap, pressStart, release, tap',
  ],
  [
    'a slow second tap',
    '+rightAlt 90 -rightAlt 400 +rightAlt 90 -rightAlt',
    'pressStart, release, tap, pressStart, release, tap',
  ],
  [
    'a tap, then a hold',
    '+rightAlt 90 -rightAlt 200 +rightAlt 800 -rightAlt',
    'pressStart, release, tap, doubleTap, holdStart, release, holdEnd',
  ],
  ['typing with the key', '+rightAlt 50 +Q 50 -Q +W -W -rightAlt', 'pressStart, cancel'],
  ['typing during a hold', '+rightAlt 400 +Q -Q -rightAlt', 'pressStart, holdStart, cancel'],
  ['Escape during a hold', '+rightAlt 400 +Escape -Escape -rightAlt', 'pressStart, holdStart, escape'],
  ['another modifier first', '+leftShift +rightAlt 50 -rightAlt -leftShift', ''],
  ['a letter not yet let go', '+A +rightAlt -A 50 -rightAlt', 'pressStart, release, tap'],
  [
    'the mouse button',
    '+mouse 100 -mouse 100 +mouse 100 -mouse',
    'pressStart, release, tap, doubleTap, release, tap',
  ],
  [
    'typing while the mouse button is held',
    '+mouse 400 +Q -Q -mouse',
    'pressStart, holdStart, release, holdEnd',
  ],
  [
    'a key of two, let go in any order and on either side',
    '+leftCtrl +rightSuper 400 -leftCtrl -rightSuper',
    'pressStart, holdStart, release, holdEnd',
    'ctrlSuper',
  ],
  [
    'a second tap with one of two keys',
    '+leftSuper +leftCtrl 50 -leftCtrl 50 +leftCtrl 50 -leftSuper -leftCtrl',
    'pressStart, release, tap, doubleTap, release, tap',
    'ctrlSuper',
  ],
  [
    'a shortcut, which takes over from the dictation key',
    '+rightAlt 50 +E 500 -E -rightAlt',
    'pressStart, edit down, edit up',
  ],
  [
    'a shortcut, which ends with its first key',
    '+rightAlt +E 50 -rightAlt -E',
    'pressStart, edit down, edit up',
  ],
  [
    'a shortcut again while the modifier stays down',
    '+rightAlt +E -E +E -E -rightAlt',
    'pressStart, edit down, edit up, edit down, edit up',
  ],
  ['left Alt where a shortcut has right Alt', '+leftAlt +E -E -leftAlt', ''],
  [
    'a shortcut with a further modifier',
    '+rightAlt +leftShift +E -E -leftShift -rightAlt',
    'pressStart, cancel',
  ],
  [
    'a shortcut of modifiers alone',
    '+leftAlt +leftCtrl +leftSuper 50 -leftAlt -leftCtrl -leftSuper',
    'listen down, listen up',
  ],
  [
    'a shortcut that grows out of a dictation key of two keys',
    '+leftCtrl +leftSuper 50 +T -T -leftSuper -leftCtrl',
    'pressStart, translate down, translate up',
    'ctrlSuper',
  ],
]
