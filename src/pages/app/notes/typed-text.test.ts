/*
 * Tests how `TypedText` saves after a pause and merges what is typed with what others write.
 * `open` pairs it with a small store that merges as it saves, and each test plays the other writer
 * by changing `store.stored` or calling `take`. Timers are fake, so pauses and slow saves pass
 * only when a test advances them.
 */
import { mergeTexts } from '@ravvel/contract/merging'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { randomRuns } from '../../../../scripts/random-runs'
import { TypedText } from './typed-text'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** A store that can refuse, or take its time. */
function open(stored: string) {
  const saved: string[] = []
  const store = { stored, refuses: false, takesMs: 0 }
  const text = new TypedText(stored, {
    async save({ typed, from }) {
      saved.push(typed)
      if (store.refuses) return null
      store.stored = mergeTexts(from, typed, store.stored)
      // Taken before the wait, so a slow answer lacks whatever reaches the store meanwhile.
      const answer = store.stored
      if (store.takesMs) await new Promise((resolve) => setTimeout(resolve, store.takesMs))
      return answer
    },
    onChange: () => {},
  })
  return { text, saved, store }
}

// Each `type` starts the 400 ms anew, and all three come at the same moment: nothing is saved
// after 390 ms, and only `abc` after 10 more.
test('what is typed is saved once, when the typing pauses or the note is left', async () => {
  const { text, saved } = open('')
  for (const typed of ['a', 'ab', 'abc']) text.type(typed)
  await vi.advanceTimersByTimeAsync(390)
  expect([saved, text.unsaved]).toEqual([[], true])
  await vi.advanceTimersByTimeAsync(10)
  expect([saved, text.unsaved]).toEqual([['abc'], false])
  text.type('abcd')
  await text.flush()
  await vi.runAllTimersAsync()
  expect(saved).toEqual(['abc', 'abcd'])
})

test('a refused save keeps the text, also for the next time that the note is open', async () => {
  const { text, saved, store } = open('start')
  store.refuses = true
  text.type('start\n\nlong')
  await vi.runAllTimersAsync()
  expect([text.value, text.unsaved]).toEqual(['start\n\nlong', true])

  const next = open('start\n\nsaid')
  // Both texts grew from `start`, so the merge keeps both additions, with the typed `long` before
  // the stored `said`.
  next.text.goOn({ typed: 'start\n\nlong', from: 'start' })
  expect([next.text.value, next.text.unsaved]).toEqual(['start\n\nlong\n\nsaid', true])

  store.refuses = false
  text.type('short')
  await vi.runAllTimersAsync()
  expect([saved.at(-1), text.unsaved]).toEqual(['short', false])
})

// After the title come the text at first, what is typed, what the store has by then, and what both
// must end with.
test.each([
  ['dictated words come after what is being typed', 'one', 'one two', 'one\n\nsaid', 'one two\n\nsaid'],
  ['into an empty note, too', '', 'typed', 'said', 'typed\n\nsaid'],
  ['another change keeps what was typed here', 'one\n\ntwo', 'one\n\ntwo!', 'ONE\n\ntwo', 'ONE\n\ntwo!'],
  ['a text that was cleared elsewhere does so, too', 'one', 'one\n\nnew', '', 'new'],
])('%s', async (_, before, typed, stored, after) => {
  const { text, store } = open(before)
  text.type(typed)
  store.stored = stored
  text.take(stored)
  expect(text.value).toBe(after)
  await vi.runAllTimersAsync()
  expect(store.stored).toBe(after)
})

test('an answer older than the last save changes nothing, and a later change does', async () => {
  const { text } = open('old')
  text.type('old and new')
  await text.flush()
  text.take('old')
  expect(text.value).toBe('old and new')
  // The first `old` was still on the list of former texts and was passed over. Taking the current
  // text empties that list, so the next `old` counts as news.
  text.take('old and new')
  text.take('old')
  expect(text.value).toBe('old')
})

test('somebody who types while others write, and the store is slow, ends with every word once', async () => {
  await randomRuns(200, async (chance) => {
    const pick = (count: number) => chance.between(0, count)
    const { text, store } = open('')
    // Typed and dictated words share one counter, so each number is given out once.
    let words = 0
    for (let step = 0; step < 40; step++) {
      store.takesMs = pick(3) * 300
      const turn = pick(4)
      if (turn < 2) text.type(`${text.value}${pick(4) || !text.value ? ' ' : '\n\n'}typed${words++}`.trim())
      else if (turn === 2) store.stored = `${store.stored}\n\nsaid${words++}`.trim()
      else text.take(store.stored)
      await vi.advanceTimersByTimeAsync(pick(500))
    }
    // Running saves finish first, then the final text is taken, and a save which that sets off may
    // finish too.
    await vi.runAllTimersAsync()
    text.take(store.stored)
    await vi.runAllTimersAsync()
    expect(text.value).toBe(store.stored)
    const found = store.stored.split(/\s+/).map((word) => Number(/\d+/.exec(word)))
    // With three words this must be 0, 1, 2: a lost word leaves a gap, as in 0, 2, and a doubled
    // one repeats, as in 0, 1, 1, 2.
    expect(found.sort((a, b) => a - b)).toEqual(Array.from({ length: words }, (_, index) => index))
  })
})
