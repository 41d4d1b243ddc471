/*
 * Feeds one key's events to PressedKeys as pairs of direction and milliseconds. Only the last gap,
 * 1900 ms, exceeds 1500 and yields a release first.
 */
import { expect, it } from 'vitest'
import { PressedKeys } from './pressed'

it('tells presses from repetitions, and makes up for a release that got lost', () => {
  const keys = new PressedKeys()
  const heard = [
    [true, 0],
    [true, 660],
    [true, 700],
    [false, 750],
    [false, 760],
    [true, 800],
    [true, 2700],
  ] as const
  expect(heard.map(([down, at]) => keys.hear(9, down, at))).toEqual([
    [true],
    [],
    [],
    [false],
    [],
    [true],
    [false, true],
  ])
})
