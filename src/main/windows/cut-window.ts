import type { BrowserWindow } from 'electron'
import { cutWindow, floatingShape, type Rect, sameBounds } from './placement'

/** Longer than any of its page's motions. */
const REST_MS = 600

/**
 * Keeps a floating window as small as what its page shows, so that it takes no click that is meant for others. While
 * something moves there, it has all its room.
 */
export class CutWindow {
  /** The whole window, and what of it is there now. */
  private full: Rect
  private shown: Rect[] | null = null
  private rects: Rect[] = []
  private resting: NodeJS.Timeout | undefined

  constructor(
    private readonly window: BrowserWindow,
    private readonly edge: 'bottom' | 'right',
  ) {
    this.full = window.getBounds()
    window.once('closed', () => clearTimeout(this.resting))
  }

  /** Takes the place of the whole window; answers whether it is a new one. */
  moveTo(full: Rect): boolean {
    if (sameBounds(full, this.full)) return false
    this.full = full
    this.show(this.rects)
    return true
  }

  /** The page's controls, by their place in the whole window. */
  show(rects: Rect[]): void {
    this.rects = rects
    this.shown = null
    this.cut()
    clearTimeout(this.resting)
    this.resting = setTimeout(() => {
      this.shown = floatingShape(rects, this.full)
      this.cut()
    }, REST_MS)
  }

  private cut(): void {
    const bounds = this.shown ? cutWindow(this.full, this.shown, this.edge) : this.full
    if (!sameBounds(this.window.getBounds(), bounds)) this.window.setBounds(bounds)
  }
}
