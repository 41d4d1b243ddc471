/*
 * Pins down how spoken words are matched to places in a text, which words are marked around the
 * heard one, and where a jump lands. The cases sit on the exact limits of `./read-along`, so
 * changing a distance or length there means changing the numbers here.
 */
import { expect, it } from 'vitest'
import { alignChunk, sentenceWords, skipTarget, wordIndexAt } from './read-along'

/** Words that are spoken for 100 ms each. */
const spoken = (words: string) =>
  words.split(' ').map((w, at) => ({ w, s: at * 100, e: at * 100 + 100, cs: 0, ce: 0 }))
/**
 * Dots match no spoken word, so they add pure distance.
 */
const gap = (length: number) => '.'.repeat(length)

// Each row gives the text, the spoken words, the starting cursor and the pieces of text expected.
// With 96 dots, "two" starts 96 after the end of "one" and is accepted; 97 is too far.
it.each<[string, string, string, number, string[]]>([
  ['in other letter case', 'once upon a time', 'Once upon', 0, ['once', 'upon']],
  [
    'but not one that was spoken otherwise',
    'It costs 5 € today',
    'It costs five today',
    0,
    ['It', 'costs', 'today'],
  ],
  ['as far as the next line', `one${gap(96)}two`, 'one two', 0, ['one', 'two']],
  ['but no further', `one${gap(97)}two`, 'one two', 0, ['one']],
  [
    'far ahead when its next words follow',
    `${gap(2400)}one two three`,
    'one two three',
    0,
    ['one', 'two', 'three'],
  ],
  ['but not too far', `${gap(2401)}one two three`, 'one two three', 0, []],
  ['nor when another word follows', `${gap(500)}one two${gap(25)}three`, 'one two three four', 0, []],
  ['from where the last chunk ended', 'the end. the start', 'the start', 8, ['the', 'start']],
  // "İ" has two characters in lower case.
  ['exactly where letter case would move it', 'İ am Here here', 'here', 0, ['here']],
])('a spoken word is found %s', (_, text, words, cursor, expected) => {
  const aligned = alignChunk(text, spoken(words), 3, cursor)
  expect(aligned.words.map(({ start, end }) => text.slice(start, end))).toEqual(expected)
  // When nothing was found, the cursor must stay where it was.
  expect(aligned.cursor).toBe(aligned.words.at(-1)?.end ?? cursor)
  expect(aligned.words.every(({ chunk, start }) => chunk === 3 && start >= cursor)).toBe(true)
})

it('a word is heard until the next one begins', () => {
  const words = [{ s: 100 }, { s: 500 }]
  // Every comparison with NaN is false, so it gives -1 like a time before the first word.
  expect([99, 100, 499, 500, 9000, Number.NaN].map((ms) => wordIndexAt(words, ms))).toEqual([
    -1, 0, 0, 1, 1, -1,
  ])
})

it('a sentence without an end shows the words around the one that is heard', () => {
  const words = Array.from({ length: 100 }, (_, n) => ({
    chunk: 0,
    s: n,
    e: n,
    start: n * 2,
    end: n * 2 + 1,
  }))
  // From word 59 it goes back 24 words to 35, then forward until 48 are taken, ending at 82.
  const shown = sentenceWords(words, [0, 200], 59)
  expect([shown.length, shown[0], shown.at(-1)]).toEqual([48, [70, 71], [164, 165]])
  expect(sentenceWords(words, [116, 122], 59)).toEqual([
    [116, 117],
    [118, 119],
    [120, 121],
  ])
  expect(sentenceWords(words, undefined, 59)).toEqual([[118, 119]])
})

// Chunks last 3000 and 4000 ms. From 3500 ms in the second, 1000 more makes 7500, past the total
// of 7000, so it lands 250 ms before the end, at 3750.
it.each([
  [1, 2000, -5000, 0, 0],
  [1, 2500, -5000, 0, 500],
  [1, 3500, 1000, 1, 3750],
  [0, 2500, 500, 1, 0],
  [0, 3000, -10_000, 0, 0],
])('from %d at %d ms, a jump by %d ms lands in %d at %d ms', (index, ms, by, toIndex, toMs) => {
  expect(skipTarget([3000, 4000], { index, ms }, by)).toEqual({ index: toIndex, ms: toMs })
})
