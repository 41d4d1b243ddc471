/*
 * Checks the arithmetic that places and shapes the floating windows, using plain rectangles, so no
 * real window or display is needed. The placement cases share one work area whose top lies at 25,
 * and the shape cases share a content size equal to the bar's. The last case drives the stateful
 * mouse area through a sequence and compares what reached its callback, so the order of its calls
 * matters.
 */
import { expect, test, vi } from 'vitest'
import {
  BAR_SIZE,
  barBounds,
  cutWindow,
  floatingShape,
  isInPlace,
  LinuxMouseArea,
  type MouseArea,
  NUB_SIZE,
  nubBounds,
  promptBounds,
  sanitizeHitRects,
} from './placement'

const area = { x: 0, y: 25, width: 1440, height: 875 }
const content = { width: 440, height: 168 }

test('floating windows find their place on the work area', () => {
  expect(barBounds(area)).toMatchObject({ x: 500, y: 740 })
  // The exact middle is -1441 + 500.5 = -940.5, and `Math.round` takes halves upward, hence -940.
  expect(barBounds({ ...area, x: -1441, width: 1441 })).toMatchObject({ x: -940 })
  expect(nubBounds(area)).toMatchObject({ x: 1008, y: 359 })
  // Here the lowest place is 425 - 452 - 8 = -35, above the work area, so the top margin wins: 25
  // + 8.
  expect(nubBounds({ ...area, height: 400 }).y).toBe(33)
  expect(promptBounds(area, 108)).toEqual({ x: 988, y: 29, width: 448, height: 108 })
  expect([50, 1000, 200.5].map((height) => promptBounds(area, height).height)).toEqual([108, 380, 201])
})

test('a window that came from a display of another scale gets its size back, but isn’t set anew for a rounded one', () => {
  const bar = { x: 500, y: 740, ...BAR_SIZE }
  // Differences of 2 and 3 pass the tolerance of 4; a size 1.5 times as large or a height 56 short
  // does not.
  const sizes = [
    BAR_SIZE,
    { width: 442, height: 171 },
    { width: 660, height: 252 },
    { width: 440, height: 112 },
  ]
  expect(sizes.map((size) => isInPlace({ ...bar, ...size }, bar))).toEqual([true, true, false, false])
  expect(isInPlace({ ...bar, x: 501 }, bar)).toBe(false)
})

test('a shape keeps what can be clicked, and becomes one box when there is much of it', () => {
  const rect = (x: number, width = 10) => ({ x, y: 100, width, height: 10 })
  expect(floatingShape([rect(0), rect(50, 0), rect(435)], content)).toEqual([
    { x: 0, y: 88, width: 22, height: 34 },
    { x: 423, y: 88, width: 17, height: 34 },
  ])
  // Seventeen is one more than the limit of 16, so the padded boxes merge, from 20 - 12 = 8 to 340
  // + 10 + 12 = 362.
  const many = Array.from({ length: 17 }, (_, i) => rect(20 + i * 20))
  expect(floatingShape(many, content)).toEqual([{ x: 8, y: 88, width: 354, height: 34 }])
  expect(sanitizeHitRects([rect(1), { x: 1 }, null, { ...rect(1), y: Number.NaN }])).toEqual([rect(1)])
  expect(sanitizeHitRects('rects')).toEqual([])
})

test('on Wayland a window is as large as what it shows, around the same middle', () => {
  const bar = { x: 500, y: 700, ...BAR_SIZE }
  const pill = { x: 190, y: 130, width: 60, height: 30 }
  expect(cutWindow(bar, [pill], 'bottom')).toEqual({ x: 690, y: 830, width: 60, height: 38 })
  const toast = { x: 100, y: 90, width: 200, height: 30 }
  // The toast reaches 120 left of the middle but only 80 right; the width is twice the larger, so
  // the middle stays put.
  expect(cutWindow(bar, [pill, toast], 'bottom')).toEqual({ x: 600, y: 790, width: 240, height: 78 })
  const nub = { x: 1008, y: 359, ...NUB_SIZE }
  expect(cutWindow(nub, [{ x: 382, y: 192, width: 42, height: 68 }], 'right')).toEqual({
    x: 1390,
    y: 551,
    width: 50,
    height: 68,
  })
  // With no rectangles the minimum and maximum are infinite, and the clamp turns that into 2 by 2
  // at the bottom middle.
  expect(cutWindow(bar, [], 'bottom')).toEqual({ x: 719, y: 866, width: 2, height: 2 })
})

test('on Linux a window is clickable until its page reports, then only where its controls are', () => {
  const apply = vi.fn<(area: MouseArea) => void>()
  const mouse = new LinuxMouseArea(() => content, apply)
  const control = { x: 200, y: 150, width: 44, height: 9 }
  const shape = [{ x: 188, y: 138, width: 68, height: 30 }]
  const whole = [{ x: 0, y: 0, width: 1000, height: 1000 }]
  mouse.ignoreMouse(true, true)
  mouse.report([control])
  mouse.report([control])
  mouse.ignoreMouse(false, false)
  mouse.ignoreMouse(true, true)
  // No controls means ignoring the mouse with the whole shape; the next call reaches the same
  // decision, so seven calls yield five applications.
  mouse.report([])
  mouse.ignoreMouse(true, false)
  expect(apply.mock.calls.map(([it]) => it)).toEqual([
    { ignore: false, shape: whole },
    { ignore: false, shape },
    { ignore: false, shape: whole },
    { ignore: false, shape },
    { ignore: true, shape: whole },
  ])
})
