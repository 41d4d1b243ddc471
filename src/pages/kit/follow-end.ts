interface Options {
  /** Whoever has scrolled further from the end is reading, and stays where they are. */
  near: number
  /** False: the person is shown something else at first. */
  startsAtEnd?: boolean
  /** Hears whether the end is in view. */
  told?: (isAtEnd: boolean) => void
}

/** Keeps the end of what scrolls in view while it grows; answers what ends that. */
export function followEnd(scroller: Element, { near, startsAtEnd = true, told }: Options): () => void {
  let isAtEnd = startsAtEnd
  /** As it was last measured: a page hears of a scroll only when the next words may be there. */
  let height = scroller.scrollHeight
  const look = () => {
    isAtEnd = height - scroller.scrollTop - scroller.clientHeight <= near
    told?.(isAtEnd)
  }
  const size = new ResizeObserver(() => {
    height = scroller.scrollHeight
    if (isAtEnd) scroller.scrollTop = height
    else look()
  })
  for (const element of [scroller, ...scroller.children]) size.observe(element)
  scroller.addEventListener('scroll', look, { passive: true })
  return () => {
    size.disconnect()
    scroller.removeEventListener('scroll', look)
  }
}
