/**
 * Whether a press on a place of the page moves the window. Chromium doesn't look at what lies on top: it goes through
 * the document from its beginning, adds each area that says "drag", and takes away each that says "no-drag".
 */
export function movesWindow({ clientX, clientY }: { clientX: number; clientY: number }): boolean {
  let moves = false
  for (const element of document.querySelectorAll('*')) {
    const { left, top, right, bottom } = element.getBoundingClientRect()
    if (clientX < left || clientX >= right || clientY < top || clientY >= bottom) continue
    const style = getComputedStyle(element)
    const region = style.getPropertyValue('app-region')
    if (style.visibility === 'visible' && region !== 'none') moves = region === 'drag'
  }
  return moves
}
