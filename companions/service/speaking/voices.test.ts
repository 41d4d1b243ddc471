/*
 * Checks the list of voices before and after the natural ones can speak. No model is needed:
 * setting `pace` by hand is enough to bring them into the list.
 */
import { expect, it } from 'vitest'
import texts from '../../../src/shared/i18n/catalog/en/listen'
import { Voices } from './voices'

it('lists the same people with other sound, and two who read Japanese', () => {
  const voices = new Voices({ understand: async () => [] })
  const before = voices.list
  expect(voices.for('ja')).toBeUndefined()
  voices.natural.pace = { claire: 171 }
  const after = voices.list
  expect(after.map(({ id }) => id).filter((id) => !before.some((it) => it.id === id))).toEqual([
    'hana',
    'ren',
  ])
  // Only Claire has a measured pace here; Owen, who has none, still gets a number.
  expect(after.slice(0, 2)).toMatchObject([
    { id: 'claire', wordsPerMinute: 171, natural: { speaker: 0 } },
    { id: 'owen', wordsPerMinute: 180, natural: { speaker: 5 } },
  ])
  // No accent is promised that a model was never told; Chinese is read as before.
  expect(after.filter(({ accent }) => accent).map(({ id }) => id)).toEqual(['xiaolan', 'meiling'])
  // Speakers 0 to 4 are the women's voices, so a wrong number would give somebody a voice of the
  // other gender.
  for (const { gender, natural } of after) if (natural) expect(natural.speaker < 5).toBe(gender === 'female')
})

it('describes each voice in words that the application has in every language', () => {
  const voices = new Voices({ understand: async () => [] })
  // An empty record isn't null, so the natural voices are listed and their tones are checked as
  // well.
  voices.natural.pace = {}
  const tones = Object.entries(texts).filter(([key]) => key.startsWith('listen.voice.tone.'))
  const known: string[] = tones.map(([, text]) => text)
  expect(voices.list.filter(({ tone }) => !known.includes(tone!)).map(({ id }) => id)).toEqual([])
})
