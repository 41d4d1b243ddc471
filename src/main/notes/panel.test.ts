import { EventEmitter } from 'node:events'
import type { BrowserWindow } from 'electron'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { Rect } from '../windows/placement'
import { MeetingPanel } from './panel'

const SCREEN = { x: 100, y: 20, width: 1600, height: 900 }
const HOME = { x: 200, y: 100, width: 1100, height: 700 }
const DOCKED = { x: 1288, y: 32, width: 400, height: 876 }

class FakeWindow extends EventEmitter {
  bounds: Rect = HOME
  minimum = [800, 600]
  isOnTop = false

  getBounds = () => this.bounds
  getMinimumSize = () => this.minimum
  isAlwaysOnTop = () => this.isOnTop
  isDestroyed = () => false
  isFullScreen = () => false
  isMaximized = () => false
  isMinimized = () => false
  isVisible = () => true
  setMinimumSize(...size: number[]) {
    this.minimum = size
  }
  setAlwaysOnTop(on: boolean) {
    this.isOnTop = on
  }
  setBounds(bounds: Rect) {
    const [width = 0, height = 0] = this.minimum
    this.bounds = { ...bounds, width: Math.max(width, bounds.width), height: Math.max(height, bounds.height) }
    this.emit('move')
  }
}

let window: FakeWindow
let isWanted: boolean
let panel: MeetingPanel

beforeEach(() => {
  vi.useFakeTimers()
  window = new FakeWindow()
  isWanted = true
  panel = new MeetingPanel({
    window: () => window as unknown as BrowserWindow,
    workArea: () => SCREEN,
    isWanted: () => isWanted,
    giveUp: () => {
      isWanted = false
    },
    changed() {},
  })
  panel.sync(true)
  vi.runAllTimers()
})
afterEach(() => vi.useRealTimers())

it('stands beside the call, and goes back to its place', () => {
  expect(window).toMatchObject({ bounds: DOCKED, isOnTop: true })
  panel.sync(false)
  expect(window).toMatchObject({ bounds: HOME, minimum: [800, 600], isOnTop: false })
})

it('stays where the person drags it, also in the next meeting', () => {
  window.setBounds({ ...DOCKED, x: DOCKED.x - 20 })
  expect(panel.docked).toBe(true)
  const dragged = { ...DOCKED, x: 700 }
  window.setBounds(dragged)
  expect([panel.docked, window.isOnTop]).toEqual([false, false])
  panel.sync(false)
  panel.sync(true)
  expect(window.bounds).toEqual(dragged)
})
