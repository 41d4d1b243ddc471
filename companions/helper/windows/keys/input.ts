import { koffi } from '../native/koffi'

const user32 = koffi.load('user32.dll')
const SendInput = user32.func('uint32 SendInput(uint32 count, void *inputs, int size)')
const MapVirtualKeyW = user32.func('uint32 MapVirtualKeyW(uint32 key, uint32 how)')

/** Marks the keys that we press ourselves. Those of remote desktops and of tests are injected as well, and count. */
export const OURS = 0x7276_656c

/** A key that means nothing to any program. */
export const NOTHING = 0xe8

const INPUT_BYTES = 40
const KEYBOARD = 1

const EXTENDED = 1
const UP = 2
const CHARACTER = 4

const TO_SCAN_CODE = 0

/** Keys of which a keyboard has two: this flag tells the arrow block from the number pad, and right from left. */
const IS_EXTENDED = new Set([0x2d, 0x2e, 0x23, 0x24, 0x5b, 0x5c, 0xa3, 0xa5])

export interface Move {
  key: number
  flags: number
  /** In a key's place. */
  character?: number
}

const flagsOf = (key: number) => (IS_EXTENDED.has(key) ? EXTENDED : 0)
export const press = (key: number): Move => ({ key, flags: flagsOf(key) })
export const letGo = (key: number): Move => ({ key, flags: flagsOf(key) | UP })
export const tap = (key: number): Move[] => [press(key), letGo(key)]

/** Types a character that needs no key of its own; one outside the first plane takes two. */
export const typeUnit = (character: number): Move[] => [
  { key: 0, flags: CHARACTER, character },
  { key: 0, flags: CHARACTER | UP, character },
]

/** Sends keys together: nothing that the person presses comes between them. */
export function sendKeys(moves: Move[]): void {
  const inputs = Buffer.alloc(INPUT_BYTES * moves.length)
  for (const [index, { key, flags, character }] of moves.entries()) {
    const at = index * INPUT_BYTES
    inputs.writeUInt32LE(KEYBOARD, at)
    inputs.writeUInt16LE(key, at + 8)
    // Remote desktops pass on nothing but scan codes.
    inputs.writeUInt16LE(character ?? MapVirtualKeyW(key, TO_SCAN_CODE), at + 10)
    inputs.writeUInt32LE(flags, at + 12)
    inputs.writeUInt32LE(OURS, at + 24)
  }
  SendInput(moves.length, inputs, INPUT_BYTES)
}
