import {
  memo,
  type ReactNode,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react'
import { RowOffsets } from './row-offsets'

interface Row {
  key: string
}

interface Props<R extends Row> {
  rows: R[]
  /** The height of a row that was never drawn; has to be quick and must not change. */
  estimate: (row: R) => number
  draw: (row: R, index: number) => ReactNode
  hasMore?: boolean
  onEnd?: () => void
  screensAhead?: number
  /** How far beyond the visible part rows are drawn, in pixels. */
  overscan?: number
  /** A list that is left and shown again under the same key comes back to the same place. */
  memoryKey?: string
  className?: string
  test?: string
}

interface Anchor {
  key: string
  index: number
  /** How far the row's top lies above the visible part. */
  above: number
}

const remembered = new Map<string, Anchor>()
const MOST_ROWS_TO_SEARCH = 5000

/** Draws only the rows near the visible part, and keeps the first visible one in place whatever changes above it. */
export function VirtualList<R extends Row>(props: Props<R>) {
  const { rows, estimate, draw, hasMore = false, screensAhead = 3, overscan = 800, memoryKey } = props
  const list = useRef<HTMLDivElement>(null)
  const drawn = useRef<HTMLDivElement>(null)
  const measured = useRef(new Map<string, number>()).current
  const anchor = useRef<Anchor | null>(null)
  const returning = useRef(memoryKey ? remembered.get(memoryKey) : undefined)
  const [span, setSpan] = useState({ first: 0, last: -1 })
  const [moves, setMoves] = useState(0)

  const offsets = useMemo(
    () => new RowOffsets(Float64Array.from(rows, (row) => measured.get(row.key) ?? estimate(row))),
    [rows],
  )
  const first = Math.min(span.first, Math.max(0, rows.length - 1))
  const last = Math.min(span.last, rows.length - 1)

  const reachEnd = useEffectEvent(() => props.onEnd?.())
  const follow = useEffectEvent(() => {
    const { top, height } = visiblePart(list.current!)
    const from = offsets.at(Math.max(0, top - overscan))
    const to = Math.min(rows.length - 1, offsets.at(top + height + overscan))
    setSpan((old) => (old.first === from && old.last === to ? old : { first: from, last: to }))

    const index = top > 0 ? Math.min(offsets.at(top), rows.length - 1) : -1
    const row = rows[index]
    anchor.current = row ? { key: row.key, index, above: top - offsets.of(index) } : null
    if (memoryKey && !returning.current) {
      if (anchor.current) remembered.set(memoryKey, anchor.current)
      else remembered.delete(memoryKey)
    }
    if (hasMore && offsets.total - top - height < height * screensAhead) reachEnd()
  })

  const measure = useEffectEvent(() => {
    const heights = Array.from(drawn.current!.children, (it) => it.getBoundingClientRect().height)
    if (heights.some((height) => height <= 0)) return
    for (const [place, height] of heights.entries()) measured.set(rows[first + place]!.key, height)
    if (offsets.measure(first, heights)) setMoves((count) => count + 1)
  })

  /** Scrolls so that the row lies where it was; answers whether there is such a row. */
  const keep = useEffectEvent((place: Anchor) => {
    const index =
      rows[place.index]?.key === place.key ? place.index : rows.findIndex((it) => it.key === place.key)
    if (index < 0) return false
    const moved = offsets.of(index) + place.above - visiblePart(list.current!).top
    if (Math.abs(moved) > 0.5) scrollerOf(list.current!).scrollTop += moved
    return true
  })

  useLayoutEffect(() => measure(), [offsets, first, last])

  // Rows that came, went or turned out to be of another height than estimated.
  useLayoutEffect(() => {
    const place = returning.current
    if (!place) {
      if (anchor.current) keep(anchor.current)
    } else if (keep(place)) {
      if (measured.has(place.key)) returning.current = undefined
    } else if (hasMore && rows.length < MOST_ROWS_TO_SEARCH) {
      reachEnd()
    } else {
      returning.current = undefined
    }
  }, [offsets, moves, hasMore, rows, measured])

  useLayoutEffect(() => follow(), [offsets, moves, hasMore])

  useEffect(() => {
    const scroller = scrollerOf(list.current!)
    const target = scroller === document.scrollingElement ? window : scroller
    const onScroll = () => follow()
    const stay = () => {
      returning.current = undefined
    }
    const sizes = new ResizeObserver(() => {
      measure()
      follow()
    })
    sizes.observe(scroller)
    sizes.observe(drawn.current!)
    target.addEventListener('scroll', onScroll, { passive: true })
    for (const input of INPUTS) target.addEventListener(input, stay, { passive: true })
    return () => {
      sizes.disconnect()
      target.removeEventListener('scroll', onScroll)
      for (const input of INPUTS) target.removeEventListener(input, stay)
    }
  }, [])

  return (
    <div
      ref={list}
      className={props.className}
      data-testid={props.test}
      style={{ position: 'relative', height: offsets.total, overflowAnchor: 'none' }}
    >
      <div ref={drawn} style={{ position: 'absolute', insetInline: 0, top: offsets.of(first) }}>
        {rows.slice(first, last + 1).map((row, place) => (
          <DrawnRow key={row.key} row={row} index={first + place} draw={draw as Props<Row>['draw']} />
        ))}
      </div>
    </div>
  )
}

const INPUTS = ['wheel', 'keydown', 'pointerdown'] as const

interface DrawnRowProps {
  row: Row
  index: number
  draw: (row: Row, index: number) => ReactNode
}

/** Scrolling draws the rows that come into view, and none of the others again. */
const DrawnRow = memo(({ row, index, draw }: DrawnRowProps) => (
  <div style={{ display: 'flow-root' }}>{draw(row, index)}</div>
))

function visiblePart(list: HTMLElement): { top: number; height: number } {
  const scroller = scrollerOf(list)
  const page = scroller === document.scrollingElement
  const edge = page ? 0 : scroller.getBoundingClientRect().top
  return { top: edge - list.getBoundingClientRect().top, height: scroller.clientHeight }
}

const scrollers = new WeakMap<Element, Element>()

/** The nearest element around the list that scrolls it. */
function scrollerOf(list: Element): Element {
  const known = scrollers.get(list)
  if (known) return known
  let scroller = list.parentElement
  while (scroller && !/auto|scroll|overlay/.test(getComputedStyle(scroller).overflowY)) {
    scroller = scroller.parentElement
  }
  const found = scroller ?? document.scrollingElement!
  scrollers.set(list, found)
  return found
}

export function scrollToTop(element: Element): void {
  scrollerOf(element).scrollTo({ top: 0, behavior: 'smooth' })
}
