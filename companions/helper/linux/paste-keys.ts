import type { Window } from '../system'

export type Selection = 'CLIPBOARD' | 'PRIMARY'

interface PasteKeys {
  keys: string[]
  /** What they paste from. */
  selection: Selection
}

/** Where Ctrl+V doesn't paste: the keys that do. */
const EXCEPTIONS: Array<PasteKeys & { fits(window: Window): boolean }> = [
  // What tells nothing about itself is most likely a terminal.
  { fits: ({ app }) => !app, keys: ['Shift_L', 'Insert'], selection: 'PRIMARY' },
  {
    fits: ({ kind }) => /^(u?xterm|u?rxvt|st|st-256color)$/i.test(kind),
    keys: ['Shift_L', 'Insert'],
    selection: 'PRIMARY',
  },
  {
    fits: ({ isTerminal }) => isTerminal,
    keys: ['Control_L', 'Shift_L', 'v'],
    selection: 'CLIPBOARD',
  },
  { fits: ({ kind }) => /^emacs$/i.test(kind), keys: ['Shift_L', 'Insert'], selection: 'CLIPBOARD' },
]

export const pasteKeys = (window: Window): PasteKeys =>
  EXCEPTIONS.find(({ fits }) => fits(window)) ?? { keys: ['Control_L', 'v'], selection: 'CLIPBOARD' }
