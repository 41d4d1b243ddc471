/*
 * Drives whole dictations through a rig with a fake helper and a clock that the tests move by
 * hand. Gestures, shortcuts and levels go in as events from the helper; what comes out is checked
 * in the views that the bar was sent and in the calls that the helper was asked for. The time
 * passed between two events decides which timers fire, so many numbers sit exactly on a threshold
 * or one millisecond before it.
 */
import { afterEach, describe, expect, it, vi } from 'vitest'
import type { DictationDeps, DictationSettings } from './deps'
import { createRig, FakeStream, type Rig } from './testing/rig'
import { until } from './testing/until'

/**
 * Each test makes its rig before it uses the functions below, which read this variable when they
 * are called.
 */
let rig: Rig
afterEach(() => rig.dispose())

const key = (...kinds: string[]) => {
  for (const kind of kinds) rig.helper.emit('gesture', { kind })
}
const shortcut = (name: string, down: boolean) => rig.helper.emit('shortcut', { name, down })
const phase = () => rig.views.at(-1)?.phase
const level = (db: number, speech?: boolean) => rig.helper.emit('level', { db, speech })

/** The dictation key that people have: it types characters, and shares its modifier with every shortcut. */
const withRightAlt = (more: Partial<DictationSettings> = {}, deps: Partial<DictationDeps> = {}) => {
  rig = createRig(({ settings }) => ({
    settings: () => ({ ...settings(), hotkey: 'rightAlt', ...more }),
    ...deps,
  }))
}

describe('with a key that also types characters', () => {
  it('a press shows and sounds only once it is known to be no character', async () => {
    withRightAlt()
    key('pressStart')
    expect(phase()).toBe('ready')
    rig.clock.pass(55)
    expect(rig.helper.asked('startRecording')).toMatchObject([{ startCue: false }])
    rig.helper.emit('recordingReady', { firstSampleMs: 20 })
    // 55 + 164 = 219 ms, one short of the 220 after which a held key counts as no character.
    rig.clock.pass(164)
    expect(phase()).toBe('ready')
    rig.clock.pass(1)
    expect(phase()).toBe('listening')
    rig.clock.pass(1000)
    // The bar plays the sound itself, and clears the debt before the call, so the ticks of this
    // second don't repeat it.
    expect(rig.helper.asked('playCue')).toEqual([{ kind: 'start' }])
  })

  it('a shortcut never opens the microphone', async () => {
    const onShortcut = vi.fn()
    withRightAlt({}, { onShortcut })
    key('pressStart')
    rig.clock.pass(54)
    shortcut('listen', true)
    rig.clock.pass(5000)
    expect(rig.controller.current.kind).toBe('idle')
    expect(rig.helper.asked('startRecording')).toEqual([])
    expect(onShortcut).toHaveBeenCalledWith('listen')
  })

  it('a letter of AltGr opens no connection, nor the microphone of a Bluetooth headset', () => {
    const streams: FakeStream[] = []
    const stream = () => {
      streams.push(new FakeStream())
      return streams.at(-1)!.factory
    }
    const connections = () => streams.filter(({ meta }) => meta).length
    const recordings = () => rig.helper.asked('startRecording').length
    withRightAlt({}, { stream, altGrTypes: () => true })
    key('pressStart')
    // Long enough for the recording, which starts at 55 ms, but too short for the reveal at 220
    // ms, which the connection waits for.
    rig.clock.pass(100)
    key('cancel')
    rig.clock.pass(1000)
    expect([recordings(), connections()]).toEqual([1, 0])

    key('pressStart')
    rig.clock.pass(220)
    // The headset is remembered: the next press asks for no recording before its 220 ms are over.
    rig.helper.emit('recordingReady', { isBluetooth: true })
    expect([recordings(), connections()]).toEqual([2, 1])
    key('cancel')

    key('pressStart')
    rig.clock.pass(219)
    expect([recordings(), connections()]).toEqual([2, 1])
    rig.clock.pass(1)
    expect([recordings(), connections()]).toEqual([3, 2])
    key('cancel')

    key('pressStart', 'release', 'tap')
    expect([recordings(), connections()]).toEqual([4, 3])
  })

  it('a letter changes nothing of what the bar shows, nor for how long', () => {
    withRightAlt()
    key('pressStart')
    rig.clock.pass(300)
    rig.helper.emit('escape')
    const toasts = () => rig.views.map(({ toast }) => toast?.text)
    expect(toasts().at(-1)).toBe('Transcript cancelled')
    // Only new views count from here. A hidden press draws what was there before it, and a view
    // that hasn't changed isn't sent again.
    rig.views.length = 0
    for (let letter = 0; letter < 4; letter++) {
      rig.clock.pass(1000)
      key('pressStart')
      rig.clock.pass(100)
      key('cancel')
    }
    expect(toasts()).toEqual([])
    // 4 × 1100 + 600 = 5000 ms, the full time of a cancelled notice, so the letters neither cut it
    // short nor prolonged it.
    rig.clock.pass(600)
    expect(toasts()).toEqual([undefined])
  })

  it('a tap dictates all the same', async () => {
    withRightAlt()
    key('pressStart', 'release', 'tap')
    expect(phase()).toBe('preparing')
    rig.clock.pass(55)
    key('pressStart', 'release', 'tap')
    await until(() => rig.history.length === 1)
    expect(rig.helper.field).toBe('Hello there.')
  })
})

describe('while it listens', () => {
  const listen = () => {
    rig = createRig()
    key('pressStart', 'tap')
    // The first level also stands for the first sound: it starts the count of seconds, and (-30 +
    // 50) / 40 puts 0.5 into the wave.
    level(-30)
  }

  it('draws the last levels, and says when it hears nothing', () => {
    listen()
    // 45 / 40 is more than 1, and is capped there.
    level(-5)
    expect(rig.views.at(-1)).toMatchObject({ levels: [0.5, 1], quiet: false })
    // Exactly at the floor is not loud: the wave is emptied at once, and gets no 0 added.
    level(-50)
    expect(rig.views.at(-1)?.levels).toEqual([])
    level(-10)
    rig.clock.pass(200)
    expect(rig.views.at(-1)?.levels).toEqual([])
    rig.clock.pass(2000)
    expect(rig.views.at(-1)).toMatchObject({ secs: 2, quiet: true })
  })

  it('counts on when the computer’s clock is set', () => {
    listen()
    for (const hours of [3, -3]) {
      rig.clock.setForward = hours * 3_600_000
      rig.clock.pass(1000)
    }
    expect(rig.views.at(-1)).toMatchObject({ phase: 'listening', secs: 2 })
  })

  it('tells the last minute, and ends with the limit', async () => {
    listen()
    for (let minute = 0; minute < 29; minute += 1) {
      rig.clock.pass(60_000)
      // A sound in every minute keeps the limit of five silent minutes from ending the dictation
      // first.
      level(-30)
    }
    expect(rig.views.at(-1)?.toast?.text).toBe('1:00 left')
    rig.clock.pass(60_000)
    // The bar only counts down to this limit. The end is the helper's news, and its 1,800,000 ms
    // become the 30:00.
    rig.helper.heardMs = 1_800_000
    rig.helper.emit('recordingStopped', rig.helper.stopped('maxSeconds'))
    await until(() => rig.controller.current.kind === 'done')
    expect(rig.views.at(-1)?.toast?.text).toBe('Stopped at 30:00')
  })

  it.each([
    ['drops it when nobody spoke', 0, 0],
    ['keeps what was said before', 4000, 1],
  ])('ends after five silent minutes and %s', async (_, speechMs, saved) => {
    listen()
    rig.helper.answers.stopRecording = () => ({ ...rig.helper.stopped(), speechMs })
    // The only sound came at 0, so the tick at 300,000 ms is the first to reach the limit, which
    // holds for hands-free dictations alone.
    rig.clock.pass(300_000)
    await until(() => ['idle', 'done'].includes(rig.controller.current.kind))
    await until(() => rig.history.length === saved)
    expect(rig.helper.asked('stopRecording')).toEqual([{}])
  })
})

it('tells someone who is signed out why nothing starts', () => {
  rig = createRig(() => ({ signedIn: () => false }))
  rig.controller.act('dictate')
  expect(rig.views.at(-1)?.toast).toMatchObject({ text: 'You’re signed out, so dictation is off' })
  expect(rig.helper.asked('startRecording')).toEqual([])
})
