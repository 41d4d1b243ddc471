/*
 * Feeds sequences of key, level and tick events through `probeStep`, starting from `PROBE_START`,
 * and checks the state that comes out. Time exists only as the `ms` in the events, so no clock is
 * involved and a threshold can be met exactly. The table compares just the fields that a row
 * names.
 */
import { expect, it } from 'vitest'
import { PROBE_START } from '../../shared/records/setup'
import { type Probe, type ProbeEvent, probeStep } from './key-test'

const down: ProbeEvent = { type: 'key', down: true }
const up: ProbeEvent = { type: 'key', down: false }
/** Time passes, loud or silent. */
const pass = (ms: number, db: number): ProbeEvent[] =>
  Array.from({ length: ms / 100 }, (): ProbeEvent[] => [
    { type: 'level', db, ms: 100 },
    { type: 'tick', ms: 100 },
  ]).flat()
/**
 * -20 dB lies above `LOUD_DB` (-50) and counts as heard; the -70 dB of `silence` does not.
 */
const speak = (ms: number) => pass(ms, -20)
const silence = (ms: number) => pass(ms, -70)
const after = (events: ProbeEvent[]) => events.reduce<Probe>(probeStep, PROBE_START)

it.each<[string, ProbeEvent[], Partial<Probe>]>([
  ['speaking while the key is held', [down, ...speak(500)], { verdict: 'ok', keyDown: true }],
  ['speaking after a tap', [down, ...silence(100), up, ...speak(500)], { verdict: 'ok' }],
  [
    'speaking after a press that was held',
    [down, ...silence(500), up, ...speak(900)],
    { verdict: 'ask', heldMs: 0 },
  ],
  ['holding the key in silence', [down, ...silence(2000)], { verdict: 'quiet' }],
  ['speaking after all', [down, ...silence(2000), ...speak(500)], { verdict: 'ok' }],
  ['speaking without the key', speak(5000), { verdict: 'nokey', keySeen: false }],
  ['a word without the key', [...speak(1000), ...silence(5000)], { verdict: 'ask' }],
  [
    'a second tap, which ends what the first began',
    [down, up, ...silence(300), down, ...silence(100), up],
    { toggledOn: false, keyDown: false, heldMs: 0 },
  ],
  ['a third tap', [down, up, down, up, down, up], { toggledOn: true }],
  ['a held key that repeats itself', [down, up, down, down, up], { toggledOn: false }],
  ['letting go when all is well', [down, ...speak(600), up], { verdict: 'ok', keyDown: false }],
])('%s', (_what, events, probe) => {
  expect(after(events)).toMatchObject(probe)
})

it('keeps the last levels, from silence to as loud as it gets', () => {
  const { levels } = after([...speak(3000), ...pass(300, -60), ...pass(100, 0)])
  expect(levels).toHaveLength(28)
  // 30 + 3 + 1 levels came in and the last 28 stay. -60 dB gives (-60 + 60) / 50 = 0, and 0 dB
  // gives 1.2, cut to 1. Without a key the verdict can't become `ok`, which would freeze the
  // levels.
  expect(levels.slice(-4)).toEqual([0, 0, 0, 1])
})
