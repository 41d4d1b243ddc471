/*
 * Writes word pieces as one string with bars between them, checks where they are split into
 * sentences, then passes such phrases on to `linesIn` through a stub recogniser that ignores the
 * sound.
 */
import { expect, it } from 'vitest'
import { linesIn } from '../notes/hearing'
import { sentencesIn } from './sentences'
import { twoTones } from './testing/model'

/** Each piece of a word begins half a second after the one before. */
const written = (text: string) => {
  const tokens = text.split('|')
  return sentencesIn({ tokens, timestamps: tokens.map((_, index) => index / 2) })
}

// The dot in `3|.|5` ends nothing, since the piece after it brings no blank; `。` ends a sentence
// without one.
it.each([
  [' See| you|.| Bye|.', ['See you.', 'Bye.']],
  [' Dr|.| J|ones| paid| 3|.|5| dollars|.| Good|.', ['Dr. Jones paid 3.5 dollars.', 'Good.']],
  [' The| U|.|S|.| team| won|!| We| saw| it', ['The U.S. team won!', 'We saw it']],
  [' Am| 3|.| M|ai| um| zwei|.| Bis| dann|.', ['Am 3. Mai um zwei.', 'Bis dann.']],
  ['你好|。|明天|见|。', ['你好。', '明天见。']],
])('finds the sentences in %s', (text, sentences) => {
  expect(written(text).map((phrase) => phrase.text)).toEqual(sentences)
})

it('gives a meeting a line for each sentence, with its time', async () => {
  const phrases = written(' Wir| fangen| an|.| Und| dann| reden| wir|.').map((it) => ({
    ...it,
    language: 'de',
  }))
  const recogniser = { understand: async () => phrases }
  const sound = { startMs: 60_000, samples: twoTones() }
  // The first dot is piece 3, at 1500 ms. With 200 ms for its own sound and the start at 60,000 it
  // ends at 61,700.
  expect(await linesIn(sound, { recogniser, speaker: 'You', words: [], chunk: 5 })).toMatchObject([
    { text: 'Wir fangen an.', startMs: 60_000, endMs: 61_700 },
    { text: 'Und dann reden wir.', startMs: 62_000, endMs: 64_200 },
  ])
})
