import { PUNCTUATION_KEY_CODES } from '@ravvel/contract/helper'
import x11 from 'x11'
import { ESCAPE, type Key, type Modifier } from '../keys/keys'
import type { Display } from './x11/display'

/**
 * The keysyms of one key: plain, with Shift, then the second layout's two, then with AltGr, with AltGr and Shift. Those
 * with AltGr belong to the first layout that has any. More than two layouts stand there one after the other.
 */
type Symbols = number[]

const PLAIN = 0
const SHIFT = 1
const SECOND = 2
const ALT_GR = 4
const ALT_GR_SHIFT = 5

const RIGHT_CTRL = 105
/** The key to the right of the space bar. */
const RIGHT_ALT = 108
/** Every layout has AltGr on this one, which no keyboard has. */
const IMAGINARY_ALT_GR = 92

const MODIFIER_SYMBOLS: Record<string, Modifier> = {
  XK_Control_L: 'leftCtrl',
  XK_Control_R: 'rightCtrl',
  XK_Super_L: 'leftSuper',
  XK_Super_R: 'rightSuper',
  XK_Alt_L: 'leftAlt',
  XK_Alt_R: 'rightAlt',
  XK_ISO_Level3_Shift: 'rightAlt',
  XK_Shift_L: 'leftShift',
  XK_Shift_R: 'rightShift',
}

/** Korean layouts change the script with these two, and name them after that; only their places tell what they are. */
const KOREAN_KEYS = new Map<number, Modifier>([
  [RIGHT_CTRL, 'rightCtrl'],
  [RIGHT_ALT, 'rightAlt'],
])
const CHANGE_SCRIPT = [x11.keySyms.XK_Hangul!.code, x11.keySyms.XK_Hangul_Hanja!.code]

const KEY_CODES: Record<string, number> = { ...PUNCTUATION_KEY_CODES, ' ': 32 }

const NAMED: Record<string, number> = {
  XK_Return: 13,
  XK_Escape: ESCAPE,
  XK_Tab: 9,
  XK_BackSpace: 8,
  ...Object.fromEntries(Array.from({ length: 12 }, (_, index) => [`XK_F${index + 1}`, 112 + index])),
}

/** Where the letters are on a keyboard whose layout has no Latin ones. */
const LETTER_ROWS: Array<[firstKeycode: number, letters: string]> = [
  [24, 'QWERTYUIOP'],
  [38, 'ASDFGHJKL'],
  [52, 'ZXCVBNM'],
]

const modifierOf = new Map(
  Object.entries(MODIFIER_SYMBOLS).map(([name, key]) => [x11.keySyms[name]!.code, key]),
)
const namedCode = new Map(Object.entries(NAMED).map(([name, code]) => [x11.keySyms[name]!.code, code]))

/** Keysyms of the older tables (Polish, Greek, …) have no rule; the package's table names their character. */
const characterOf = new Map(
  Object.values(x11.keySyms).flatMap(({ code, description }) => {
    const character = /^\((.)\)/u.exec(description ?? '')?.[1]
    return character ? [[code, character] as const] : []
  }),
)

/** How to type one character: which key, and which modifiers with it. */
export interface Stroke {
  keycode: number
  shift: boolean
  altGr: boolean
}

/** What the keys of the current keyboard layout mean. */
export class Keymap {
  readonly keys = new Map<number, Key>()
  private readonly hasAltGr: boolean
  private readonly strokes = new Map<string, Stroke>()

  private constructor(
    private readonly symbols: Map<number, Symbols>,
    /** For each of Shift, Lock, Control and Mod1 to Mod5, the keys that switch it. */
    private readonly modifierRows: number[][],
  ) {
    const altGr = x11.keySyms.XK_ISO_Level3_Shift!.code
    this.hasAltGr = symbols.get(RIGHT_ALT)?.includes(altGr) ?? false
    const levels =
      symbols.get(RIGHT_ALT)?.[PLAIN] === altGr ? [PLAIN, SHIFT, ALT_GR, ALT_GR_SHIFT] : [PLAIN, SHIFT]
    for (const [keycode, row] of symbols) {
      if (keycode !== IMAGINARY_ALT_GR) this.keys.set(keycode, keyOf(keycode, row))
      for (const level of levels) {
        const character = toCharacter(row[level])
        if (!character || this.strokes.has(character)) continue
        const shift = level === SHIFT || level === ALT_GR_SHIFT
        this.strokes.set(character, { keycode, shift, altGr: level >= ALT_GR })
      }
    }
  }

  static async read(display: Display): Promise<Keymap> {
    const { min_keycode: first, max_keycode: last } = display.info
    const [rows, modifierRows] = await Promise.all([
      display.ask<Symbols[]>('GetKeyboardMapping', first, last - first + 1),
      display.ask<number[][]>('GetModifierMapping'),
    ])
    return new Keymap(new Map(rows.map((row, index) => [first + index, row])), modifierRows)
  }

  /**
   * The key that carries a symbol, for example "Return". Applications know the letters of a command by any layout, such
   * as the English one behind a Russian one.
   */
  keycodeOf(name: string): number | undefined {
    const code = x11.keySyms[`XK_${name}`]?.code ?? -1
    const keys = [...this.symbols]
    const isLetter = /^[a-z]$/.test(name)
    const found =
      keys.find(([, row]) => row[PLAIN] === code) ??
      keys.find(([, row]) => isLetter && row.slice(SECOND).includes(code))
    return found?.[0]
  }

  get modifiers(): number[] {
    const rows = this.modifierRows.flat().filter(Boolean)
    // AltGr stands in none of the rows, but for the imaginary one.
    const named = [...this.keys].flatMap(([keycode, key]) => (typeof key === 'string' ? keycode : []))
    return [...new Set([...rows, ...named])]
  }

  /** The keys that switch the same modifier, such as both Ctrl keys. */
  alike(keycode: number): number[] {
    return this.modifierRows.find((keys) => keys.includes(keycode))?.filter(Boolean) ?? []
  }

  /** Whether keys type something else when the person switches over. */
  get hasSecondLayout(): boolean {
    return [...this.symbols.values()].some((row) => row[SECOND] !== 0 && row[SECOND] !== row[PLAIN])
  }

  strokeOf(character: string): Stroke | undefined {
    return this.strokes.get(character)
  }

  /** The bit by which the state of the keyboard shows that a key is held; 0 for keys that are no modifiers. */
  maskOf(keycode: number | undefined): number {
    const row = this.modifierRows.findIndex((keys) => keycode !== undefined && keys.includes(keycode))
    return row < 0 ? 0 : 1 << row
  }

  /** Keys that mean nothing, and can be lent a meaning. */
  get unused(): number[] {
    return [...this.symbols]
      .filter(([, row]) => row.every((symbol) => symbol === 0))
      .map(([keycode]) => keycode)
  }

  /** Whether right Alt also changes the script, in any of the layouts. */
  get changesScript(): boolean {
    return CHANGE_SCRIPT.some((symbol) => this.symbols.get(RIGHT_ALT)?.includes(symbol))
  }

  /** Which characters AltGr types with the letters, and null for a layout whose right Alt is an ordinary Alt. */
  get altGrLetters(): Record<string, string> | null {
    if (!this.hasAltGr) return null
    const letters: Record<string, string> = {}
    for (const [keycode, row] of this.symbols) {
      const key = this.keys.get(keycode)
      if (typeof key !== 'number' || key < 65 || key > 90 || !row[ALT_GR]) continue
      letters[String.fromCharCode(key)] = toCharacter(row[ALT_GR]) ?? 'dead'
    }
    return letters
  }
}

function keyOf(keycode: number, row: Symbols): Key {
  const modifier = CHANGE_SCRIPT.includes(row[PLAIN]!)
    ? KOREAN_KEYS.get(keycode)
    : modifierOf.get(row[PLAIN]!)
  if (modifier) return modifier
  const named = namedCode.get(row[PLAIN]!)
  if (named) return named
  const characters = row.map((symbol) => toCharacter(symbol)?.toUpperCase() ?? '')
  const letter = characters.slice(0, ALT_GR).find((character) => /^[A-Z]$/.test(character))
  if (letter) return letter.charCodeAt(0)
  // French keyboards type their digits with Shift.
  const digit = characters.slice(0, 2).find((character) => /^\d$/.test(character))
  if (digit) return digit.charCodeAt(0)
  return KEY_CODES[characters[PLAIN]!] ?? letterByPlace(keycode) ?? 0
}

function letterByPlace(keycode: number): number | undefined {
  for (const [first, letters] of LETTER_ROWS) {
    if (keycode >= first && keycode < first + letters.length) return letters.charCodeAt(keycode - first)
  }
  return undefined
}

function toCharacter(symbol: number | undefined): string | undefined {
  if (!symbol) return undefined
  if ((symbol >= 0x20 && symbol <= 0x7e) || (symbol >= 0xa0 && symbol <= 0xff))
    return String.fromCharCode(symbol)
  if (symbol >= 0x0100_0000 && symbol <= 0x0110_ffff) return String.fromCodePoint(symbol - 0x0100_0000)
  return characterOf.get(symbol)
}

/** The keysym that types a character, for lending it to an unused key. */
export function symbolFor(character: string): number {
  if (character === '\n') return x11.keySyms.XK_Return!.code
  if (character === '\t') return x11.keySyms.XK_Tab!.code
  const code = character.codePointAt(0)!
  return code <= 0xff ? code : 0x0100_0000 + code
}
