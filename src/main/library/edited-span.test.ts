/*
 * Checks, row by row, which edited text is found in a field after a paste, and when there is none.
 */
import { expect, test } from 'vitest'
import { editedSpan } from './edited-span'

/**
 * It has 13 characters, so an edit may have 2 × 13 + 80 = 106; the last two rows lie on either
 * side of that.
 */
const pasted = 'meet Jon at 5'

test.each([
  ['Hi ', '', 'Hi meet John at 5', 'meet John at 5'],
  ['Hi ', '', 'Hello meet John at 5', null],
  ['Hi ', ' thanks', 'Hi meet John at 5 thanks\n', 'meet John at 5'],
  ['Hi ', ' thanks', 'Hi meet John at 5 thanks!', null],
  ['  ', '', '\n meet John at 5 ', 'meet John at 5'],
  ['Hi ', '', 'Hi meet Jon at 5 \n', null],
  ['  ', ' x ', '   meet Jon at 5 x', null],
  ['Hi ', ' x', 'Hi  x', null],
  ['ab', 'bc', 'abc', null],
  ['', '', '', null],
  ['', '', 'x'.repeat(106), 'x'.repeat(106)],
  ['', '', 'x'.repeat(107), null],
])('between "%s" and "%s", "%s" is an edit to %j', (before, after, current, edited) => {
  expect(editedSpan({ before, pasted, after, current })).toEqual(edited === null ? null : { pasted, edited })
})
