/*
 * Checks when `follows` lets a changed row replace the present version, mostly with origins
 * recorded by `madeFrom`.
 */
import { expect, test } from 'vitest'
import { follows, madeFrom } from './sync'

/**
 * `time` must be one digit: with eleven zeros it fills the fixed width that text comparison needs.
 */
const stamp = (time: number, node: string) => `00000000000${time}-0000-${node}`
const [first, second, third] = [stamp(1, 'mac'), stamp(2, 'pc'), stamp(3, 'mac')]

// In the last case `made_from` names `second`, not the row's own `third`, so its version `first`
// is ignored.
test.each([
  ['has seen what is there', { hlc: third, ...madeFrom(third, second) }, second, true],
  ['has only seen an earlier version', { hlc: third, ...madeFrom(third, first) }, second, false],
  ['counts as the one that made what is there', { hlc: third, ...madeFrom(third, '') }, first, false],
  ['comes too late', { hlc: second, ...madeFrom(second, first) }, third, false],
  ['knows nothing of versions', { hlc: third }, second, true],
  ['hands on what another device had seen', { hlc: third, ...madeFrom(second, first) }, second, true],
])('a change whose device %s', (_, row, present, isTaken) => {
  expect(follows(row, present)).toBe(isTaken)
})
