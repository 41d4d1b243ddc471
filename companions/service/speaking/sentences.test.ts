/*
 * Checks how a text is cut for reading aloud, first into sentences, then into pieces for a voice
 * that takes its time. The spans are compared as slices of the original text, so wrong places show
 * up as wrong words or stray blanks.
 */
import { expect, it } from 'vitest'
import { piecesOf, sentencesOf } from './sentences'

it.each([
  ['Ask Mr. Reed. He is here.', ['Ask Mr. Reed.', 'He is here.']],
  ['Wir sehen uns am 3. Mai. Bis dann.', ['Wir sehen uns am 3. Mai.', 'Bis dann.']],
  ['It was J. Smith etc.', ['It was J. Smith etc.']],
])('reads "%s" aloud sentence by sentence', (text, sentences) => {
  expect(sentencesOf(text).map(({ start, end }) => text.slice(start, end))).toEqual(sentences)
})

// The first piece has room for 58.5 letters, or 29 signs of Japanese. The first text has 59
// letters and is cut behind its last comma; the second has no comma and is cut at the last blank
// within 45 letters.
it.each([
  [
    'Dr. Smith came, saw nobody there but the old dog, and left.',
    ['Dr. Smith came, saw nobody there but the old dog,', 'and left.'],
  ],
  [
    'Nobody had told the children that the last boat of the day was gone.',
    ['Nobody had told the children that the last', 'boat of the day was gone.'],
  ],
  [
    'これはとても長い文章なので途中で切らなければなりませんが、大丈夫です。',
    ['これはとても長い文章なので途中で切らなければなりませんが、', '大丈夫です。'],
  ],
])('begins “%s” with a short piece', (text, pieces) => {
  expect([...piecesOf(text, true)].map(({ start, end }) => text.slice(start, end))).toEqual(pieces)
  expect([...piecesOf(text, true)].map(({ goesOn }) => goesOn)).toEqual([true, false])
})

it('nobody waits at twice the speed, even where a second of speech takes a third of a second', () => {
  const sentence =
    'The boats came in with the tide one after the other, and all of them were full to the brim '
  const text = `${`${sentence}with fish from the northern banks. `.repeat(3)}${sentence.repeat(3)}.`
  let ready = 0
  let heard = 0
  for (const [at, { start, end }] of [...piecesOf(text, true)].entries()) {
    const seconds = (end - start) / 15
    ready += seconds / 3
    if (at === 0) heard = ready
    expect(ready, text.slice(start, end)).toBeLessThanOrEqual(heard)
    heard += seconds / 2
  }
})
