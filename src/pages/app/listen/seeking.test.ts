/*
 * Checks that `away` skips by the loaded lengths of chunks, not by their estimates, stays within
 * the first and last chunk, and lands where a word begins.
 */
import { expect, it } from 'vitest'
import { away, type Target, type Times } from './seeking'

/** Thought to take ten seconds each, and really 4, 8 and 12; there is a word every second. */
const CHUNKS = [0, 100, 200].map((start) => ({ start, end: start + 99, seconds: 10 }))
const timingsOf = (index: number) => ({
  durationMs: (index + 1) * 4000,
  words: Array.from({ length: (index + 1) * 4 }, (_, n) => ({ w: 'w', s: n * 1000, e: 0, cs: n, ce: n })),
})
const times: Times = {
  known: (index) => timingsOf(index).words,
  load: async (index) => timingsOf(index),
}

// The first case: 2500 ms less 8000 is -5500; the 8000 of chunk 1 bring it to 2500, where the word
// from 2000 is heard. By the estimate of ten seconds it would be 4000.
it.each<[string, Target, number, [index: number, ms: number]]>([
  ['back into chunks that were never heard', { index: 2, fraction: 0, ms: 2500 }, -8, [1, 2000]],
  ['back before the beginning', { index: 1, fraction: 0, ms: 100 }, -15, [0, 0]],
  ['on to a later chunk', { index: 0, fraction: 0.5 }, 15, [2, 5000]],
  ['on beyond the end', { index: 2, fraction: 0, ms: 9000 }, 15, [2, 11_000]],
  [
    'from a place that is still being looked for',
    { index: 0, fraction: 0, exact: async () => ({ index: 1, fraction: 0, ms: 1000 }) },
    -2,
    [0, 3000],
  ],
])('goes %s, by real lengths and to the beginning of a word', async (_, from, seconds, [index, ms]) => {
  expect(await away(CHUNKS, from, seconds, times)).toMatchObject({ index, ms })
})
