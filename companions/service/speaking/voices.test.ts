import { expect, it } from 'vitest'
import texts from '../../../src/shared/i18n/catalog/en/listen'
import { VOICES } from './voices'

it('describes each voice in words that the application has in every language', () => {
  const tones = Object.entries(texts).filter(([key]) => key.startsWith('listen.voice.tone.'))
  const known: string[] = tones.map(([, text]) => text)
  expect(VOICES.filter(({ tone }) => !known.includes(tone!)).map(({ id }) => id)).toEqual([])
})
