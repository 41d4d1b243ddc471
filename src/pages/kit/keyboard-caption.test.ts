/*
 * Checks the drawn keyboards and the captions made for them. Each mix of kind, layout and number
 * pad is laid out on a grid and its cells are counted. A table then pairs shortcuts on a given
 * keyboard with the sentence, the lit keys and their places, and the last test looks for one
 * letter on two platforms.
 */
import { expect, test } from 'vitest'
import type { KeyboardInfo } from '../../shared/records/setup'
import { type KeysToFind, keycapCaption } from './keyboard-caption'
import { keyboardRows, placeKeys } from './keyboard-layout'

/**
 * Three kinds, three layouts, with and without a number pad: 18 keyboards.
 */
const KEYBOARDS = (['macbook', 'apple', 'pc'] as const).flatMap((kind) =>
  (['ansi', 'iso', 'jis'] as const).flatMap((layout) =>
    [false, true].map((numpad): KeyboardInfo => ({ kind, layout, numpad })),
  ),
)

test.each(KEYBOARDS)(
  'the keys of $kind $layout, number pad: $numpad, fill their place without a gap or an overlap',
  (keyboard) => {
    const rows = keyboardRows(keyboard)
    // Gaps are switched off because the count below expects every cell to be taken.
    const keys = placeKeys(rows.map((row) => row.map((key) => ({ ...key, gap: false }))))
    // Lists the cells that each key covers. A tall key at row 2, column 5 that is 3 wide gives
    // six: 2/5, 2/6, 2/7, 3/5, 3/6 and 3/7.
    const places = keys.flatMap(({ row, column, width, tall }) =>
      Array.from(
        { length: width * (tall ? 2 : 1) },
        (_, at) => `${row + Math.floor(at / width)}/${column + (at % width)}`,
      ),
    )
    const width = Math.max(...keys.map((key) => key.column + key.width))
    // A cell that two keys share is in the set only once, so the sizes differ.
    expect(new Set(places).size).toBe(places.length)
    // With no cell taken twice, a smaller count than the full rectangle means a hole.
    expect(places.length).toBe(width * rows.length)
  },
)

/**
 * The defaults come first, so a case can replace even the kind, as the `fn` one does with `apple`.
 */
const mac = (find: KeysToFind, keyboard: Partial<KeyboardInfo> = {}) =>
  keycapCaption(find, { kind: 'macbook', layout: 'ansi', ...keyboard })
const pc = (find: KeysToFind, keyboard: Partial<KeyboardInfo> = {}) =>
  keycapCaption(find, { kind: 'pc', layout: 'ansi', ...keyboard })
const rightOption = { keys: ['right ⌥'], hotkey: 'rightOption' }
const fn = { keys: ['fn'], hotkey: 'fn' }

test.each([
  [
    mac(rightOption),
    'Press right ⌥ Option.',
    { altR: 'Bottom row, the second key right of the space bar, after ⌘ command.' },
  ],
  [mac({ ...rightOption, twice: true }), 'Press right ⌥ Option twice.', { altR: expect.anything() }],
  [
    mac({ keys: ['⌃', '⌥', 'E'] }),
    'Hold ⌃ + ⌥, then press E.',
    {
      ctrlL: expect.stringContaining('after fn'),
      altL: expect.stringContaining('2 keys to the left'),
      E: 'On the letter keys.',
    },
  ],
  [
    mac(rightOption, { layout: 'jis' }),
    'This keyboard has no right ⌥ key, so the closest one, right ⌘ Command, is lit.',
    { metaR: expect.anything() },
  ],
  [
    mac(fn, { kind: 'apple', layout: 'jis', numpad: true }),
    'Press fn.',
    { fn: expect.stringContaining('before the arrow keys') },
  ],
  // On a Mac with a PC's keyboard.
  [pc(rightOption), 'Press right Alt.', { altR: 'Bottom row, the first key right of the space bar.' }],
  [
    pc(fn),
    'This keyboard has no fn key, so the closest one, Ctrl, is lit.',
    { ctrlL: 'The bottom-left corner key.' },
  ],
  [
    pc({ keys: ['Ctrl', 'Win'], hotkey: 'ctrlWin' }),
    'Hold Ctrl + Win together.',
    { ctrlL: expect.anything(), metaL: expect.anything() },
  ],
  [
    pc({ keys: ['right Alt', 'L'] }, { layout: 'iso', altGr: true }),
    'Hold Alt Gr, then press L.',
    { altR: expect.anything(), L: expect.anything() },
  ],
  [
    pc({ keys: ['Shift'], hotkey: 'rightShift' }),
    'Press right Shift.',
    { shiftR: expect.stringContaining('right end') },
  ],
  [pc({ keys: ['Ctrl', 'F13'] }), 'This keyboard has no F13 key.', { ctrlL: expect.anything() }],
])(
  'a hint says how to press the keys of this keyboard, and where they lie: %#',
  ({ text, lit }, wanted, places) => {
    expect(text).toBe(wanted)
    // Comparing the whole object also catches a key that is lit but not expected.
    expect(Object.fromEntries(lit.map(({ id, where }) => [id, where]))).toEqual(places)
  },
)

test('a letter is lit where the system watches it, and called what the keyboard has on it', () => {
  // The key at the US place Y has Z printed on it, and the other way round.
  const german = { kind: 'pc', layout: 'iso', printed: { Y: 'Z', Z: 'Y' } } as const
  const find = { keys: ['⌥', 'Z'] }
  const last = (platform: string) => keycapCaption(find, german, platform).lit.at(-1)
  // Here Z is looked up among the printed letters, which leads to place Y; on a Mac it is the
  // place itself, whose cap reads Y.
  expect(last('win32')).toMatchObject({ id: 'Y', name: 'Z' })
  expect(last('darwin')).toMatchObject({ id: 'Z', name: 'Y' })
})
