/*
 * Tries the Windows voice without Windows: a made-up sound takes the place of PowerShell's, with a
 * tone up to 0.8 s and again from 1.5 s, so it's known when words can be heard.
 */
import { SAMPLE_RATE } from '@ravvel/contract/speech'
import { expect, it } from 'vitest'
import { wavOf } from '../../helper/audio/wav'
import { encodePlainly, WindowsVoice } from './windows'

it('says a text with a voice of Windows for its language, and when each word is heard', () => {
  const asked: string[] = []
  const voice = new WindowsVoice((_text, language) => {
    asked.push(language)
    const isQuiet = (second: number) => second > 0.8 && second < 1.5
    return wavOf(
      Int16Array.from({ length: 2 * SAMPLE_RATE }, (_, at) =>
        isQuiet(at / SAMPLE_RATE) ? 0 : 9000 * Math.sin(at / 9),
      ),
    )
  })
  const text = 'See you, Ada.'
  const { mp3, words } = voice.say(text, 'slt', encodePlainly)
  expect(words.map(({ start, end }) => text.slice(start, end))).toEqual(['See', 'you', 'Ada'])
  expect(words[0]!.fromMs).toBe(0)
  // After the comma, nothing is heard for a while.
  expect(Math.abs(words[1]!.toMs - 800)).toBeLessThan(50)
  expect(Math.abs(words[2]!.fromMs - 1500)).toBeLessThan(50)
  // Its size tells its length, as everywhere in the service: 6 bytes a millisecond.
  expect(Math.abs(mp3.length / 6 - 2000)).toBeLessThan(150)
  // The language is what comes before the plus sign, without its region, and 'cmn' is asked for as
  // 'zh'. 'slt' above has no plus sign, so it counts as English.
  for (const speaker of ['es-419+m3', 'cmn+f2', 'fr-fr+f2']) voice.say('…', speaker, () => mp3)
  expect(asked).toEqual(['en', 'es', 'zh', 'fr'])
})
