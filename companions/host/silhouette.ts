import type { Session } from './chromium'
import { type Bitmap, readPng } from './png'

/**
 * What a page with a transparent background has drawn. Chromium draws no transparent windows here, so the desktop cuts
 * them out along these lines.
 */
export class Silhouette {
  #looking = false
  #changed = false
  #last = ''

  constructor(
    private readonly page: Session,
    private readonly tell: (rects: Electron.Rectangle[]) => void,
  ) {}

  /** Something on the page may have changed. */
  async look(): Promise<void> {
    this.#changed = true
    if (this.#looking) return
    this.#looking = true
    while (this.#changed) {
      this.#changed = false
      const { data } = await this.page.send('Page.captureScreenshot', {
        format: 'png',
        optimizeForSpeed: true,
      })
      const rects = outline(readPng(Buffer.from(data, 'base64')))
      const drawn = JSON.stringify(rects)
      if (drawn !== this.#last) this.tell(rects)
      this.#last = drawn
    }
    this.#looking = false
  }
}

/** The parts that are at least half opaque, as rows that are joined where they repeat. */
function outline({ width, height, pixels }: Bitmap): Electron.Rectangle[] {
  const rects: Electron.Rectangle[] = []
  let above: Electron.Rectangle[] = []
  for (let y = 0; y < height; y++) {
    const row = runs(pixels.subarray(y * width * 4, (y + 1) * width * 4))
    const same =
      row.length === above.length &&
      row.every(([x, end], i) => above[i]!.x === x && above[i]!.width === end - x)
    if (same) for (const rect of above) rect.height++
    else above = row.map(([x, end]) => ({ x, y, width: end - x, height: 1 }))
    if (!same) rects.push(...above)
  }
  return rects
}

function runs(row: Buffer): [start: number, end: number][] {
  const found: [number, number][] = []
  let start = -1
  for (let x = 0; x <= row.length / 4; x++) {
    const drawn = (row[x * 4 + 3] ?? 0) >= 128
    if (drawn && start < 0) start = x
    if (!drawn && start >= 0) {
      found.push([start, x])
      start = -1
    }
  }
  return found
}
