/*
 * Measures how far `wordsIn` misplaces the beginnings of words. Flite speaks each text and tells
 * its own times; the search gets only the sound, once with espeak-ng as its guide and once with
 * none, and its beginnings are held against Flite's.
 */
import koffi from 'koffi'
import { expect, it } from 'vitest'
import { Espeak } from './espeak'
import { Flite } from './flite'
import { type Guide, wordsIn } from './heard'
import type { SpokenWord } from './library'

const flite = new Flite()
const espeak = new Espeak()

const TEXTS = [
  'Trust everybody, but cut the cards.',
  'When the boats came in, the children ran down to the harbour: nobody had told them to.',
  'It’s a long way home, and the last bus left ten minutes ago, as it always does.',
  'The universe is ruled by letting things take their course.',
  'She asked whether the letter had arrived, read it twice, and put it back into the drawer.',
]

/** Flite's own voice at 16 kHz, which says when its words are heard; here it stands for one that doesn't. */
function spoken(text: string): { sound: Int16Array; words: SpokenWord[] } {
  let sound = new Int16Array()
  // Makes no MP3, but copies the samples out, because `say` releases the utterance that holds them
  // before it returns.
  const { words } = flite.say(text, 'rms', (samples, count) => {
    sound = Int16Array.from(koffi.decode(samples, koffi.array('int16', count, 'Typed')) as Int16Array)
    return new Uint8Array()
  })
  return { sound, words }
}

it.each<[string, (text: string) => Guide | null, number, number]>([
  ['another voice that says the same', (text) => espeak.speak(text, 'en-us'), 30, 150],
  ['letters and pauses alone', () => null, 110, 350],
])('finds the words of a sound by %s', (_, guideFor, usually, mostly) => {
  const errors = TEXTS.flatMap((text) => {
    const { sound, words } = spoken(text)
    const found = wordsIn(text, 'en', sound, guideFor(text))
    expect(found.map(({ start, end }) => text.slice(start, end))).toEqual(text.match(/[\p{L}’]+/gu))
    const times = found.flatMap(({ fromMs, toMs }) => [fromMs, toMs])
    // In order means that no word ends before it begins, or begins before the last one ended.
    expect(times).toEqual(times.toSorted((a, b) => a - b))
    // Paired by place in the text, not by number, since Flite leaves out tokens without a length
    // of time.
    return words.map(({ fromMs, start }) => Math.abs(found.find((it) => it.start === start)!.fromMs - fromMs))
  }).sort((a, b) => a - b)
  // Of 60 sorted errors, say, these are numbers 30 and 57 counted from zero, so the worst two may
  // be larger.
  expect(errors[Math.floor(errors.length / 2)]).toBeLessThan(usually)
  expect(errors[Math.floor(errors.length * 0.95)]).toBeLessThan(mostly)
})
