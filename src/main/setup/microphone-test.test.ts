/*
 * Drives `MicrophoneTestHost` with a fake helper: `call` stands for the requests to it, and `tell`
 * fires the events that it would send back. The states sent to the page and the switches of
 * dictation are collected in two arrays, which the tests compare after moving fake time on. The
 * first test follows the meter while a run goes on; the two tables cover the ways in which a run
 * ends or fails to begin.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { MicTestState } from '../../shared/records/settings'
import { HelperError } from '../helper/manager'
import { MicrophoneTestHost } from './microphone-test'

// The host reads `Date.now` by default, which the fake timers replace as well, so its ticks and
// its measured times move together.
beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/** A test that the page 7 has started. */
function started(call = vi.fn(async (..._args: unknown[]) => ({}))) {
  // One listener per event is enough, as the host registers once for each, in its constructor.
  const listeners: Record<string, (record: object) => void> = {}
  const on = (event: string, listener: (record: never) => void) => {
    listeners[event] = listener as never
    return () => {}
  }
  const states: MicTestState[] = []
  const suspended: boolean[] = []
  const host = new MicrophoneTestHost({ call, on } as never, (held) => suspended.push(held))
  expect(host.start(7, 'probe', 'desk', (state) => states.push(state))).toBeNull()
  // `record` is spread last, so a test can replace the `probeId` and play a report of another run.
  const tell = (event: string, record: object = {}) => listeners[event]!({ probeId: 'probe', ...record })
  return { host, call, tell, states, suspended }
}

it('follows a voice, and says when nothing is heard', async () => {
  const { host, tell, states, call } = started()
  // The helper's answer to `startMicTest` has not been taken in yet, so the run has no timer and
  // `hear` drops this level.
  tell('micTestLevel', { db: -8 })
  expect(states).toEqual([])
  await vi.advanceTimersByTimeAsync(0)
  expect(call).toHaveBeenCalledWith('startMicTest', { probeId: 'probe', uid: 'desk' }, 5000)
  for (const db of [-55, -31.5, -8, 0, Number.NaN]) tell('micTestLevel', { db })
  tell('micTestLevel', { probeId: 'earlier', db: -8 })
  // The first 0 is published when the run begins. Then -55 gives 0, -31.5 gives 23.5 / 47 = 0.5,
  // -8 gives 1, 0 is cut to 1 and NaN counts as 0. The report of `earlier` adds nothing.
  expect(states.map((state) => state.phase === 'testing' && state.level)).toEqual([0, 0, 0.5, 1, 1, 0])

  tell('micTestLevel', { db: -8 })
  // 400 ms without a report is still below `STALE_MS` (450); the tick at 500 ms is the first to
  // drop the meter.
  await vi.advanceTimersByTimeAsync(400)
  expect(states.at(-1)).toMatchObject({ level: 1 })
  await vi.advanceTimersByTimeAsync(100)
  expect(states.at(-1)).toEqual({ phase: 'testing', level: 0, quiet: false })
  // Now 2500 ms have passed since the last sound, which is exactly `QUIET_MS`.
  await vi.advanceTimersByTimeAsync(2000)
  expect(states.at(-1)).toEqual({ phase: 'testing', level: 0, quiet: true })
  expect(host.start(8, 'other', null, () => {})).toBe('busy')
})

type Started = ReturnType<typeof started>

it.each<[string, (test: Started) => unknown, MicTestState]>([
  ['it is stopped', ({ host }) => host.stop(7, 'probe'), { phase: 'idle' }],
  ['it is stopped twice', ({ host }) => Promise.all([host.stop(), host.stop()]), { phase: 'idle' }],
  ['its time is over', ({ tell }) => tell('micTestEnded', { reason: 'timeout' }), { phase: 'timeout' }],
  [
    'the microphone is unplugged',
    ({ tell }) => tell('micTestEnded', { reason: 'deviceLost' }),
    { phase: 'error', problem: 'noInput' },
  ],
  ['the helper goes', ({ tell }) => tell('exit', { code: 1 }), { phase: 'error', problem: 'failed' }],
  [
    'the permission is lost',
    ({ host }) => host.updatePermission('denied'),
    { phase: 'error', problem: 'permissionDenied' },
  ],
  [
    'the helper goes while it is being stopped',
    ({ host, tell, call }) => {
      // The stop request never gets an answer, so only `exit` can end the run. It must end with
      // the state that the stop had chosen, not with `failed`.
      call.mockReturnValueOnce(new Promise(() => {}))
      void host.stop()
      tell('exit')
    },
    { phase: 'idle' },
  ],
  [
    'the helper can’t stop it',
    ({ host, call }) => {
      call.mockRejectedValueOnce(new Error('no answer'))
      return host.stop()
    },
    { phase: 'error', problem: 'failed' },
  ],
])('gives dictation back when %s', async (_how, end, state) => {
  const test = started()
  await vi.advanceTimersByTimeAsync(0)
  // Another page, another test and a permission that is still there must leave the run alone.
  await test.host.stop(8)
  await test.host.stop(7, 'earlier')
  test.host.updatePermission('granted')
  expect(test.suspended).toEqual([true])

  await end(test)
  // Long enough for a tick or a late answer to send something after the last state, if the run had
  // not been cleared.
  await vi.advanceTimersByTimeAsync(10_000)
  expect(test.suspended).toEqual([true, false])
  expect(test.states.filter(({ phase }) => phase !== 'testing')).toEqual([state])
  expect(test.host.active).toBe(false)
})

it.each([
  [new HelperError('noDevice', ''), 'noInput'],
  [new HelperError('alreadyRecording', ''), 'busy'],
  [new HelperError('permissionDenied', ''), 'permissionDenied'],
  [new HelperError('timeout', ''), 'failed'],
  [new Error('something else'), 'failed'],
])('says why it can’t begin: %s', async (error, problem) => {
  // Only the first call fails. After a timeout the host also calls `stopMicTest`, which then
  // succeeds, and the run still ends with the first problem.
  const { states, suspended, call } = started(vi.fn(async () => ({})).mockRejectedValueOnce(error))
  await vi.advanceTimersByTimeAsync(0)
  expect(states).toEqual([{ phase: 'error', problem }])
  expect(suspended).toEqual([true, false])
  // A helper that is only late may have opened the microphone after all.
  expect(call).toHaveBeenCalledTimes('code' in error && error.code === 'timeout' ? 2 : 1)
})
