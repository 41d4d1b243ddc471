/*
 * Feeds helper events to a rig whose bar views go to `pauseReading`, and compares the order of
 * calls on a fake reader with one joined string.
 */
import { afterEach, expect, it } from 'vitest'
import { pauseReading } from './reading-pause'
import { createRig, type Rig } from './testing/rig'

let rig: Rig
afterEach(() => rig.dispose())

const shortcut = ['shortcut', { name: 'listen', down: true }] as const
const sound = ['level', { db: -30 }] as const
const gesture = (kind: string) => ['gesture', { kind }] as const

it.each([
  [
    'pauses for a press and goes on after a shortcut',
    false,
    [gesture('pressStart'), shortcut],
    'pause resume',
  ],
  ['stays paused when it was', true, [gesture('pressStart'), shortcut], ''],
  [
    'ends when the person dictates',
    false,
    [gesture('pressStart'), gesture('holdStart'), sound],
    'pause stop',
  ],
])('the reader %s', (_, paused, events, expected) => {
  const calls: string[] = []
  const reader = {
    active: true,
    paused,
    pause: () => calls.push('pause'),
    resume: () => calls.push('resume'),
    stop() {
      // `pauseReading` checks `active` before it stops, so a later view of the same dictation adds
      // no second `stop`.
      this.active = false
      calls.push('stop')
    },
  }
  rig = createRig(() => ({ onView: pauseReading(reader) }))
  for (const [event, record] of events) rig.helper.emit(event, record)
  // A reader that was paused beforehand gets neither `pause` nor `resume`, so its list joins to an
  // empty string.
  expect(calls.join(' ')).toBe(expected)
})
