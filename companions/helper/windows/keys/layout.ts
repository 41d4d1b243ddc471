import type { Layout } from '../../system'
import { koffi } from '../native/koffi'
import { altGrLettersOf } from './altgr'

const user32 = koffi.load('user32.dll')
const GetForegroundWindow = user32.func('void *GetForegroundWindow()')
const GetWindowThreadProcessId = user32.func('uint32 GetWindowThreadProcessId(void *window, void *pid)')
const GetKeyboardLayout = user32.func('uintptr GetKeyboardLayout(uint32 thread)')
const MapVirtualKeyExW = user32.func('uint32 MapVirtualKeyExW(uint32 key, uint32 how, uintptr layout)')
const ToUnicodeEx = user32.func(
  'int ToUnicodeEx(uint32 key, uint32 scanCode, void *held, void *text, int length, uint32 flags, uintptr layout)',
)

const TO_SCAN_CODE = 0
const TO_KEY = 3
/** Where right Alt is on every keyboard, and what Korean layouts may have there in its place. */
const RIGHT_ALT = 0xe038
const HANGUL = 0x15
/** Leaves a dead key that the person has just pressed as it is. */
const CHANGE_NOTHING = 4

const DOWN = 0x80
const ALT_GR = [0x11, 0x12, 0xa2, 0xa5]

/** The layout of the window that gets the person's keys. */
export function currentLayout(): bigint {
  const thread = GetWindowThreadProcessId(GetForegroundWindow(), null)
  return BigInt(GetKeyboardLayout(thread))
}

export const readLayout = (layout: bigint): Layout => ({
  altGrLetters: readAltGr(layout),
  changesScript: MapVirtualKeyExW(RIGHT_ALT, TO_KEY, layout) === HANGUL,
})

function readAltGr(layout: bigint): Layout['altGrLetters'] {
  const held = Buffer.alloc(256)
  for (const key of ALT_GR) held[key] = DOWN
  const text = Buffer.alloc(16)
  return altGrLettersOf((key) => {
    const scanCode = MapVirtualKeyExW(key, TO_SCAN_CODE, layout)
    const units = ToUnicodeEx(key, scanCode, held, text, 8, CHANGE_NOTHING, layout)
    return units < 0 ? 'dead' : text.toString('utf16le', 0, 2 * units)
  })
}
