import type { HelperShortcut, MouseButton } from '@ravvel/contract/helper'
import { completes, ESCAPE, isExactly, type Key, type Modifier } from '../../keys/keys'
import { koffi } from '../native/koffi'
import { loop, tell } from '../native/loop'
import { hiddenWindow } from '../native/window'
import { OURS } from './input'

const user32 = koffi.load('user32.dll')
koffi.proto('intptr HookProc(int code, uintptr kind, void *about)')
const SetWindowsHookExW = user32.func(
  'void *SetWindowsHookExW(int kind, HookProc *hook, void *module, uint32 thread)',
)
const UnhookWindowsHookEx = user32.func('int UnhookWindowsHookEx(void *hook)')
const CallNextHookEx = user32.func('intptr CallNextHookEx(void *hook, int code, uintptr kind, void *about)')
const SetTimer = user32.func('uintptr SetTimer(void *window, uintptr id, uint32 ms, void *call)')
const KillTimer = user32.func('int KillTimer(void *window, uintptr id)')
const RegisterRawInputDevices = user32.func(
  'int RegisterRawInputDevices(void *devices, uint32 count, uint32 size)',
)
const GetAsyncKeyState = user32.func('int16 GetAsyncKeyState(int key)')

const KEYBOARD = 13
const MOUSE = 14

const TIMER = 0x113
const RAW_INPUT = 0xff
/** Keyboards, wherever the focus is. */
const RAW_KEYBOARDS = Buffer.from([1, 0, 6, 0, 0, 1, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0])

const KEPT = 1
/** Set in a key's flags when it goes up. */
const UP = 0x80

/** Layouts with AltGr say a left Ctrl before it, with this scan code, which no key has. */
const ALT_GR_CTRL = 0x21d

const MODIFIERS = new Map<number, Modifier>([
  [0xa0, 'leftShift'],
  [0xa1, 'rightShift'],
  [0xa2, 'leftCtrl'],
  [0xa3, 'rightCtrl'],
  [0xa4, 'leftAlt'],
  [0xa5, 'rightAlt'],
  [0x5b, 'leftSuper'],
  [0x5c, 'rightSuper'],
])

/** Korean layouts change the script with these two, and name them after that; only their places tell what they are. */
const KOREAN_KEYS = new Map<number, { scanCode: number; key: Modifier }>([
  [0x15, { scanCode: 0x38, key: 'rightAlt' }],
  [0x19, { scanCode: 0x1d, key: 'rightCtrl' }],
])

function meaningOf(code: number, scanCode: number): Key {
  const korean = KOREAN_KEYS.get(code)
  return korean?.scanCode === scanCode ? korean.key : (MODIFIERS.get(code) ?? code)
}

const BUTTONS: Partial<Record<MouseButton, { down: number; up: number; which: number }>> = {
  middle: { down: 0x207, up: 0x208, which: 0 },
  back: { down: 0x20b, up: 0x20c, which: 1 },
  forward: { down: 0x20b, up: 0x20c, which: 2 },
}

/** Of keys that are kept from all programs, it tells in one way only. */
const MOST_UNTOLD = 2

/** While keys are down: how often we look whether they still are, and how long Windows may take to know of a press. */
const LOOK_MS = 200
const SETTLED_MS = 300
/** Windows doesn't know that a key is down which we keep; but held, it repeats itself sooner than this. */
const LONGEST_PAUSE_MS = 1500

export type ToHook = { shortcuts: HelperShortcut[] } | { escape: Modifier[][][] } | { button: MouseButton }

export type FromHook = { code: number; key: Key; down: boolean; kept: boolean } | { button: boolean }

/**
 * Hears every key before any program does, and keeps some from them. Windows waits for our answer with each key that is
 * pressed anywhere, and drops whoever is slow without a word: so this thread does nothing else.
 */
export function hookKeys(): void {
  let shortcuts: HelperShortcut[] = []
  let escapes: Modifier[][][] = []
  let button: MouseButton = 'off'
  const down = new Map<number, { key: Key; since: number; heard: number; kept: boolean; certain: boolean }>()
  let timer = 0
  /** How many keys Windows has asked us about, but hasn't told of in the second way yet; below 0, it asks no more. */
  let asked = 0

  const held = () => [...down.values()].flatMap(({ key }) => (typeof key === 'string' ? [key] : []))

  const isKept = (key: Key): boolean => {
    const modifiers = held()
    if (key === ESCAPE) {
      return escapes.some((groups) =>
        groups.length === 0 ? modifiers.length === 0 : isExactly(groups, modifiers),
      )
    }
    return shortcuts.some((shortcut) => completes(shortcut, key, modifiers))
  }

  const hear = (code: number, key: Key, isDown: boolean): boolean => {
    const before = down.get(code)
    let kept = before?.kept ?? false
    if (isDown) {
      const heard = performance.now()
      const entry = { key, since: before?.since ?? heard, heard, kept, certain: true }
      down.set(code, entry)
      if (!before) entry.kept = kept = isKept(key)
      if (!timer) timer = SetTimer(null, 0, LOOK_MS, null)
    } else {
      down.delete(code)
    }
    tell({ code, key, down: isDown, kept } satisfies FromHook)
    return kept
  }

  /** What is let go while Windows asks for a password or is locked, we never hear. */
  const look = () => {
    const now = performance.now()
    for (const [code, { key, since, heard, kept, certain }] of down) {
      const isUp = kept
        ? now - heard > LONGEST_PAUSE_MS
        : certain && now - since > SETTLED_MS && GetAsyncKeyState(code) >= 0
      if (isUp) hear(code, key, false)
    }
    if (down.size > 0) return
    KillTimer(null, timer)
    timer = 0
  }

  const onKey = koffi.register((code: number, kind: number, about: bigint) => {
    asked = Math.min(asked + 1, MOST_UNTOLD)
    if (code >= 0) {
      const key = koffi.decode.uint32(about)
      const scanCode = koffi.decode(about, 4, 'uint32')
      const isDown = (koffi.decode(about, 8, 'uint32') & UP) === 0
      const isOurs = koffi.decode(about, 16, 'uint32') === OURS
      const pressed = down.get(key)
      if (isOurs && pressed) pressed.certain = false
      if (!isOurs && scanCode !== ALT_GR_CTRL && hear(key, meaningOf(key, scanCode), isDown)) return KEPT
    }
    return CallNextHookEx(null, code, kind, about) === KEPT ? KEPT : 0
  }, 'HookProc *')

  const onMouse = koffi.register((code: number, kind: number, about: bigint) => {
    const wanted = BUTTONS[button]
    if (code >= 0 && wanted && (kind === wanted.down || kind === wanted.up)) {
      const which = koffi.decode(about, 8, 'uint32') >>> 16
      if (which === wanted.which) {
        tell({ button: kind === wanted.down } satisfies FromHook)
        return KEPT
      }
    }
    return CallNextHookEx(null, code, kind, about) === KEPT ? KEPT : 0
  }, 'HookProc *')

  let keyHook = SetWindowsHookExW(KEYBOARD, onKey, null, 0)
  if (!keyHook) return
  let mouseHook: unknown = null
  // Windows tells of every key in a second way, from which we learn that it has ceased to ask us.
  RAW_KEYBOARDS.writeBigUInt64LE(hiddenWindow(), 8)
  RegisterRawInputDevices(RAW_KEYBOARDS, 1, RAW_KEYBOARDS.length)

  loop<ToHook>({
    receive(change) {
      if ('shortcuts' in change) shortcuts = change.shortcuts
      else if ('escape' in change) escapes = change.escape
      else {
        button = change.button
        if (mouseHook) UnhookWindowsHookEx(mouseHook)
        // Every movement of the mouse would wait for us.
        mouseHook = button === 'off' ? null : SetWindowsHookExW(MOUSE, onMouse, null, 0)
      }
    },
    message(kind) {
      if (kind === TIMER) look()
      // A press and its release without a question: Windows has dropped the hook, or another program swallows the keys.
      else if (kind === RAW_INPUT && --asked < -1) {
        asked = 0
        const dropped = keyHook
        keyHook = SetWindowsHookExW(KEYBOARD, onKey, null, 0)
        UnhookWindowsHookEx(dropped)
      }
    },
  })
  UnhookWindowsHookEx(keyHook)
  if (mouseHook) UnhookWindowsHookEx(mouseHook)
}
