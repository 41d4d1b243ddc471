import { movesWindow } from './drag-area'
import { say } from './ipc'
import './setup'

/** How close to the edge a press takes hold of it. */
const EDGE = 5

const CURSORS: Record<string, string> = {
  n: 'ns-resize',
  s: 'ns-resize',
  e: 'ew-resize',
  w: 'ew-resize',
  ne: 'nesw-resize',
  sw: 'nesw-resize',
  nw: 'nwse-resize',
  se: 'nwse-resize',
}

/** What a press is made of, from its beginning to what follows from it. */
const PRESS = ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click', 'auxclick', 'dblclick'] as const

/**
 * A window without a frame is moved by the areas that its page marks for it, and sized by its edges. The page hears
 * nothing of a press there.
 */
export function actAsFrame(): void {
  const { resizable } = hostSetup
  window.addEventListener('mousemove', (event) => {
    const { style } = document.documentElement
    const cursor = (resizable && CURSORS[edgeAt(event)]) || ''
    if (style.cursor !== cursor) style.cursor = cursor
  })
  let grip = ''
  const take = (event: MouseEvent) => {
    // Keys press buttons, too, and so does the page itself.
    const isByHand = event.isTrusted && (event.type !== 'click' || event.detail > 0)
    if (!isByHand) return
    if (event.type === 'pointerdown')
      grip = (resizable && edgeAt(event)) || (movesWindow(event) ? 'move' : '')
    if (!grip) return
    event.stopImmediatePropagation()
    if (event.type !== 'mousedown') return
    event.preventDefault()
    if (event.button !== 0) return
    const at = { x: event.clientX, y: event.clientY }
    say(['frame', event.detail === 2 && grip === 'move' ? 'double-click' : grip, at])
  }
  for (const type of PRESS) window.addEventListener(type, take, true)
}

function edgeAt({ clientX, clientY }: MouseEvent): string {
  const row = clientY < EDGE ? 'n' : clientY >= innerHeight - EDGE ? 's' : ''
  const column = clientX < EDGE ? 'w' : clientX >= innerWidth - EDGE ? 'e' : ''
  return row + column
}
