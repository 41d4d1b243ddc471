/*
 * Checks that splitting a text into words keeps every character of it, that a span from the
 * timings marks the right word, and that long unspaced text stays quick.
 */
import { expect, it } from 'vitest'
import { marksOf, paragraphWords } from './words'

it.each([
  ['“Yes,” she said.', ['“Yes', 'she', 'said'], 7],
  ['今日は、天気がいい。散歩に行く。', ['今日', 'は', '天気', 'が', 'いい', '散歩', 'に', '行く'], 4],
  ['「そう」と Anna は言った。', ['「', 'そう', 'と', 'Anna', 'は', '言', 'っ', 'た'], 1],
])('finds the words of “%s”, and marks the one that is heard', (text, expected, start) => {
  const [words = []] = paragraphWords(`\n${text}\n`)
  expect(words.map((word) => word.text)).toEqual(expected)
  expect(words.map((word) => word.text + word.tail).join('')).toBe(`${text} `)
  // The line break put before the text moves each place by one: “she” stands at 7 in `text`, but
  // at 8 in what was split.
  const span = { start: start + 1, end: start + 2 }
  const { spoken } = marksOf(words, { position: 0, span, exact: true })
  expect(text.startsWith(expected[spoken]!, start)).toBe(true)
})

// That is 110,000 characters with no punctuation, so only the length limit of a piece cuts them
// up.
it('takes no longer for a text without any end', () => {
  const started = performance.now()
  paragraphWords('今日は天気がいいですね'.repeat(10_000))
  expect(performance.now() - started).toBeLessThan(5000)
})
