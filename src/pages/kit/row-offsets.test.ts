/*
 * Drives `RowOffsets` through 300 seeded measurements beside a plain array of heights, then
 * compares its offsets and lookups with tops summed afresh.
 */
import { expect, test } from 'vitest'
import { Chance } from '../../../scripts/random-runs'
import { RowOffsets } from './row-offsets'

test('rows lie below one another, whichever was measured last', () => {
  const heights = Float64Array.from({ length: 200 }, () => 50)
  const offsets = new RowOffsets(heights.slice())
  const chance = new Chance(7)
  for (let round = 0; round < 300; round++) {
    const index = chance.between(0, heights.length)
    const height = chance.between(20, 110)
    const moved = Math.abs(height - heights[index]!) > 0.5
    expect(offsets.measure(index, height)).toBe(moved)
    heights[index] = height
  }

  let top = 0
  for (const [index, height] of heights.entries()) {
    expect(offsets.of(index)).toBeCloseTo(top)
    expect(offsets.at(top)).toBe(index)
    // A row holds its top edge but not its bottom one, so the probe stays 0.01 short of the next
    // row.
    expect(offsets.at(top + height - 0.01)).toBe(index)
    top += height
  }
  expect(offsets.total).toBeCloseTo(top)
  expect(offsets.at(top)).toBe(heights.length)
})
