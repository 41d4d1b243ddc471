import type { HitRect } from '../../shared/records/app'
import { ravvel } from './bridge'

const SETTLE_MS = 450
const MOTIONS = ['transitionrun', 'transitionend', 'animationstart', 'animationend'] as const

/**
 * Linux: tells the main process which parts of a floating page are drawn and take clicks. After each change it measures on every
 * frame until all motion has settled, then rests.
 */
export function hitRects(
  selectors: string,
  { platform = ravvel.platform, send = ravvel.floating.setHitRects as (rects: HitRect[]) => void } = {},
): () => void {
  if (platform !== 'linux') return () => {}

  let sent = ''
  let settledAt = 0
  let frame = 0

  function measure() {
    // Only a part of the page may have room in its window.
    const { x, y } = document.querySelector('#root')!.getBoundingClientRect()
    const rects = Array.from(document.querySelectorAll(selectors), (it) => it.getBoundingClientRect())
      .filter((it) => it.width > 0 && it.height > 0)
      .map((it) => wholePixels(new DOMRect(it.x - x, it.y - y, it.width, it.height)))
    const text = JSON.stringify(rects)
    if (text !== sent) send(rects)
    sent = text
    frame = performance.now() < settledAt ? requestAnimationFrame(measure) : 0
  }
  function changed() {
    settledAt = performance.now() + SETTLE_MS
    frame ||= requestAnimationFrame(measure)
  }

  const mutations = new MutationObserver(changed)
  mutations.observe(document.body, { childList: true, subtree: true, attributes: true })
  for (const motion of MOTIONS) document.addEventListener(motion, changed, true)
  window.addEventListener('resize', changed)
  changed()

  return () => {
    mutations.disconnect()
    for (const motion of MOTIONS) document.removeEventListener(motion, changed, true)
    window.removeEventListener('resize', changed)
    cancelAnimationFrame(frame)
  }
}

function wholePixels({ left, top, right, bottom }: DOMRect): HitRect {
  const x = Math.floor(left)
  const y = Math.floor(top)
  return { x, y, width: Math.ceil(right) - x, height: Math.ceil(bottom) - y }
}
