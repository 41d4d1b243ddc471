import type { Window } from '../system'
import type { Keymap } from './keymap'

export type Selection = 'CLIPBOARD' | 'PRIMARY'

interface PasteKeys {
  keys: string[]
  /** What they paste from. */
  selection: Selection
}

/** Some applications paste the one selection with these, some the other. Both hold the text then. */
const INSERT: PasteKeys = { keys: ['Shift_L', 'Insert'], selection: 'PRIMARY' }

/** Where Ctrl+V doesn't paste: the keys that do. */
const EXCEPTIONS: Array<PasteKeys & { fits(window: Window): boolean }> = [
  // What tells nothing about itself is most likely a terminal.
  { fits: ({ app }) => !app, ...INSERT },
  { fits: ({ kind }) => /^(u?xterm|u?rxvt|st|st-256color)$/i.test(kind), ...INSERT },
  {
    fits: ({ isTerminal }) => isTerminal,
    keys: ['Control_L', 'Shift_L', 'v'],
    selection: 'CLIPBOARD',
  },
  { fits: ({ kind }) => /^emacs$/i.test(kind), keys: ['Shift_L', 'Insert'], selection: 'CLIPBOARD' },
]

const USUAL: PasteKeys = { keys: ['Control_L', 'v'], selection: 'CLIPBOARD' }

/** What pastes in a window, with the keys of this layout, which may have no Latin letters. */
export function pasteKeys(window: Window, layout: Keymap): PasteKeys {
  const wanted = EXCEPTIONS.find(({ fits }) => fits(window)) ?? USUAL
  return wanted.keys.every((key) => layout.keycodeOf(key)) ? wanted : INSERT
}
