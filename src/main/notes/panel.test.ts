/*
 * Runs the real panel against a fake window whose bounds, limits and events are kept in memory.
 * Before each test the panel is docked once and its timers run out, so a test begins beside the
 * call. Tests then drive it through `sync` and window events, and read the outcome from the window
 * and from `isWanted`.
 */
import { EventEmitter } from 'node:events'
import type { BrowserWindow } from 'electron'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { Rect } from '../windows/placement'
import { MeetingPanel } from './panel'

const SCREEN = { x: 100, y: 20, width: 1600, height: 900 }
const HOME = { x: 200, y: 100, width: 1100, height: 700 }
/**
 * Worked out from SCREEN: x is 100 + 1600 - 400 - 12 = 1288, y is 20 + 12, and the height is 900 -
 * 2 * 12.
 */
const DOCKED = { x: 1288, y: 32, width: 400, height: 876 }

class FakeWindow extends EventEmitter {
  bounds: Rect = HOME
  minimum = [800, 600]
  isOnTop = false
  isFull = false

  getBounds = () => this.bounds
  getMinimumSize = () => this.minimum
  isAlwaysOnTop = () => this.isOnTop
  isDestroyed = () => false
  isFullScreen = () => this.isFull
  isMaximized = () => false
  isMinimized = () => false
  isVisible = () => true
  setMinimumSize(...size: number[]) {
    this.minimum = size
  }
  /** As on a Mac: the window glides there and back, and ends where it stood before. */
  setFullScreen(on: boolean) {
    // Longer than the 500 ms in which the panel ignores moves, so that pause alone can't cover the
    // glide.
    setTimeout(() => {
      this.isFull = on
      this.setBounds(on ? SCREEN : HOME)
      this.emit(on ? 'enter-full-screen' : 'leave-full-screen')
    }, 700)
  }
  setAlwaysOnTop(on: boolean) {
    this.isOnTop = on
  }
  setBounds(bounds: Rect) {
    // Bounds never go below the minimum: with 800 still set, a docked width of 400 would come out
    // as 800.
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
    // Reads the variable at each call, so a test can put a new window in its place.
    window: () => window as unknown as BrowserWindow,
    workArea: () => SCREEN,
    isWanted: () => isWanted,
    giveUp: () => {
      isWanted = false
    },
    changed() {},
  })
  panel.sync(true)
  // Ends the pause after docking; until then a drag would go unnoticed.
  vi.runAllTimers()
})
afterEach(() => vi.useRealTimers())

it('stands beside the call, and goes back to its place', () => {
  expect(window).toMatchObject({ bounds: DOCKED, isOnTop: true })
  panel.sync(false)
  expect(window).toMatchObject({ bounds: HOME, minimum: [800, 600], isOnTop: false })
})

it('comes out of the full screen, and goes back there', () => {
  panel.sync(false)
  window.setFullScreen(true)
  vi.runAllTimers()
  panel.sync(true)
  vi.runAllTimers()
  // `isWanted` still true shows that the jump back to HOME didn't count as a drag.
  expect([panel.docked, isWanted, window.bounds]).toEqual([true, true, DOCKED])
  panel.sync(false)
  vi.runAllTimers()
  expect(window.isFull).toBe(true)
})

it('that is closed comes back with the next meeting, or when the person asks for it', () => {
  window.emit('closed')
  window = new FakeWindow()
  panel.sync(true)
  expect([panel.docked, window.bounds]).toEqual([false, HOME])
  panel.wasClosed = false
  panel.sync(true)
  expect(panel.docked).toBe(true)
  window.emit('closed')
  // The end of a recording clears `wasClosed`, so the next one docks again.
  panel.sync(false)
  panel.sync(true)
  expect(panel.docked).toBe(true)
})

it('stays where the person drags it, also in the next meeting', () => {
  // 20 off is within the 24 allowed; x at 700 is 588 off and undocks.
  window.setBounds({ ...DOCKED, x: DOCKED.x - 20 })
  expect(panel.docked).toBe(true)
  const dragged = { ...DOCKED, x: 700 }
  window.setBounds(dragged)
  expect([panel.docked, window.isOnTop]).toEqual([false, false])
  panel.sync(false)
  panel.sync(true)
  expect(window.bounds).toEqual(dragged)
})
