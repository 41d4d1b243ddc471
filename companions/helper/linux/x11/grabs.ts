import type { HelperShortcut } from '@ravvel/contract/helper'
import { ESCAPE, type Modifier, SHORTCUT_MODIFIERS } from '../../keys/keys'
import type { Keymap } from '../keymap'
import type { Display } from './display'

const FROZEN = 0
const FREE = 1
const ANY_MODIFIER = 1 << 15

const CONSUME = 3
const PASS_ON = 5

const BUTTON_EVENTS = 0b1100

/**
 * Keeps shortcuts and the mouse button from reaching the application in front, where they would type a letter, open a
 * menu or leave the page. The server holds a shortcut's key back until we say whose it is, because it can't tell the
 * right Alt key from the left one.
 */
export class Grabs {
  private shortcuts: Combination[] = []
  private escape: Combination[] = []
  private button = 0

  constructor(
    private readonly display: Display,
    isOurs: (keycode: number) => boolean,
  ) {
    display.onEvent(({ name, keycode, time }) => {
      if (name !== 'KeyPress') return
      display.send('AllowEvents', isOurs(keycode) ? CONSUME : PASS_ON, time)
      // The keys' release belongs to the application again, which has seen the modifier go down.
      display.send('UngrabKeyboard', time)
    })
  }

  grabShortcuts(shortcuts: HelperShortcut[], keymap: Keymap): void {
    const keys = shortcuts.flatMap(({ keyCode, modifiers }) => {
      const held = modifiers.map((name) => SHORTCUT_MODIFIERS[name] ?? [])
      return combinations(keyCode, held, keymap)
    })
    this.shortcuts = this.exchange(this.shortcuts, keys)
  }

  /** `held`: the modifiers with which Escape counts; none gives it back. */
  grabEscape(held: Modifier[][][], keymap: Keymap): void {
    const keys = held.flatMap((modifiers) => combinations(ESCAPE, modifiers, keymap))
    this.escape = this.exchange(this.escape, keys)
  }

  private exchange(before: Combination[], now: Combination[]): Combination[] {
    const { display } = this
    for (const { keycode, mask } of before) display.send('UngrabKey', display.root, keycode, mask)
    for (const { keycode, mask } of now) {
      // A combination that the desktop has taken for itself is refused, and then simply passes.
      display.send('GrabKey', display.root, 0, mask, keycode, FREE, FROZEN)
    }
    return now
  }

  grabButton(button: number): void {
    const { display } = this
    if (this.button) display.send('UngrabButton', display.root, this.button, ANY_MODIFIER)
    this.button = button
    if (button)
      display.send('GrabButton', display.root, 0, BUTTON_EVENTS, FREE, FREE, 0, 0, button, ANY_MODIFIER)
  }
}

interface Combination {
  keycode: number
  mask: number
}

/** Every state of the keyboard in which a key counts, with Caps Lock and Num Lock on or off. */
function combinations(keyCode: number | undefined, modifiers: Modifier[][], keymap: Keymap): Combination[] {
  if (keyCode === undefined) return []
  const keycodeOf = (wanted: Modifier | undefined) => [...keymap.keys].find(([, key]) => key === wanted)?.[0]
  const held = modifiers.reduce((mask, [first]) => mask | keymap.maskOf(keycodeOf(first)), 0)
  const capsLock = keymap.maskOf(keymap.keycodeOf('Caps_Lock'))
  const numLock = keymap.maskOf(keymap.keycodeOf('Num_Lock'))
  return [...keymap.keys]
    .filter(([, key]) => key === keyCode)
    .flatMap(([keycode]) =>
      [0, capsLock, numLock, capsLock | numLock].map((locks) => ({ keycode, mask: held | locks })),
    )
}
