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

/** A window without a frame is moved by the areas that its page marks for it, and sized by its edges. */
export function actAsFrame(): void {
  const { resizable } = hostSetup
  window.addEventListener('mousemove', (event) => {
    const { style } = document.documentElement
    const cursor = (resizable && CURSORS[edgeAt(event)]) || ''
    if (style.cursor !== cursor) style.cursor = cursor
  })
  window.addEventListener(
    'mousedown',
    (event) => {
      const edge = resizable ? edgeAt(event) : ''
      if (event.button !== 0 || !(edge || isHandle(event.target as Element))) return
      event.preventDefault()
      const grip = event.detail === 2 && !edge ? 'double-click' : edge || 'move'
      say(['frame', grip, { x: event.clientX, y: event.clientY }])
    },
    true,
  )
}

function edgeAt({ clientX, clientY }: MouseEvent): string {
  const row = clientY < EDGE ? 'n' : clientY >= innerHeight - EDGE ? 's' : ''
  const column = clientX < EDGE ? 'w' : clientX >= innerWidth - EDGE ? 'e' : ''
  return row + column
}

/** The nearest element that says anything about it decides. */
function isHandle(element: Element | null): boolean {
  for (let at = element; at; at = at.parentElement) {
    const region = getComputedStyle(at).getPropertyValue('app-region')
    if (region === 'drag') return true
    if (region === 'no-drag') return false
  }
  return false
}
