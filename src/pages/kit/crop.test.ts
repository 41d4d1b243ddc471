/*
 * Checks the crop arithmetic without a page, from zoom and drag to the square cut out of the
 * photo.
 */
import { expect, test } from 'vitest'
import { CENTERED, clampCrop, cropSource, zoomTo } from './crop'

const wide = { width: 4000, height: 3000 }

test.each([
  ['a large photo as a whole', wide, 1, 3000, 1024],
  ['a small photo, close up', { width: 200, height: 200 }, 4, 50, 50],
])('crops %s', (_, image, zoom, side, output) => {
  const source = cropSource(image, zoomTo(image, CENTERED, zoom))
  expect(source.side).toBeCloseTo(side)
  expect(source.output).toBe(output)
  expect(source.x + source.side / 2).toBeCloseTo(image.width / 2)
})

test('however far it is dragged, the photo covers the square', () => {
  // At zoom 2 the cut is 1500 wide, so its corner can reach 4000 - 1500 across and 3000 - 1500
  // down.
  const far = clampCrop(wide, { zoom: 2, x: 9999, y: -9999 })
  expect(cropSource(wide, far)).toMatchObject({ x: 0, y: 1500 })
  const back = zoomTo(wide, far, 1)
  expect(cropSource(wide, back).y).toBeCloseTo(0)
})
