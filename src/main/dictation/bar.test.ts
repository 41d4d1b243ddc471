/*
 * Checks how the state of a dictation becomes what the bar shows: the live values through
 * `viewFor`, the messages through `toastFor`. The fixtures `live`, `listening` and `done` are
 * spread and changed in each case, never altered themselves.
 */
import { expect, it } from 'vitest'
import { toastFor, viewFor } from './bar'
import type { DictationState } from './machine'

const live = { secs: 12, levels: [0.5], quiet: true, hotkey: 'right Alt', secondsLeft: null }
const listening: DictationState = { kind: 'listening', id: 'd1', mode: 'hold', audioReady: true }
const done: DictationState = { kind: 'done', id: 'd1' }

it('shows live values only while it hears', () => {
  expect(viewFor(listening, live)).toMatchObject({ phase: 'listening', secs: 12, levels: [0.5], quiet: true })
  // Until the microphone delivers, the 12 seconds and the levels in `live` must not show.
  expect(viewFor({ ...listening, audioReady: false, feature: 'edit' }, live)).toEqual({
    phase: 'preparing',
    mode: 'edit',
    secs: 0,
    levels: [],
    quiet: false,
    hotkey: 'right Alt',
    toast: null,
  })
})

it.each([
  [60, '1:00 left'],
  [-1, '0:00 left'],
])('with %s s to go it says "%s"', (secondsLeft, text) => {
  expect(viewFor(listening, { ...live, secondsLeft }).toast).toEqual({ kind: 'idle', text })
})

// Two cases set more than one thing: a copy outranks the limit, and `session_limit` shows the full
// 30:00 although 1795 seconds were recorded.
it.each<[string, DictationState, string | undefined]>([
  ['a plain success', done, undefined],
  ['a copy at the limit', { ...done, copied: true, limitSecs: 1800 }, 'Copied · press Ctrl+V to paste'],
  ['the limit', { ...done, limitSecs: 61 }, 'Stopped at 1:01'],
  ['the service’s limit', { ...done, limitSecs: 1795, endedBy: 'session_limit' }, 'Stopped at 30:00'],
  ['no translation', { ...done, untranslated: true }, 'Typed as said: it couldn’t be translated'],
  [
    'a selection too long',
    { kind: 'failed', id: 'd1', reason: 'tooLong', recording: null, text: null },
    'Select less text: up to 20,000 characters',
  ],
  [
    'the service’s own sentence',
    { kind: 'failed', id: 'd1', reason: 'unchanged', recording: null, text: null, message: 'All good' },
    'All good',
  ],
])('tells of %s', (_, state, text) => {
  // The platform is fixed, so the paste keys read Ctrl+V wherever the tests run.
  expect(toastFor(state, 'linux')?.text).toBe(text)
})
