import type { Gesture, HelperShortcut } from '@ravvel/contract/helper'

const MODIFIERS = [
  'leftCtrl',
  'rightCtrl',
  'leftSuper',
  'rightSuper',
  'leftAlt',
  'rightAlt',
  'leftShift',
  'rightShift',
] as const

export type Modifier = (typeof MODIFIERS)[number]

/** One key: a modifier by its name, any other by the code that shortcuts use for it (0 when they have none). */
export type Key = Modifier | number

export const ESCAPE = 27

/** Which modifier keys stand for the modifier names of shortcuts. "alt" is the left one, since "rightAlt" exists. */
export const SHORTCUT_MODIFIERS: Record<string, Modifier[]> = {
  control: ['leftCtrl', 'rightCtrl'],
  super: ['leftSuper', 'rightSuper'],
  win: ['leftSuper', 'rightSuper'],
  alt: ['leftAlt'],
  rightAlt: ['rightAlt'],
  shift: ['leftShift', 'rightShift'],
}

export function isShortcut(value: unknown): value is HelperShortcut {
  const { name, keyCode, modifiers } = (value ?? {}) as Partial<HelperShortcut>
  return (
    typeof name === 'string' &&
    (keyCode === undefined || typeof keyCode === 'number') &&
    Array.isArray(modifiers) &&
    modifiers.every((modifier) => Object.hasOwn(SHORTCUT_MODIFIERS, modifier))
  )
}

/** The keys that have to be down together for each dictation key, one of each group. */
export const HOTKEYS: Record<string, Modifier[][]> = {
  ...Object.fromEntries(MODIFIERS.map((key) => [key, [[key]]])),
  ctrlSuper: [SHORTCUT_MODIFIERS.control!, SHORTCUT_MODIFIERS.super!],
  ctrlWin: [SHORTCUT_MODIFIERS.control!, SHORTCUT_MODIFIERS.win!],
}

export interface Watched {
  hotkey: Modifier[][]
  shortcuts: HelperShortcut[]
}

export interface KeyState {
  held: Modifier[]
  /** The dictation key's press in progress. */
  press: { phase: 'pressed' | 'held'; double: boolean; by: 'keys' | 'mouse' } | null
  tappedAt: number
  shortcut: { name: string; key: Key } | null
}

export const NOTHING_PRESSED: KeyState = {
  held: [],
  press: null,
  tappedAt: Number.NEGATIVE_INFINITY,
  shortcut: null,
}

export type KeyInput =
  | { type: 'key'; key: Key; down: boolean; at: number }
  | { type: 'mouse'; down: boolean; at: number }
  /** The press has lasted `HOLD_MS`. */
  | { type: 'holding' }

type KeyOutput = { gesture: Gesture } | { shortcut: string; down: boolean } | { escape: true }

export interface KeyStep {
  state: KeyState
  out: KeyOutput[]
}

export const HOLD_MS = 300
const DOUBLE_TAP_MS = 300

/** Every rule about presses, holds, taps and chords. Keys that repeat while held must be left out. */
export function nextKeys(state: KeyState, input: KeyInput, watched: Watched): KeyStep {
  if (input.type === 'holding') {
    if (!state.press) return { state, out: [] }
    return { state: { ...state, press: { ...state.press, phase: 'held' } }, out: [{ gesture: 'holdStart' }] }
  }
  if (input.type === 'mouse') return input.down ? press(state, 'mouse', input.at) : release(state, input.at)
  return input.down
    ? keyDown(state, input.key, input.at, watched)
    : keyUp(state, input.key, input.at, watched)
}

function keyDown(before: KeyState, key: Key, at: number, watched: Watched): KeyStep {
  // Escape ends a press by its own meaning: a dictation that it cancels can be brought back.
  if (key === ESCAPE) return { state: { ...before, press: null }, out: [{ escape: true }] }
  const state = typeof key === 'number' ? before : { ...before, held: [...before.held, key] }
  const shortcut = watched.shortcuts.find((candidate) => completes(candidate, key, state.held))
  if (shortcut) {
    const { name } = shortcut
    return {
      state: { ...state, press: null, shortcut: { name, key } },
      out: [{ shortcut: name, down: true }],
    }
  }
  if (typeof key === 'string' && isExactly(watched.hotkey, state.held)) return press(state, 'keys', at)
  if (state.press?.by !== 'keys') return { state, out: [] }
  return { state: { ...state, press: null }, out: [{ gesture: 'cancel' }] }
}

function keyUp(before: KeyState, key: Key, at: number, watched: Watched): KeyStep {
  const state = { ...before, held: before.held.filter((held) => held !== key) }
  if (state.shortcut && (typeof key === 'string' || key === state.shortcut.key)) {
    return { state: { ...state, shortcut: null }, out: [{ shortcut: state.shortcut.name, down: false }] }
  }
  const ofHotkey = watched.hotkey.some((group) => group.includes(key as Modifier))
  return state.press?.by === 'keys' && ofHotkey ? release(state, at) : { state, out: [] }
}

function press(state: KeyState, by: 'keys' | 'mouse', at: number): KeyStep {
  if (state.press) return { state, out: [] }
  const double = at - state.tappedAt <= DOUBLE_TAP_MS
  const gesture = double ? 'doubleTap' : 'pressStart'
  return {
    state: { ...state, press: { phase: 'pressed', double, by }, tappedAt: Number.NEGATIVE_INFINITY },
    out: [{ gesture }],
  }
}

function release(state: KeyState, at: number): KeyStep {
  if (!state.press) return { state, out: [] }
  const { phase, double } = state.press
  const isTap = phase === 'pressed'
  // A third tap is the first of the next two.
  const tappedAt = isTap && !double ? at : Number.NEGATIVE_INFINITY
  return {
    state: { ...state, press: null, tappedAt },
    out: [{ gesture: 'release' }, { gesture: isTap ? 'tap' : 'holdEnd' }],
  }
}

/** Whether a key that has just gone down completes a shortcut. */
export function completes(shortcut: HelperShortcut, key: Key, held: Modifier[]): boolean {
  if (shortcut.keyCode === undefined ? typeof key !== 'string' : key !== shortcut.keyCode) return false
  return isExactly(
    shortcut.modifiers.map((name) => SHORTCUT_MODIFIERS[name] ?? []),
    held,
  )
}

/** Whether one key of every group is down, and no modifier besides. */
export function isExactly(groups: Modifier[][], held: Modifier[]): boolean {
  return (
    groups.length > 0 &&
    groups.length === held.length &&
    groups.every((group) => group.some((key) => held.includes(key)))
  )
}
