/*
 * Turns a shortcut into a sentence on how to press it and a list of keys to light on a drawn
 * keyboard. The shortcut first becomes key ids, which are checked against the rows of that
 * keyboard; for an absent key a near one is lit if there is one. Each key found then gets its
 * name, its role and its place, and the sentence is built from those names and roles.
 */
import { t } from '../../shared/i18n'
import { thisPlatform } from '../../shared/platform'
import type { Hotkey } from '../../shared/shortcuts'
import { keycapText } from './controls'
import { type DrawnRow, type Keyboard, keyboardRows } from './keyboard-layout'

/** What a hint is about: a shortcut's row, or the dictation key. */
export interface KeysToFind {
  /**
   * Caps as the shortcut shows them. A known `hotkey` decides the ids instead, but a missing key
   * is still named from here.
   */
  keys: string[]
  hotkey?: string
  twice?: boolean
}

/** A key that is lit on the picture. */
export interface LitKey {
  id: string
  /** As this keyboard's owner would call it. */
  name: string
  role: 'hold' | 'press'
  /** Where it lies, as a sentence. */
  where: string | null
}

export interface Caption {
  text: string
  lit: LitKey[]
}

/**
 * A modifier without a side means the left key. Caps that aren't listed, such as `E`, go through
 * `placeOf`.
 */
const CAP_PLACES: Record<string, string> = {
  fn: 'fn',
  '⌃': 'ctrlL',
  '⌥': 'altL',
  '⇧': 'shiftL',
  '⌘': 'metaL',
  'right ⌥': 'altR',
  'right Alt': 'altR',
  Ctrl: 'ctrlL',
  Alt: 'altL',
  Shift: 'shiftL',
  Win: 'metaL',
  Super: 'metaL',
}

const HOTKEY_PLACES: Record<Hotkey, string[]> = {
  fn: ['fn'],
  rightOption: ['altR'],
  rightCommand: ['metaR'],
  rightControl: ['ctrlR'],
  leftOption: ['altL'],
  ctrlWin: ['ctrlL', 'metaL'],
  ctrlSuper: ['ctrlL', 'metaL'],
  rightAlt: ['altR'],
  leftAlt: ['altL'],
  rightCtrl: ['ctrlR'],
  leftCtrl: ['ctrlL'],
  rightShift: ['shiftR'],
  leftShift: ['shiftL'],
  rightSuper: ['metaR'],
  leftSuper: ['metaL'],
}

/** What lies closest to a key that some keyboards lack. */
const NEIGHBOURS: Record<string, string[]> = {
  fn: ['ctrlL'],
  altR: ['metaR'],
  ctrlR: ['altR', 'fn'],
  ctrlL: ['caps'],
}

const isModifier = (id: string) => id === 'fn' || /^(ctrl|alt|meta|shift)[LR]$/.test(id)

/** Says how the keys are pressed on this keyboard, and where they lie. */
export function keycapCaption(find: KeysToFind, keyboard: Keyboard, platform = thisPlatform()): Caption {
  const { keys, hotkey, twice = false } = find
  const rows = keyboardRows(keyboard)
  const has = (id: string) => rows.some((row) => row.some((key) => key.id === id))
  // The hotkey wins because a cap can be vague: `Shift` with `rightShift` must light `shiftR`, not
  // `shiftL`.
  const wanted =
    HOTKEY_PLACES[hotkey as Hotkey] ?? keys.map((key) => CAP_PLACES[key] ?? placeOf(key, keyboard, platform))
  const missing = wanted.find((id) => !has(id))
  // An absent `altR` becomes `metaR` where that exists; a key without a neighbour, such as F13,
  // drops out and the rest stay lit.
  const found = wanted.flatMap((id) => (has(id) ? id : (NEIGHBOURS[id]?.find(has) ?? [])))

  const lit = found.map((id): LitKey => {
    const name = nameOf(id, keyboard)
    // A modifier on its own is pressed; beside other keys it is held.
    const role = isModifier(id) && found.length > 1 ? 'hold' : 'press'
    return { id, name, role, where: whereIs(id, name, rows, keyboard) }
  })
  if (missing === undefined) return { text: howTo(lit, twice), lit }
  // The keyboard has no name for a key that it lacks.
  const key = keycapText(keys[wanted.indexOf(missing)] ?? missing)
  const near = NEIGHBOURS[missing]?.find(has)
  if (near) return { text: t('keycap.missing', { key, near: nameOf(near, keyboard) }), lit }
  return { text: hotkey ? t('keycap.noKey') : t('keycap.missingNone', { key }), lit }
}

/** Only Macs watch a letter by its place on a US keyboard. */
const placeOf = (cap: string, { printed = {} }: Keyboard, platform: string): string =>
  (platform !== 'darwin' && Object.keys(printed).find((id) => printed[id] === cap)) || cap

function howTo(lit: LitKey[], twice: boolean): string {
  const names = lit.map(({ name }) => name)
  const all = names.join(' + ')
  if (twice) return t('keycap.twice', { key: all })
  if (lit.length === 1) return t('keycap.pressKey', { key: all })
  // A modifier at the end, as in Ctrl + Win, leaves no key to press after the others.
  if (lit.at(-1)?.role === 'hold') return t('keycap.together', { keys: all })
  return t('keycap.chord', { first: names.slice(0, -1).join(' + '), second: names.at(-1)! })
}

/** Both Shift keys look the same, so the right ones are called so. */
function nameOf(id: string, { kind, altGr, linux, printed }: Keyboard): string {
  const isPc = kind === 'pc'
  if (id === 'altR') return isPc ? (altGr ? 'Alt Gr' : t('keys.rightAlt')) : t('keys.rightOption')
  if (id === 'metaR' && !isPc) return t('keys.rightCommand')
  const names: Record<string, string> = isPc
    ? { ctrl: t('keys.ctrl'), alt: 'Alt', meta: linux ? 'Super' : 'Win', shift: 'Shift' }
    : { ctrl: '⌃', alt: '⌥', meta: '⌘', shift: '⇧' }
  // Cuts off the side: `ctrlL` looks up `ctrl`. `fn` becomes `f`, finds nothing and keeps its id
  // unless something is printed for it.
  const name = isModifier(id) ? names[id.slice(0, -1)] : undefined
  if (name === undefined) return id === 'Space' ? t('keys.space') : (printed?.[id] ?? id)
  return id.endsWith('R') ? t('keycap.rightKey', { key: name }) : name
}

function whereIs(id: string, key: string, rows: DrawnRow[], { kind, layout, numpad }: Keyboard) {
  const isPc = kind === 'pc'
  if (/^[A-Z]$/.test(id)) return t('keycap.where.letter')
  if (id === 'shiftL') return t('keycap.where.shiftL')
  if (id === 'shiftR') return t('keycap.where.shiftR')
  if (id === 'fn' && layout === 'jis')
    return t(kind === 'apple' && numpad ? 'keycap.where.fnJisFull' : 'keycap.where.fnJis')

  const bottom = rows.at(-1)!.map((it) => it.id)
  const place = bottom.indexOf(id)
  // Below, places are told by the bottom row alone, so keys elsewhere get no sentence.
  if (place < 0) return null
  // Negative to the left of the space bar: with fn, ⌃, ⌥, ⌘ before it, `altL` is at -2.
  const steps = place - bottom.indexOf('Space')
  const before = bottom[place - 1]
  if (place === 0) return t('keycap.where.ctrlL')
  if (id === 'ctrlL' && before === 'fn') return t('keycap.where.ctrlMac')
  if (id === 'metaL' && isPc) return t('keycap.where.winL')
  if (id === 'ctrlR') return t('keycap.where.ctrlR', { key })
  if (id === 'altR' && before === 'katakana') return t('keycap.where.altRJis')
  // Must come before the count of steps, which would also match `altR` behind `metaR`, two steps
  // from the space bar.
  if (id === 'altR' && before === 'metaR') return t('keycap.where.optR')
  if (steps === 1) return t('keycap.where.altR')
  if (steps > 1) return t('keycap.where.rightOfSpace', { key, n: steps })
  // The key directly left of the space bar is at -1 and gets null.
  return steps < -1 ? t('keycap.where.leftOfSpace', { key, n: -steps }) : null
}
