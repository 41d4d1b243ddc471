import { thisPlatform } from '../../shared/platform'
import { isModifierCap, RIGHT_ALT_CAP, RIGHT_OPTION_CAP } from '../../shared/shortcuts'

/** What a key press says about its key. */
export interface PressedKey {
  code: string
  key: string
  keyCode?: number
}

export interface PressedCombination extends PressedKey {
  metaKey: boolean
  altKey: boolean
  ctrlKey: boolean
  shiftKey: boolean
}

const CAP_OF_CODE: Record<string, string> = {
  Space: 'Space',
  Enter: 'Return',
  Return: 'Return',
  Tab: 'Tab',
  Backspace: 'Delete',
  // Only Backspace can be watched: the key that deletes forwards needs a name that no shortcut has.
  Delete: 'Del',
  Minus: '-',
  Equal: '=',
  BracketLeft: '[',
  BracketRight: ']',
  Backslash: '\\',
  Semicolon: ';',
  Quote: "'",
  Comma: ',',
  Period: '.',
  Slash: '/',
  Backquote: '`',
}
const CAPS = new Set(Object.values(CAP_OF_CODE))

/** What a key has on it on a US keyboard. */
export function capOfPlace(code: string): string | null {
  const place = /^(?:Key([A-Z])|Digit(\d)|(F\d\d?))$/.exec(code)
  if (place) return place[1] ?? place[2] ?? place[3]!
  return Object.hasOwn(CAP_OF_CODE, code) ? CAP_OF_CODE[code]! : null
}

/**
 * The key as a shortcut's row writes it. Macs watch the place of a letter, the other systems what the keyboard's layout
 * has there: on a German one, the key beside T is Y for the former and Z for the latter.
 */
export function keyCapOfEvent({ code, key, keyCode = 0 }: PressedKey, platform = thisPlatform()): string {
  if (platform !== 'darwin' && keyCode >= 65 && keyCode <= 90) return String.fromCharCode(keyCode)
  const place = capOfPlace(code)
  if (place) return place
  const typed = [...key].length === 1 ? key.toUpperCase() : key
  // A key of the number pad types the same digit as another one, which would be watched in its place.
  const isTaken = code !== '' && (CAPS.has(typed) || /^[A-Z\d]$/.test(typed))
  return isTaken ? code : typed
}

type Flag = 'metaKey' | 'altKey' | 'ctrlKey' | 'shiftKey'

const FLAG_OF_WORD: Record<string, Flag> = {
  [RIGHT_OPTION_CAP]: 'altKey',
  [RIGHT_ALT_CAP.toLowerCase()]: 'altKey',
  '⌥': 'altKey',
  alt: 'altKey',
  option: 'altKey',
  '⌘': 'metaKey',
  cmd: 'metaKey',
  command: 'metaKey',
  win: 'metaKey',
  super: 'metaKey',
  meta: 'metaKey',
  '⌃': 'ctrlKey',
  ctrl: 'ctrlKey',
  control: 'ctrlKey',
  '⇧': 'shiftKey',
  shift: 'shiftKey',
}
const FLAGS: Flag[] = ['metaKey', 'altKey', 'ctrlKey', 'shiftKey']

/** For a page that has the focus, where the helper may not hear a shortcut. Left and right count as the same key. */
export function comboMatchesEvent(keys: string[], event: PressedCombination): boolean {
  const flags = keys.map((key) => FLAG_OF_WORD[key.toLowerCase()])
  const last = keys.at(-1)
  if (last === undefined || flags.at(-1) || last.toLowerCase() === 'fn') return false
  const held = flags.slice(0, -1)
  if (held.includes(undefined)) return false
  if (keyCapOfEvent(event).toUpperCase() !== last.toUpperCase()) return false
  return FLAGS.every((flag) => event[flag] === held.includes(flag))
}

/** Windows masks a key that it has used itself with an empty press. */
export const isMask = ({ code, key, keyCode }: PressedKey, platform: string): boolean =>
  platform === 'win32' && (keyCode === 232 || (key === 'Unidentified' && code === ''))

type ByPlatform<T> = Record<'darwin' | 'win32' | 'linux', T>
const own = <T>(table: ByPlatform<T>, platform: string): T =>
  platform === 'win32' || platform === 'linux' ? table[platform] : table.darwin

const PC_HOTKEYS = {
  AltRight: 'rightAlt',
  AltLeft: 'leftAlt',
  ControlRight: 'rightCtrl',
  ControlLeft: 'leftCtrl',
  ShiftRight: 'rightShift',
  ShiftLeft: 'leftShift',
}
const HOTKEY_OF_CODE: ByPlatform<Record<string, string>> = {
  darwin: {
    Fn: 'fn',
    AltRight: 'rightOption',
    AltLeft: 'leftOption',
    MetaRight: 'rightCommand',
    ControlRight: 'rightControl',
  },
  win32: PC_HOTKEYS,
  linux: { ...PC_HOTKEYS, MetaRight: 'rightSuper', MetaLeft: 'leftSuper' },
}

/** The dictation key that this key can be, if any. */
export const hotkeyOfCode = (code: string, platform: string): string | null =>
  own(HOTKEY_OF_CODE, platform)[code] ?? null

/** The helper's names of the keys that it tells while keys are recorded, on Windows and Linux. */
export const HELPER_KEY_CODES: Record<string, string> = {
  leftCtrl: 'ControlLeft',
  rightCtrl: 'ControlRight',
  leftWin: 'MetaLeft',
  rightWin: 'MetaRight',
  leftSuper: 'MetaLeft',
  rightSuper: 'MetaRight',
  leftAlt: 'AltLeft',
  rightAlt: 'AltRight',
  leftShift: 'ShiftLeft',
  rightShift: 'ShiftRight',
}

/** The keys that are down while a dictation key is recorded on a PC. */
export interface KeyCapture {
  held: Set<string>
  /** Another key joined in: letting go means nothing any more. */
  mixed: boolean
  /** Right Alt is down as AltGr. */
  altGr: boolean
}

export const newKeyCapture = (): KeyCapture => ({ held: new Set(), mixed: false, altGr: false })

/**
 * On a PC a dictation key counts when it is let go, alone; Ctrl with the Windows key counts at once. Each key arrives
 * twice, from the page and from the helper, in any order. Answers "invalid" for a key that can't dictate.
 */
export function dictationKeyCapture(
  capture: KeyCapture,
  code: string,
  down: boolean,
  platform: string,
  key = '',
): string | null {
  if (isMask({ code, key }, platform)) return null
  return down ? keyDown(capture, code, platform, key) : keyUp(capture, code, platform)
}

function keyDown(capture: KeyCapture, code: string, platform: string, key: string): string | null {
  const { held } = capture
  const isMeta = code.startsWith('Meta')
  if (!isMeta && !hotkeyOfCode(code, platform)) {
    if (held.size) capture.mixed = true
    return 'invalid'
  }
  // The system sends a left Ctrl with AltGr, and the helper may tell of it late.
  if (capture.altGr && code === 'ControlLeft') return null
  if (code === 'AltRight' && key === 'AltGraph') {
    capture.altGr = true
    const hadControl = held.delete('ControlLeft')
    if (hadControl && [...held].every((it) => it === 'AltRight')) capture.mixed = false
  }
  held.add(code)
  const codes = [...held]
  if (codes.some((it) => it.startsWith('Control')) && codes.some((it) => it.startsWith('Meta'))) {
    Object.assign(capture, newKeyCapture())
    return platform === 'linux' ? 'ctrlSuper' : 'ctrlWin'
  }
  if (held.size > 1) capture.mixed = true
  return null
}

function keyUp(capture: KeyCapture, code: string, platform: string): string | null {
  const { held } = capture
  const isAlone = !capture.mixed && held.size === 1 && held.has(code)
  held.delete(code)
  if (code === 'AltRight') capture.altGr = false
  if (held.size === 0) capture.mixed = false
  return isAlone ? (hotkeyOfCode(code, platform) ?? 'invalid') : null
}

const MODIFIER_CAPS: ByPlatform<Record<string, string>> = {
  darwin: { Meta: '⌘', Alt: '⌥', Control: '⌃', Shift: '⇧', Fn: 'fn' },
  win32: { Meta: 'Win', Alt: 'Alt', Control: 'Ctrl', Shift: 'Shift' },
  linux: { Meta: 'Super', Alt: 'Alt', Control: 'Ctrl', Shift: 'Shift' },
}

const modifierCap = ({ code, key }: PressedKey, platform: string): string | undefined => {
  if (code === 'AltRight') return platform === 'darwin' ? RIGHT_OPTION_CAP : RIGHT_ALT_CAP
  return own(MODIFIER_CAPS, platform)[key]
}

export type ComboStep = { show: string[] } | { pick: string[] } | null

/** A shortcut counts when its last key goes down; two modifiers count when one of them is let go. */
export function comboStep(held: Set<string>, event: PressedKey, down: boolean, platform: string): ComboStep {
  if (isMask(event, platform)) return null
  const cap = modifierCap(event, platform)
  if (cap === undefined) return down ? { pick: [...held, keyCapOfEvent(event, platform)] } : null
  if (down) {
    // The system sends a left Ctrl with AltGr.
    if (event.code === 'AltRight' && event.key === 'AltGraph')
      held.delete(own(MODIFIER_CAPS, platform).Control!)
    held.add(cap)
    return { show: [...held] }
  }
  return letGo(held, cap)
}

/** A held modifier has come up. */
export function letGo(held: Set<string>, cap: string): ComboStep {
  const keys = [...held]
  return held.delete(cap) && keys.length > 1 ? { pick: keys } : { show: [...held] }
}

/** Whether some row needs a key that only Apple's keyboards have. */
export const usesFnKey = (shortcuts: Record<string, string[]>): boolean =>
  Object.values(shortcuts).some((keys) => keys.includes('fn'))

export const isOnlyModifiers = (keys: string[], platform: string): boolean =>
  keys.every((key) => isModifierCap(key, platform))
