/*
 * Pins how the parser joins, splits and orders blocks in one text that mixes paragraphs with three
 * kinds of list.
 */
import { expect, test } from 'vitest'
import { parseDictatedBlocks } from './dictated-text'

test('lists go on across blank lines, paragraphs keep their lines', () => {
  // The last line has two spaces after its dash, so no marker matches and it stays text.
  const text = 'Hi Jo,\n\n• one\n• two\n\n• three\n1. first\n\nBest,\nMira\n- [ ] call\n-  [ ] no box'
  expect(parseDictatedBlocks(text)).toEqual([
    { kind: 'paragraph', lines: ['Hi Jo,'] },
    { kind: 'bullets', items: ['one', 'two', 'three'] },
    { kind: 'numbers', items: ['first'] },
    { kind: 'paragraph', lines: ['Best,', 'Mira'] },
    { kind: 'checklist', items: ['call'] },
    { kind: 'paragraph', lines: ['-  [ ] no box'] },
  ])
})
