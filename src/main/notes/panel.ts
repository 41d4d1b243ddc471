import type { BrowserWindow } from 'electron'
import type { Rect } from '../windows/placement'

export interface PanelDeps {
  /** The app window, when there is one. */
  window(): BrowserWindow | null
  /** The screen that holds the call. */
  workArea(): Rect
  isWanted(): boolean
  /** The person moved the panel away: meetings to come leave the window where it is. */
  giveUp(): void
  changed(isDocked: boolean): void
}

interface Saved {
  bounds: Rect
  minimum: [number, number]
  isFullScreen: boolean
  isOnTop: boolean
}

const MARGIN = 12
const WIDTH = { least: 320, most: 400 }
/** The panel itself may land a little beside its place; whatever is farther was the person. */
const MOVED_BY_HAND = 24

/** A narrow place at the right edge, from top to bottom. */
function dockedFrame(area: Rect): Rect {
  const width = Math.min(WIDTH.most, Math.max(WIDTH.least, area.width - 2 * MARGIN))
  return {
    x: Math.round(area.x + area.width - width - MARGIN),
    y: Math.round(area.y + MARGIN),
    width: Math.round(width),
    height: Math.round(area.height - 2 * MARGIN),
  }
}

/** While a meeting is recorded, the app window stands beside the call; afterwards it goes back to its place. */
export class MeetingPanel {
  private saved: Saved | null = null
  private frame: Rect | null = null
  private isMoving = false
  /** Whoever closes the panel has none for the rest of that recording, unless they ask for it. */
  wasClosed = false
  private stopWatching = () => {}

  constructor(private readonly deps: PanelDeps) {}

  get docked(): boolean {
    return this.frame !== null
  }

  /** Whether a meeting that is recorded is still to get its panel. */
  get isDue(): boolean {
    return !this.docked && !this.wasClosed && this.deps.isWanted()
  }

  sync(isRecordingMeeting: boolean): void {
    if (!isRecordingMeeting) {
      this.wasClosed = false
      if (this.docked) this.undock()
    } else if (this.isDue) this.dock()
  }

  private dock(): void {
    const window = this.deps.window()
    if (!window || window.isDestroyed()) return
    this.saved = {
      bounds: window.getBounds(),
      minimum: window.getMinimumSize() as [number, number],
      isFullScreen: window.isFullScreen(),
      isOnTop: window.isAlwaysOnTop(),
    }
    this.frame = dockedFrame(this.deps.workArea())
    window.once('closed', this.forget)
    // A Mac takes its time to leave the full screen, and puts the window back to its old place then. Others may say that
    // they have left before they do.
    if (window.isFullScreen()) {
      window.once('leave-full-screen', () => setImmediate(() => this.place(window)))
      window.setFullScreen(false)
    } else this.place(window)
    this.deps.changed(true)
  }

  private place(window: BrowserWindow): void {
    const { frame } = this
    if (!frame) return
    this.move(() => {
      if (window.isMaximized()) window.unmaximize()
      if (window.isMinimized()) window.restore()
      window.setMinimumSize(WIDTH.least, 0)
      window.setBounds(frame)
      window.setAlwaysOnTop(true, 'floating')
      if (!window.isVisible()) window.showInactive()
    })
    this.watch(window)
  }

  /** The window is gone: the next one is no panel. */
  private readonly forget = (): void => {
    this.stopWatching = () => {}
    this.frame = null
    this.saved = null
    this.wasClosed = true
    this.deps.changed(false)
  }

  /** `restore`: the window goes back to where it stood. */
  undock(restore = true): void {
    const { saved } = this
    const window = this.deps.window()
    this.stopWatching()
    this.frame = null
    this.saved = null
    if (saved && window && !window.isDestroyed()) {
      window.off('closed', this.forget)
      this.move(() => {
        window.setAlwaysOnTop(saved.isOnTop)
        if (restore) window.setBounds(saved.bounds)
        window.setMinimumSize(...saved.minimum)
        if (restore && saved.isFullScreen) window.setFullScreen(true)
      })
    }
    this.deps.changed(false)
  }

  /** Windows move late, and say so after the call that moved them. */
  private move(change: () => void): void {
    this.isMoving = true
    change()
    setTimeout(() => {
      this.isMoving = false
    }, 500).unref()
  }

  private watch(window: BrowserWindow): void {
    this.stopWatching()
    const look = () => {
      const { frame } = this
      if (this.isMoving || !frame || window.isDestroyed()) return
      const bounds = window.getBounds()
      const sides = ['x', 'y', 'width', 'height'] as const
      if (sides.every((side) => Math.abs(bounds[side] - frame[side]) <= MOVED_BY_HAND)) return
      this.undock(false)
      this.deps.giveUp()
    }
    window.on('move', look)
    window.on('resize', look)
    this.stopWatching = () => {
      window.off('move', look)
      window.off('resize', look)
      this.stopWatching = () => {}
    }
  }
}
