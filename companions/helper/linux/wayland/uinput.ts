import { closeSync, openSync, writeSync } from 'node:fs'
import { isAtComputer, OWN_KEYBOARD, UINPUT } from './devices'
import { control } from './native'

const ALLOW_EVENTS = 0x40045564
const ALLOW_KEY = 0x40045565
const DESCRIBE = 0x405c5503
const PLUG_IN = 0x5501
const KEY_EVENT = 1
const LAST_KEY = 247
const USB = 3

/** X counts keys from 8 on, the kernel from 0. */
export const X_OFFSET = 8

/** A keyboard that the kernel believes to be plugged in. What it presses reaches every window. */
export class PlayedKeyboard {
  private file = 0

  /** Answers whether there is one. Desktops need a moment to notice it, so it should be there before it is used. */
  plugIn(): boolean {
    if (this.file || !isAtComputer()) return isAtComputer()
    const file = openSync(UINPUT, 'w')
    control(file, ALLOW_EVENTS, KEY_EVENT)
    for (let key = 1; key <= LAST_KEY; key++) control(file, ALLOW_KEY, key)
    const description = Buffer.alloc(92)
    description.writeUInt16LE(USB)
    description.write(OWN_KEYBOARD, 8)
    control(file, DESCRIBE, description)
    control(file, PLUG_IN)
    this.file = file
    return true
  }

  move(keycode: number, down: boolean): void {
    if (!this.plugIn()) return
    const event = Buffer.alloc(48)
    event.writeUInt16LE(KEY_EVENT, 16)
    event.writeUInt16LE(keycode - X_OFFSET, 18)
    event.writeInt32LE(down ? 1 : 0, 20)
    // The empty event behind it says that it is complete.
    writeSync(this.file, event)
  }

  /** Presses keys together, in the order given. */
  press(...keycodes: number[]): void {
    for (const keycode of keycodes) this.move(keycode, true)
    for (const keycode of keycodes.reverse()) this.move(keycode, false)
  }

  unplug(): void {
    if (this.file) closeSync(this.file)
  }
}
