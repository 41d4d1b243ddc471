import type { Session } from './chromium'
import { type Bitmap, readPng } from './png'

/** A page that moves is looked at again after this many milliseconds. */
const PAUSE = 120

/**
 * Tells what a page with a transparent background has drawn, whenever that changes. Chromium draws no transparent
 * windows here, so the desktop cuts them out along these lines.
 */
export async function followSilhouette(
  page: Session,
  tell: (rects: Electron.Rectangle[]) => void,
): Promise<void> {
  let looking = false
  let changed = false
  let last = ''

  const look = async () => {
    changed = true
    if (looking) return
    looking = true
    while (changed) {
      changed = false
      const { data } = await page.send('Page.captureScreenshot', { format: 'png', optimizeForSpeed: true })
      const rects = outline(readPng(Buffer.from(data, 'base64')))
      const drawn = JSON.stringify(rects)
      if (drawn !== last) tell(rects)
      last = drawn
      await new Promise((resolve) => setTimeout(resolve, PAUSE))
    }
    looking = false
  }

  // The pictures of the screencast are thrown away: that one came says that something on the page has changed.
  page.on('Page.screencastFrame', ({ sessionId }) => {
    page.send('Page.screencastFrameAck', { sessionId }).catch(() => {})
    look().catch(() => {})
  })
  await page.send('Page.startScreencast', { format: 'jpeg', quality: 1, maxWidth: 8, maxHeight: 8 })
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
