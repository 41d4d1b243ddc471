import { setTimeout as pause } from 'node:timers/promises'
import { Refusal } from '../../lines'
import { LinuxHands } from '../hands'
import { isCapsLockOn } from './devices'
import type { WaylandKeys } from './keys'
import type { PlayedKeyboard } from './uinput'

/** How long the person may still hold a key when their text is there. Another keyboard can't let go of it. */
const LET_GO_MS = 3000
const PAUSE_EVERY = 20

const CAPS_LOCK = 66

/** Presses keys in any window, by a keyboard that we play. */
export class WaylandHands extends LinuxHands {
  constructor(
    private readonly keyboard: PlayedKeyboard,
    private readonly keys: WaylandKeys,
  ) {
    super()
  }

  async type(text: string): Promise<number> {
    const keymap = await this.keys.layout()
    const characters = [...text.replaceAll('\r\n', '\n')]
    const strokes = characters.map((character) => keymap.strokeOf(character))
    // Unlike on X11, a character without a key can't be lent one, and which of two layouts is in use isn't known.
    if (keymap.hasSecondLayout || strokes.includes(undefined)) {
      throw new Refusal('unsupported', 'the keyboard has no keys for this text')
    }
    if (!(await this.keys.areLetGo(LET_GO_MS))) return 0
    const isLocked = isCapsLockOn()
    if (isLocked) this.keyboard.press(CAPS_LOCK)
    for (const [index, stroke] of strokes.entries()) {
      const { keycode, shift, altGr } = stroke!
      const held = [shift && keymap.keycodeOf('Shift_L'), altGr && keymap.keycodeOf('ISO_Level3_Shift')]
      this.keyboard.press(...held.filter((key) => typeof key === 'number'), keycode)
      if (index % PAUSE_EVERY === 0) await pause(1)
    }
    if (isLocked) this.keyboard.press(CAPS_LOCK)
    return characters.length
  }

  protected async press(...names: string[]): Promise<void> {
    const keymap = await this.keys.layout()
    const keycodes = names.map((name) => keymap.keycodeOf(name)).filter((key) => key !== undefined)
    // With a key that is still held, they would mean something else.
    if (await this.keys.areLetGo(LET_GO_MS)) this.keyboard.press(...keycodes)
  }
}
