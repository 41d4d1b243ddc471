import { Refusal } from '../../lines'
import { LinuxHands } from '../hands'
import { isCapsLockOn } from './devices'
import type { WaylandKeys } from './keys'
import type { RootKeys } from './root-keys'

/** How long the person may still hold a key when others are to be pressed. Another keyboard can't let go of it. */
const LET_GO_MS = 3000
/** Strokes, of three keys at most: the kernel keeps 64 events for a desktop that is busy, two for each key that moves. */
const AT_ONCE = 5

const CAPS_LOCK = 66

/** Presses keys in any window, by a keyboard that we play. */
export class WaylandHands extends LinuxHands {
  constructor(
    private readonly root: RootKeys,
    private readonly keys: WaylandKeys,
  ) {
    super(keys)
  }

  async untilFree(): Promise<boolean> {
    if (await this.keys.areLetGo(0)) return false
    return this.keys.areLetGo(Number.POSITIVE_INFINITY)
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
    if (isLocked) await this.root.press([CAPS_LOCK])
    const pressed = strokes.map((stroke) => {
      const { keycode, shift, altGr } = stroke!
      const held = [shift && keymap.keycodeOf('Shift_L'), altGr && keymap.keycodeOf('ISO_Level3_Shift')]
      return [...held.filter((key) => typeof key === 'number'), keycode]
    })
    for (let typed = 0; typed < pressed.length; typed += AT_ONCE) {
      if (!(await this.root.press(...pressed.slice(typed, typed + AT_ONCE)))) return typed
    }
    if (isLocked) await this.root.press([CAPS_LOCK])
    return characters.length
  }

  protected async press(...names: string[]): Promise<boolean> {
    const keymap = await this.keys.layout()
    const keycodes = names.map((name) => keymap.keycodeOf(name)).filter((key) => key !== undefined)
    // With a key that is still held, they would mean something else.
    return (await this.keys.areLetGo(LET_GO_MS)) && this.root.press(keycodes)
  }
}
