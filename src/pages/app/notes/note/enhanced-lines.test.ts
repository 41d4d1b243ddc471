/*
 * Checks that the section of action items is cut from the lines, from its heading up to the next
 * one.
 */
import type { EnhancedLine } from '@ravvel/contract/notes'
import { expect, test } from 'vitest'
import { dropActionItemsSection } from './enhanced-lines'

test('the action items go from the lines, and what comes after them stays', () => {
  const line = (text: string): EnhancedLine =>
    text.startsWith('# ')
      ? { kind: 'heading', text: text.slice(2), from: 'transcript' }
      : { kind: 'bullet', text, from: 'typed' }
  // Capitals and extra spaces in the heading must not matter.
  const lines = ['# Plan', 'a', '#  ACTION  items', 'b', 'c', '# Next', 'd'].map(line)
  expect(dropActionItemsSection(lines).map(({ text }) => text)).toEqual(['Plan', 'a', 'Next', 'd'])
})
