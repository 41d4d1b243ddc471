import { expect, test, vi } from 'vitest'
import {
  barBounds,
  floatingShape,
  LinuxMouseArea,
  type MouseArea,
  nubBounds,
  promptBounds,
  sanitizeHitRects,
} from './placement'

const area = { x: 0, y: 25, width: 1440, height: 875 }
const content = { width: 440, height: 168 }

test('floating windows find their place on the work area', () => {
  expect(barBounds(area)).toMatchObject({ x: 500, y: 740 })
  expect(barBounds({ ...area, x: -1441, width: 1441 })).toMatchObject({ x: -940 })
  expect(nubBounds(area)).toMatchObject({ x: 1008, y: 359 })
  expect(nubBounds({ ...area, height: 400 }).y).toBe(33)
  expect(promptBounds(area, 108)).toEqual({ x: 988, y: 29, width: 448, height: 108 })
  expect([50, 1000, 200.5].map((height) => promptBounds(area, height).height)).toEqual([108, 380, 201])
})

test('a shape keeps what can be clicked, and becomes one box when there is much of it', () => {
  const rect = (x: number, width = 10) => ({ x, y: 100, width, height: 10 })
  expect(floatingShape([rect(0), rect(50, 0), rect(435)], content)).toEqual([
    { x: 0, y: 88, width: 22, height: 34 },
    { x: 423, y: 88, width: 17, height: 34 },
  ])
  const many = Array.from({ length: 17 }, (_, i) => rect(20 + i * 20))
  expect(floatingShape(many, content)).toEqual([{ x: 8, y: 88, width: 354, height: 34 }])
  expect(sanitizeHitRects([rect(1), { x: 1 }, null, { ...rect(1), y: Number.NaN }])).toEqual([rect(1)])
  expect(sanitizeHitRects('rects')).toEqual([])
})

test('on Linux a window is clickable until its page reports, then only where its controls are', () => {
  const apply = vi.fn<(area: MouseArea) => void>()
  const mouse = new LinuxMouseArea(() => content, apply)
  const control = { x: 200, y: 150, width: 44, height: 9 }
  const shape = [{ x: 188, y: 138, width: 68, height: 30 }]
  mouse.ignoreMouse(true, true)
  mouse.report([control])
  mouse.report([control])
  mouse.ignoreMouse(false, false)
  mouse.ignoreMouse(true, true)
  mouse.report([])
  mouse.ignoreMouse(true, false)
  expect(apply.mock.calls.map(([it]) => it)).toEqual([
    { ignore: false, shape: [] },
    { ignore: false, shape },
    { ignore: false, shape: [] },
    { ignore: false, shape },
    { ignore: true, shape: [] },
  ])
})
