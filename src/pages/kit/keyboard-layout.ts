import { t } from '../../shared/i18n'
import type { KeyboardInfo } from '../../shared/records/setup'

/** A key by its place; ordinary keys are called what they print on a US keyboard, as in a shortcut's row. */
interface DrawnKey {
  id: string
  legend: string
  /** In quarters of a letter key. */
  width: number
  /** Reaches down into the next row. */
  tall?: boolean
  /** Nothing is drawn there. */
  gap?: boolean
  /** A key that types no character. */
  quiet?: boolean
}

export type DrawnRow = DrawnKey[]

export interface Keyboard extends KeyboardInfo {
  /** What the system's layout has on each key, where that is known; German keyboards have Z on the key "Y". */
  printed?: Record<string, string>
}

type Layout = KeyboardInfo['layout']

// A row in one line: each key with its width in letter keys, where that isn't one. "_" is a gap, "^" makes a key tall.
const DIGITS = '1 2 3 4 5 6 7 8 9 0 - ='
const TOP = 'Q W E R T Y U I O P [ ]'
const HOME = "A S D F G H J K L ; '"
const BOTTOM = 'Z X C V B N M , . /'

const MAC_LETTERS: Record<Layout, string[]> = {
  ansi: [
    `\` ${DIGITS} Delete:1.5`,
    `Tab:1.5 ${TOP} \\`,
    `caps:1.75 ${HOME} Return:1.75`,
    `shiftL:2.25 ${BOTTOM} shiftR:2.25`,
  ],
  iso: [
    `section ${DIGITS} Delete:1.5`,
    `Tab:1.5 ${TOP} Return:1^`,
    `caps:1.75 ${HOME} \\:.75`,
    `shiftL:1.25 \` ${BOTTOM} shiftR:2.25`,
  ],
  jis: [
    `${DIGITS} yen Delete:1.5`,
    `Tab:1.5 ${TOP} Return:1^`,
    `ctrlL:1.5 ${HOME} \\`,
    `shiftL:1.75 ${BOTTOM} ro shiftR:1.75`,
  ],
}
const PC_LETTERS: Record<Layout, string[]> = {
  ansi: [
    `\` ${DIGITS} Delete:2`,
    `Tab:1.5 ${TOP} \\:1.5`,
    `caps:1.75 ${HOME} Return:2.25`,
    `shiftL:2.25 ${BOTTOM} shiftR:2.75`,
  ],
  iso: [
    `\` ${DIGITS} Delete:2`,
    `Tab:1.5 ${TOP} Return:1.5^`,
    `caps:1.75 ${HOME} \\:.75`,
    `shiftL:1.25 angle ${BOTTOM} shiftR:2.75`,
  ],
  jis: [
    `\` ${DIGITS} yen Delete`,
    `Tab:1.5 ${TOP} Return:1.5^`,
    `caps:1.5 ${HOME} \\`,
    `shiftL:2 ${BOTTOM} ro shiftR:2`,
  ],
}

const MACBOOK_SPACE = 'fn ctrlL altL metaL:1.25 Space:5 metaR:1.25 altR left upDown right'
const WIDE_MAC_SPACE = 'ctrlL:1.5 altL:1.25 metaL:1.5 Space:6 metaR:1.5 altR:1.25 ctrlR:1.5'
const PC_SPACE = 'ctrlL:1.25 metaL:1.25 altL:1.25 Space:6.25 altR:1.25 metaR:1.25 menu:1.25 ctrlR:1.25'
const JIS_SPACE = {
  macbook: 'caps:1.25 altL metaL:1.25 eisu Space:3.75 kana metaR:1.25 fn left upDown right',
  wide: 'caps:1.25 altL metaL:1.25 eisu Space:4.5 kana metaR:1.25 ctrlR:1.5 fn:1.75',
  pc: 'ctrlL:1.25 metaL altL muhenkan Space:4 henkan katakana altR metaR menu ctrlR:1.75',
}

const MAC_FUNCTIONS = 'esc:1.5 F1 F2 F3 F4 F5 F6 F7 F8 F9 F10 F11 F12 power'
const PC_FUNCTIONS = 'esc _ F1 F2 F3 F4 _:.5 F5 F6 F7 F8 _:.5 F9 F10 F11 F12'

const ARROWS = ['_ up _', 'left down right']
const PC_ISLAND = ['_:3', '_:3', '_:3', '_:3', ...ARROWS]
const WIDE_MAC_ISLAND = ['_:3', 'fn home pageUp', 'Del end pageDown', '_:3', ...ARROWS]
const NUMBER_PAD = ['_:4', 'clear n= n/ n*', 'n7 n8 n9 n-', 'n4 n5 n6 n+', 'n1 n2 n3 enter:1^', 'n0:2 n.']

/** The whole keyboard, row by row from the function keys to the space bar. All rows have the same width. */
export function keyboardRows(keyboard: Keyboard): DrawnRow[] {
  const { kind, layout, numpad = false } = keyboard
  const isJis = layout === 'jis'
  const legends = legendsOf(keyboard)
  const draw = (lines: string[]) => lines.map((line) => drawnRow(line, legends))
  if (kind === 'pc') {
    const main = [PC_FUNCTIONS, ...PC_LETTERS[layout], isJis ? JIS_SPACE.pc : PC_SPACE]
    return draw(beside(main, PC_ISLAND))
  }
  const main = [MAC_FUNCTIONS, ...MAC_LETTERS[layout]]
  // Without a number pad, Apple's own keyboards are those of a MacBook.
  if (kind === 'macbook' || !numpad) return draw([...main, isJis ? JIS_SPACE.macbook : MACBOOK_SPACE])
  const island = isJis ? WIDE_MAC_ISLAND.map((line) => line.replace('fn', '_')) : WIDE_MAC_ISLAND
  return draw(beside([...main, isJis ? JIS_SPACE.wide : WIDE_MAC_SPACE], island, NUMBER_PAD))
}

const beside = (main: string[], ...blocks: string[][]): string[] =>
  main.map((line, row) => [line, ...blocks.map((block) => block[row])].join(' _:.5 '))

export interface PlacedKey extends DrawnKey {
  row: number
  /** In quarters of a letter key, from the left. */
  column: number
}

/** Where each key is drawn; those after a tall key of the row above make room for it. */
export function placeKeys(rows: DrawnRow[]): PlacedKey[] {
  const placed: PlacedKey[] = []
  rows.forEach((keys, row) => {
    let column = 0
    for (const key of keys) {
      const above = placed.find((it) => it.tall && it.row === row - 1 && it.column === column)
      if (above) column += above.width
      placed.push({ ...key, row, column })
      column += key.width
    }
  })
  return placed.filter(({ gap }) => !gap)
}

/** Reads a row such as "Tab:1.5 Q W Return:1^". */
export function drawnRow(line: string, legends: Record<string, string>): DrawnRow {
  return line.split(' ').map((part) => {
    const [, id = '', width = '1', tall] = /^(.[^:]*)(?::([\d.]+))?(\^)?$/.exec(part)!
    return {
      id,
      legend: legends[id] ?? id.replace(/^n(?=.$)/, ''),
      width: Number(width) * 4,
      ...(tall && { tall: true }),
      ...(id === '_' && { gap: true }),
      ...(id.length > 1 && !/^(?:F\d+|n.|Space)$/.test(id) && { quiet: true }),
    }
  })
}

const ARROW_LEGENDS = { left: '◂', right: '▸', up: '▴', down: '▾', upDown: '⬍' }
const MAC_LEGENDS = {
  esc: 'esc',
  power: '',
  Delete: '⌫',
  Del: '⌦',
  Tab: '⇥',
  caps: '⇪',
  Return: '⏎',
  shiftL: '⇧',
  shiftR: '⇧',
  ctrlL: '⌃',
  ctrlR: '⌃',
  altL: '⌥',
  altR: '⌥',
  metaL: '⌘',
  metaR: '⌘',
  section: '§',
  home: '↖',
  end: '↘',
  pageUp: '⇞',
  pageDown: '⇟',
  clear: '⌧',
  enter: '⌤',
}
const JIS_LEGENDS = {
  '=': '^',
  '[': '@',
  ']': '[',
  '\\': ']',
  "'": ':',
}
/** Only Japanese keyboards have these keys: wherever one is drawn, it is such a keyboard. */
const JAPANESE_KEYS = {
  yen: '¥',
  ro: '_',
  eisu: '英数',
  kana: 'かな',
  muhenkan: '無変換',
  henkan: '変換',
  katakana: 'カナ',
}

/** What this keyboard prints on its keys, where that isn't what a US keyboard prints. */
export function legendsOf({ kind, layout, altGr, linux, printed: own }: Keyboard): Record<string, string> {
  const everywhere = { Space: '', _: '', ...ARROW_LEGENDS, ...JAPANESE_KEYS }
  const printed = { ...everywhere, ...(layout === 'jis' && JIS_LEGENDS), ...own }
  if (kind !== 'pc') return { ...MAC_LEGENDS, ...printed }
  const [ctrl, meta] = [t('keys.ctrl'), linux ? 'Super' : '⊞']
  return {
    esc: 'Esc',
    Delete: '⌫',
    Tab: 'Tab',
    caps: 'Caps',
    Return: 'Enter',
    shiftL: '⇧',
    shiftR: '⇧',
    ctrlL: ctrl,
    ctrlR: ctrl,
    altL: 'Alt',
    altR: altGr ? 'Alt Gr' : t('keys.altRightCap'),
    metaL: meta,
    metaR: meta,
    menu: '☰',
    angle: '<',
    ...(layout === 'iso' && { '\\': '#' }),
    ...printed,
    ...(layout === 'jis' && { '`': '半/全' }),
  }
}
