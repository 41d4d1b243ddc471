import { expect, it } from 'vitest'
import { sentencesOf } from './sentences'

it.each([
  ['Ask Mr. Reed. He is here.', ['Ask Mr. Reed.', 'He is here.']],
  ['Wir sehen uns am 3. Mai. Bis dann.', ['Wir sehen uns am 3. Mai.', 'Bis dann.']],
  ['It was J. Smith etc.', ['It was J. Smith etc.']],
])('reads "%s" aloud sentence by sentence', (text, sentences) => {
  expect(sentencesOf(text).map(({ start, end }) => text.slice(start, end))).toEqual(sentences)
})
