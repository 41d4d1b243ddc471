import { say } from './ipc'

/** How long after its last sign of change a page may still be moving, and how often the host then looks. */
const SETTLED_AFTER = 450
const PAUSE = 90

const SIGNS = ['load', 'transitionrun', 'transitionend', 'animationstart', 'animationend', 'input', 'scroll']

/** Tells the host that what a transparent window shows may have changed. */
export function reportDrawing(): void {
  let until = 0
  let waiting = false

  const report = () => {
    say(['drawing'])
    waiting = performance.now() < until
    if (waiting) setTimeout(report, PAUSE)
  }
  const change = () => {
    until = performance.now() + SETTLED_AFTER
    if (waiting) return
    waiting = true
    requestAnimationFrame(report)
  }

  const everything = { childList: true, subtree: true, attributes: true, characterData: true }
  new MutationObserver(change).observe(document, everything)
  for (const sign of SIGNS) document.addEventListener(sign, change, true)
  window.addEventListener('load', change)
  window.addEventListener('resize', change)
  // Colours under the pointer change without any other sign.
  for (const sign of ['mouseover', 'mouseout']) document.addEventListener(sign, change, true)
}
