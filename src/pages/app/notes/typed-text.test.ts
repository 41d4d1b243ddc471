import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { TypedText } from './typed-text'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** A store that can refuse, or take its time. */
function open(stored: string) {
  const saved: string[] = []
  const store = { answer: async () => true }
  const text = new TypedText(stored, {
    save(wanted) {
      saved.push(wanted)
      return store.answer()
    },
    onChange: () => {},
  })
  return { text, saved, store }
}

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

test('a refused save keeps the text, and tries again with the next letter', async () => {
  const { text, saved, store } = open('')
  store.answer = async () => false
  text.type('long')
  await vi.runAllTimersAsync()
  expect([text.value, text.unsaved]).toEqual(['long', true])
  store.answer = async () => true
  text.type('short')
  await vi.runAllTimersAsync()
  expect([saved.at(-1), text.unsaved]).toEqual(['short', false])
})

test.each([
  ['dictated words come after what is being typed', 'one', 'one two', 'one\n\nsaid', 'one two\n\nsaid'],
  ['into an empty note, too', '', 'typed', 'said', 'typed\n\nsaid'],
  [
    'another change keeps what was typed here',
    'one\n\ntwo',
    'one\n\ntwo!',
    'ONE\n\ntwo',
    'ONE\n\ntwo\n\ntwo!',
  ],
  ['a text that was cleared elsewhere does so, too', 'one', 'one\n\nnew', '', 'new'],
])('%s', async (_, before, typed, stored, after) => {
  const { text, saved } = open(before)
  text.type(typed)
  text.take(stored)
  expect(text.value).toBe(after)
  await vi.runAllTimersAsync()
  expect(saved).toEqual([after])
})

test('an answer older than the last save changes nothing, and a later change does', async () => {
  const { text } = open('old')
  text.type('old and new')
  await text.flush()
  text.take('old')
  expect(text.value).toBe('old and new')
  text.take('old and new')
  text.take('old')
  expect(text.value).toBe('old')
})
