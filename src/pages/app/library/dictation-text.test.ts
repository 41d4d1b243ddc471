/*
 * Holds fixed how dictations are titled and put on one line, with greetings in several languages,
 * list marks, empty text and long text as cases.
 */
import { expect, test } from 'vitest'
import { dictationOneLine, dictationTitle } from './dictation-text'

test.each([
  ['Hi Jonas,\nthanks for the draft.', 'To Jonas'],
  ['Good morning, Anna-Lena Weiß!\nComing?', 'To Anna-Lena Weiß'],
  ['Dzień dobry, Łukasz,', 'To Łukasz'],
  ['Hi there, all set.', 'Hi there, all set'],
  ['Does it work? Yes.', 'Does it work'],
  ['1. Book the venue\n2. Ask Priya', 'Book the venue'],
  ['', 'Dictation'],
  [
    'The quick brown fox jumps over the lazy dog and then some more',
    'The quick brown fox jumps over the lazy dog…',
  ],
  ['x'.repeat(60), `${'x'.repeat(46)}…`],
])('titles %j', (text, title) => {
  expect(dictationTitle(text)).toBe(title)
})

// A blank line leaves no separator behind, and the colon after Buy takes a plain blank.
test('one line has no list marks', () => {
  expect(dictationOneLine('Buy:\n- [ ] milk\n- [x] eggs\n\n2. bread\n• tea')).toBe(
    'Buy: milk · eggs · bread · tea',
  )
})
