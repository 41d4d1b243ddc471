/*
 * Drives `SetupHost` through a simulated helper and fake timers, without a microphone or a real
 * key press. `create` builds a rig that plays the host's surroundings: tests send helper events
 * with `tell`, move the clock by hand, and then read the recorded commands, suspensions and
 * callbacks. Two activities are covered, the test of key and voice and the practice of dictation,
 * including how each gives back what it took. Probe reports arrive on a timer, so the clock has to
 * advance before one can be expected.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { DictationPractice } from '../dictation/deps'
import { SetupHost } from './host'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/**
 * The host and the tests share one mutable `rig`. The callbacks read its fields when called, so a
 * test can change `isSignedIn` or `dictation` after the host exists.
 */
function create() {
  const listeners = new Map<string, Set<(record: object) => void>>()
  const on = (event: string, listener: (record: never) => void) => {
    const all = listeners.get(event) ?? new Set()
    listeners.set(event, all.add(listener as never))
    // Returns the unsubscriber, so a host that lets go of an event really stops hearing it.
    return () => all.delete(listener as never)
  }
  // Each helper command succeeds with an empty record unless a test overrides the next result.
  const call = vi.fn(async (..._args: unknown[]) => ({}))
  const rig = {
    call,
    isSignedIn: true,
    suspended: [] as boolean[],
    practice: null as DictationPractice | null,
    dictation: null as { keyDown: boolean } | null,
    onProbe: vi.fn(),
    onPractice: vi.fn(),
    onError: vi.fn(),
    tell(event: string, record: object = {}) {
      // Iterates over a copy, so a listener added during the event isn't called for that same
      // event.
      for (const listener of [...(listeners.get(event) ?? [])]) listener(record)
    },
    commands: () => call.mock.calls.map(([name]) => name),
  }
  const host = new SetupHost({
    helper: { call, on } as never,
    suspendDictation: (on) => rig.suspended.push(on),
    dropDictation: () => rig.dictation,
    setPractice: (practice) => {
      rig.practice = practice
    },
    isSignedIn: () => rig.isSignedIn,
    beforeTest: async () => {},
    path: '/tmp/probe.wav',
    onProbe: rig.onProbe,
    onPractice: rig.onPractice,
    onError: rig.onError,
    log() {},
  })
  // Extends `rig` itself instead of copying it, which keeps the callbacks above connected. Tests
  // that change or reread plain fields must go through `rig`, as destructured values would be
  // stale.
  return Object.assign(rig, { host })
}

it('hears the key and the voice, and gives dictation back', async () => {
  const { host, tell, onProbe, suspended, commands } = create()
  await host.testStart()
  tell('key', { name: 'rightAlt', down: true })
  // Six levels of -20 dB, 100 ms apart; the extra 100 ms after the loop lets a report follow the
  // last one.
  for (let time = 0; time < 600; time += 100) {
    await vi.advanceTimersByTimeAsync(100)
    tell('level', { db: -20 })
  }
  await vi.advanceTimersByTimeAsync(100)
  expect(onProbe.mock.lastCall![0]).toMatchObject({ verdict: 'ok', keySeen: true })
  await host.dispose()
  expect(commands()).toEqual(['startRecording', 'cancelRecording'])
  // Dictation is suspended once for the test and released once at the end.
  expect(suspended).toEqual([true, false])

  onProbe.mockClear()
  // A whole second without a report shows that disposing also stopped the timer.
  await vi.advanceTimersByTimeAsync(1000)
  expect(onProbe).not.toHaveBeenCalled()
})

// Dictation already running when the test starts reveals an earlier key press: with the key up it
// must have been a tap that toggled it on, with the key down it is still held.
it.each([
  ['a tap', false, { keySeen: true, toggledOn: true }],
  ['a press', true, { keySeen: true, keyDown: true }],
])('counts %s that came before the test was ready', async (_, keyDown, probe) => {
  const rig = create()
  rig.dictation = { keyDown }
  await rig.host.testStart()
  await vi.advanceTimersByTimeAsync(100)
  expect(rig.onProbe.mock.lastCall![0]).toMatchObject(probe)
  await rig.host.testStop()
})

it('runs one test at a time, however quickly they are started', async () => {
  const { host, suspended, commands } = create()
  await Promise.all([host.testStart(), host.testStart(), host.testStart()])
  expect(commands()).toEqual(['startRecording'])
  // Starts again without waiting and stops at once. The stop has to win, and the command list
  // shows that no second recording began.
  const last = host.testStart()
  await host.testStop()
  await last
  expect(host.testing).toBe(false)
  expect(suspended.at(-1)).toBe(false)
  expect(commands()).toEqual(['startRecording', 'cancelRecording'])
})

it('keeps listening when a recording ends and when the helper comes back', async () => {
  const { host, tell, call, onProbe, onError } = create()
  await host.testStart()
  tell('recordingStopped')
  // The count includes the first start, so two calls mean one restart.
  expect(call).toHaveBeenCalledTimes(2)

  tell('key', { down: true })
  // The key was down when the helper went away, and no release will ever arrive, so the host has
  // to forget it.
  tell('exit')
  tell('ready')
  expect(call).toHaveBeenCalledTimes(3)
  await vi.advanceTimersByTimeAsync(100)
  expect(onProbe.mock.lastCall![0]).toMatchObject({ keyDown: false })

  call.mockRejectedValueOnce(new Error('no device'))
  tell('recordingStopped')
  // Advancing by zero moves no time, but lets the rejected promise reach its handler.
  await vi.advanceTimersByTimeAsync(0)
  expect(onError).toHaveBeenCalledWith('probe_record_failed', expect.any(Error))
  await host.testStop()
})

it('takes what is said in a practice, and leaves those of others alone', async () => {
  const rig = create()
  const { host, onPractice } = rig
  const others = { kind: 'quickNote' } as DictationPractice
  rig.practice = others
  // Disposing a host that started no practice must not clear one set by someone else.
  await host.dispose()
  expect(rig.practice).toBe(others)
  // No practice of this host is running, so nothing may be reported; the exact list of calls below
  // would show it.
  host.practiceFailed('Nobody hears this')

  host.practiceStart('list')
  expect(rig.practice).toMatchObject({ kind: 'list', app: { name: 'Notes' } })
  // Plays the part of dictation, which hands its result to whichever practice is set.
  rig.practice!.onText({ formatted: 'A', raw: 'a' })
  host.practiceFailed('The service is away')
  expect(onPractice.mock.calls).toEqual([
    [{ kind: 'text', practice: 'list', formatted: 'A', raw: 'a' }],
    [{ kind: 'failed', practice: 'list', message: 'The service is away' }],
  ])
  host.practiceStop()
  expect(rig.practice).toBeNull()
})

it('does nothing for people who are signed out', async () => {
  const rig = create()
  rig.isSignedIn = false
  await rig.host.testStart()
  expect(rig.host.testing).toBe(false)
  // Signed out, the start has to give up before it suspends dictation.
  expect(rig.suspended).toEqual([])
})
