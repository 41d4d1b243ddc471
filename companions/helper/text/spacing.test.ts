/*
 * Checks which texts get a space between them, and what white space a text takes on when it
 * replaces a selection.
 */
import { expect, it } from 'vitest'
import { apart, fitted } from './spacing'

// The comma ends a word and “ begins one, so '“Ada” said' gets its space. '(' and '@' end none.
it.each([
  ['Thank you.', 'See you soon.', ' '],
  ['Thank you,', '“Ada” said', ' '],
  ['the', 'quick fox', ' '],
  ['Thank you. ', 'See you', ''],
  ['Thank you.\n', 'See you', ''],
  ['', 'Hello', ''],
  ['see (', 'below', ''],
  ['Thank you', ', really', ''],
  ['@', 'ada', ''],
  ['/', 'compact', ''],
  ['你好。', '谢谢', ''],
  ['谢谢', '你', ''],
])('keeps %j and %j apart with %j', (before, after, space) => {
  expect(apart(before, after)).toBe(space)
})

// The brackets mark the selection. 'real' and 'ism' stood together though two words would get a
// space, so 'ity' joins on without one. The comma never called for a space before it, so 'and'
// gets one.
it.each([
  ['We meet on[ Tuesday] in Paris.', 'Wednesday', 'We meet on Wednesday in Paris.'],
  ['We meet on [Tuesday ]in Paris.', 'Wednesday', 'We meet on Wednesday in Paris.'],
  ['Eggs\n[Milk\n]Bread', 'Butter', 'Eggs\nButter\nBread'],
  ['Eggs\n[Milk\n]Bread', 'Butter\n\n', 'Eggs\nButter\n\nBread'],
  ['Eggs\n[\n]Bread', 'Milk', 'Eggs\nMilk\nBread'],
  ['meet on[ ]Tuesday', 'next', 'meet on next Tuesday'],
  ['real[ism]', 'ity', 'reality'],
  ['Eggs[,] milk', 'and', 'Eggs and milk'],
  ['10[%]', 'percent', '10 percent'],
  ['Thank you.[]', 'See you soon.', 'Thank you. See you soon.'],
])('makes of %j and %j %j', (field, text, whole) => {
  const [before, selected, after] = field.split(/[[\]]/) as [string, string, string]
  expect(before + fitted(text, { before, selected, after }) + after).toBe(whole)
})
