/*
 * Answers where the monitors and the pointer are, in the shape of Electron's screen module.
 * setMonitors takes in a new list and emits what changed; the getters build display objects from
 * the stored list at each call, with ids that are positions in it, counted from 1. The first
 * monitor is the primary one.
 */
import { EventEmitter } from 'node:events'

/** Where there is no display, windows are placed as on a laptop. */
const NO_DISPLAY = {
  bounds: { x: 0, y: 0, width: 1440, height: 900 },
  workArea: { x: 0, y: 25, width: 1440, height: 875 },
}

type Monitor = Pick<Electron.Display, 'bounds' | 'workArea'>

type Change = 'display-added' | 'display-removed' | 'display-metrics-changed'

class Screen extends EventEmitter<Record<Change, [event: object, display: Monitor]>> {
  /** Kept current by the desktop; reads answer at once. */
  #monitors: Monitor[] = [NO_DISPLAY]
  pointer: () => Electron.Point = () => ({ x: 0, y: 0 })

  setMonitors(monitors: Monitor[]): void {
    const before = this.#monitors
    // An unchanged list emits nothing. Otherwise the count picks the event, so one monitor swapped
    // for another is `display-metrics-changed`.
    if (JSON.stringify(monitors) === JSON.stringify(before)) return
    this.#monitors = monitors
    const more = monitors.length - before.length
    const change = more > 0 ? 'display-added' : more < 0 ? 'display-removed' : 'display-metrics-changed'
    this.emit(change, {}, this.getPrimaryDisplay())
  }

  getAllDisplays() {
    return this.#monitors.map(({ bounds, workArea }, index) => ({
      id: index + 1,
      bounds,
      workArea,
      size: { width: bounds.width, height: bounds.height },
      workAreaSize: { width: workArea.width, height: workArea.height },
      scaleFactor: 1,
      rotation: 0,
    }))
  }

  getPrimaryDisplay() {
    return this.getAllDisplays()[0]!
  }

  getDisplayNearestPoint(point: Electron.Point) {
    return this.getDisplayMatching({ ...point, width: 0, height: 0 })
  }

  /**
   * Goes by the middle of the rectangle, not by the overlap; on a tie the earlier monitor wins.
   */
  getDisplayMatching(rect: Electron.Rectangle) {
    const middle = { x: rect.x + rect.width / 2, y: rect.y + rect.height / 2 }
    return this.getAllDisplays().reduce((best, display) =>
      distance(middle, display.bounds) < distance(middle, best.bounds) ? display : best,
    )
  }

  getCursorScreenPoint(): Electron.Point {
    return this.pointer()
  }
}

export const screen = new Screen()

/**
 * Zero inside, else the straight-line distance to the nearest pixel: with x 0 and width 1440, 1439
 * is inside and 1440 is 1 away.
 */
function distance(point: Electron.Point, { x, y, width, height }: Electron.Rectangle): number {
  const outside = (value: number, from: number, size: number) =>
    Math.max(from - value, 0, value - from - size + 1)
  return Math.hypot(outside(point.x, x, width), outside(point.y, y, height))
}
