import type { HitRect } from '../../shared/records/app'

export type Rect = HitRect

export const BAR_SIZE = { width: 440, height: 168 }
export const NUB_SIZE = { width: 432, height: 452 }
export const PROMPT_WIDTH = 448
const PROMPT_HEIGHT = { least: 108, most: 380 }
const PROMPT_MARGIN = 4

/** The resting bar stands this far above the work area's end; its shadow has room inside the window. */
const BAR_GAP = 6
const SHADOW_ROOM = 14

const NUB_ANCHOR = 0.64
const NUB_MARGIN = 8

const MAX_HIT_RECTS = 16

/** Halves go up, also below zero: the same position on every display. */
const whole = Math.round

export function barBounds(area: Rect): Rect {
  return {
    x: whole(area.x + (area.width - BAR_SIZE.width) / 2),
    y: area.y + area.height - BAR_SIZE.height - BAR_GAP + SHADOW_ROOM,
    ...BAR_SIZE,
  }
}

export function promptBounds(area: Rect, height: number): Rect {
  return {
    x: area.x + area.width - PROMPT_WIDTH - PROMPT_MARGIN,
    y: area.y + PROMPT_MARGIN,
    width: PROMPT_WIDTH,
    height: Math.min(PROMPT_HEIGHT.most, Math.max(PROMPT_HEIGHT.least, whole(height))),
  }
}

/** At the screen's right edge; on a very low work area the top margin wins. */
export function nubBounds(area: Rect): Rect {
  const wanted = whole(area.y + NUB_ANCHOR * area.height - NUB_SIZE.height / 2)
  const lowest = area.y + area.height - NUB_SIZE.height - NUB_MARGIN
  return {
    x: area.x + area.width - NUB_SIZE.width,
    y: Math.max(area.y + NUB_MARGIN, Math.min(wanted, lowest)),
    ...NUB_SIZE,
  }
}

/**
 * As much of a floating window as its page shows something in. What stands at the middle of the bottom, or of the right
 * edge, stays there.
 */
export function cutWindow(full: Rect, shown: Rect[], edge: 'bottom' | 'right'): Rect {
  const reach = (from: 'x' | 'y', size: 'width' | 'height', isEdge: boolean) => {
    const first = Math.min(...shown.map((it) => it[from]))
    const last = Math.max(...shown.map((it) => it[from] + it[size]))
    const wanted = isEdge ? full[size] - first : 2 * Math.max(full[size] / 2 - first, last - full[size] / 2)
    return Math.max(2, Math.min(full[size], wanted))
  }
  const width = reach('x', 'width', edge === 'right')
  const height = reach('y', 'height', edge === 'bottom')
  return {
    x: full.x + (full.width - width) / (edge === 'right' ? 1 : 2),
    y: full.y + (full.height - height) / (edge === 'bottom' ? 1 : 2),
    width,
    height,
  }
}

export function sameBounds(a: Rect, b: Rect): boolean {
  return a.x === b.x && a.y === b.y && a.width === b.width && a.height === b.height
}

/** On a display with a scale, a window's size is rounded by this much. */
const ROUNDED = 4

/**
 * Whether a window of a fixed size is where it belongs. On the way from one display to another with a different scale,
 * it may keep the size that it had there.
 */
export const isInPlace = (now: Rect, wanted: Rect): boolean =>
  now.x === wanted.x &&
  now.y === wanted.y &&
  Math.abs(now.width - wanted.width) <= ROUNDED &&
  Math.abs(now.height - wanted.height) <= ROUNDED

/** The well-formed rectangles of what a page reported. */
export function sanitizeHitRects(value: unknown): HitRect[] {
  if (!Array.isArray(value)) return []
  return value.filter((it): it is HitRect => {
    const { x, y, width, height } = (it ?? {}) as Partial<HitRect>
    return [x, y, width, height].every((side) => Number.isFinite(side))
  })
}

/** The part of a window that takes clicks: a page's controls with room around them. */
export function floatingShape(
  rects: HitRect[],
  content: { width: number; height: number },
  pad = 12,
): Rect[] {
  const shape = rects.flatMap((rect) => {
    const x = Math.max(0, Math.floor(rect.x - pad))
    const y = Math.max(0, Math.floor(rect.y - pad))
    const right = Math.min(content.width, Math.ceil(rect.x + rect.width + pad))
    const bottom = Math.min(content.height, Math.ceil(rect.y + rect.height + pad))
    const visible = rect.width > 0 && rect.height > 0 && right > x && bottom > y
    return visible ? [{ x, y, width: right - x, height: bottom - y }] : []
  })
  if (shape.length <= MAX_HIT_RECTS) return shape
  const x = Math.min(...shape.map((it) => it.x))
  const y = Math.min(...shape.map((it) => it.y))
  const right = Math.max(...shape.map((it) => it.x + it.width))
  const bottom = Math.max(...shape.map((it) => it.y + it.height))
  return [{ x, y, width: right - x, height: bottom - y }]
}

/** What the platform is asked to do with the mouse over a floating window. */
export interface MouseArea {
  ignore: boolean
  shape: Rect[]
}

/** More than any floating window, also once it has grown. An empty shape would hide it: X takes that literally. */
const WHOLE: Rect[] = [{ x: 0, y: 0, width: 1000, height: 1000 }]

/**
 * On Linux a window that lets clicks through never sees the pointer again. So a floating window stays clickable
 * there, and is cut to its visible controls instead.
 */
export class LinuxMouseArea {
  /** Where nothing is, only what the page has drawn may show, without room around it. */
  isTransparent = true
  private interactive = false
  private passThrough = false
  private rects: HitRect[] | null = null
  private applied = ''

  constructor(
    private readonly contentSize: () => { width: number; height: number },
    private readonly apply: (area: MouseArea) => void,
  ) {}

  ignoreMouse(ignore: boolean, forward: boolean): void {
    this.passThrough = ignore && !forward
    this.interactive = !ignore
    this.update()
  }

  report(rects: HitRect[]): void {
    this.rects = rects
    this.update()
  }

  update(): void {
    const drawn = this.isTransparent ? null : floatingShape(this.rects ?? [], this.contentSize(), 0)
    const area: MouseArea = { ignore: this.passThrough, shape: drawn ?? WHOLE }
    if (!drawn && !this.passThrough && !this.interactive && this.rects) {
      const shape = floatingShape(this.rects, this.contentSize())
      if (shape.length > 0) area.shape = shape
      else area.ignore = true
    }
    const decision = JSON.stringify(area)
    if (decision === this.applied) return
    this.applied = decision
    this.apply(area)
  }
}
