import { expect, test } from 'vitest'
import { RowOffsets } from './row-offsets'

test('rows lie below one another, whichever was measured last', () => {
  const heights = Float64Array.from({ length: 200 }, () => 50)
  const offsets = new RowOffsets(heights.slice())
  let random = 7
  for (let round = 0; round < 300; round++) {
    random = (random * 48271) % 2147483647
    const index = random % heights.length
    const height = 20 + (random % 90)
    const moved = Math.abs(height - heights[index]!) > 0.5
    expect(offsets.measure(index, height)).toBe(moved)
    heights[index] = height
  }

  let top = 0
  for (const [index, height] of heights.entries()) {
    expect(offsets.of(index)).toBeCloseTo(top)
    expect(offsets.at(top)).toBe(index)
    expect(offsets.at(top + height - 0.01)).toBe(index)
    top += height
  }
  expect(offsets.total).toBeCloseTo(top)
  expect(offsets.at(top)).toBe(heights.length)
})
