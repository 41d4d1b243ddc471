import { expect, it } from 'vitest'
import type { Desktop } from '../system'
import { readSelection } from './selection'

/** An application that describes nothing but that it has the focus, and copies this. */
const copying = (text: string, isTerminal = false) =>
  ({
    frontWindow: async () => ({ id: 1, title: '', kind: '', isTerminal }),
    // With hasText false, readSelection never calls content(), so the field needs no such method.
    field: async () => ({ hasText: false, editable: false, secure: false, isInPage: async () => false }),
    // Undefined rather than null: null would end the reading without a copy, since this field is
    // in no page.
    markedText: async () => undefined,
    hands: { copy: async () => {} },
    clipboard: {
      keep: async () => null,
      offer: async () => {},
      isTakenOver: async () => true,
      readText: async () => text,
    },
  }) as unknown as Desktop

// 'two\nlines\n' counts as selected because the dot in the pattern stops at a line break. Only a
// single line with its end is taken for an unselected one.
it.each([
  ['some words', 'some words', true],
  ['two\nlines\n', 'two\nlines\n', true],
  ['the line that the cursor is in\n', '', true],
  ['an answer in a terminal', 'an answer in a terminal', false, true],
])(
  'takes %j, copied by an application that describes no text, for %j',
  async (copy, text, editable, isTerminal?) => {
    const read = await readSelection(copying(copy, isTerminal), { maxChars: 100, fallbackToField: true })
    expect(read).toEqual({ text, editable, wholeField: false })
  },
)
