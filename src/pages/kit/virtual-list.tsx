import { memo, type ReactNode, useEffectEvent, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { Contained } from './contained'
import { smoothly } from './motion'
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
  /** The key of a row to show in the middle; another `seq` goes there once more. */
  goTo?: { key: string; seq: number } | null
  /** What a screen reader calls the list. */
  label?: string
  test?: string
}

/** The first visible row. */
interface Anchor {
  key: string
  index: number
  /** How far its top lies above the visible part. */
  above: number
}

const remembered = new Map<string, Anchor>()
const MOST_ROWS_TO_SEARCH = 5000

/** Draws only the rows near the visible part, and keeps the first visible one in place whatever changes above it. */
export function VirtualList<R extends Row>(props: Props<R>) {
  const { rows, estimate, draw, hasMore = false, screensAhead = 3, overscan = 800, memoryKey } = props
  const list = useRef<HTMLDivElement>(null)
  const block = useRef<HTMLUListElement>(null)
  const heights = useRef(new Map<string, number>()).current
  const view = useRef({ top: 0, height: 0 })
  const anchor = useRef<Anchor | null>(null)
  const returning = useRef(memoryKey ? remembered.get(memoryKey) : undefined)
  const [span, setSpan] = useState({ first: 0, last: -1 })

  const offsets = useMemo(() => {
    const known = new Float64Array(rows.length)
    for (let index = 0; index < rows.length; index++) {
      const row = rows[index]!
      known[index] = (heights.size && heights.get(row.key)) || estimate(row)
    }
    return new RowOffsets(known)
  }, [rows])
  const first = Math.min(span.first, Math.max(0, rows.length - 1))
  const last = Math.min(span.last, rows.length - 1)

  /** Decides from the visible part what to draw, what to hold on to, and whether to ask for more. */
  const update = useEffectEvent(() => {
    const { top, height } = view.current
    const from = offsets.at(Math.max(0, top - overscan))
    const to = Math.min(rows.length - 1, offsets.at(top + height + overscan))
    if (span.first !== from || span.last !== to) setSpan({ first: from, last: to })

    const index = top > 0 ? Math.min(offsets.at(top), rows.length - 1) : -1
    const row = rows[index]
    anchor.current = row ? { key: row.key, index, above: top - offsets.of(index) } : null
    if (memoryKey && !returning.current) {
      if (anchor.current) remembered.set(memoryKey, anchor.current)
      else remembered.delete(memoryKey)
    }
    if (hasMore && offsets.total - top - height < height * screensAhead) props.onEnd?.()
  })
  const follow = useEffectEvent(() => {
    view.current = visiblePart(list.current!)
    update()
  })

  /** Lays the drawn rows where they belong, without drawing anything again. */
  const arrange = useEffectEvent(() => {
    list.current!.style.height = `${offsets.total}px`
    block.current!.style.top = `${offsets.of(first)}px`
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

  const returnTo = useEffectEvent((place: Anchor) => {
    if (keep(place)) {
      if (heights.has(place.key)) returning.current = undefined
    } else if (hasMore && rows.length < MOST_ROWS_TO_SEARCH) {
      props.onEnd?.()
    } else {
      returning.current = undefined
    }
  })

  /** Runs before the frame is painted, so that nobody sees rows jump. */
  const measure = useEffectEvent((sizes: ResizeObserverEntry[]) => {
    const moved = sizes.map(({ target, borderBoxSize }) => {
      const index = Number((target as HTMLElement).dataset.row)
      const height = borderBoxSize[0]?.blockSize
      const row = rows[index]
      if (!row || !height) return rows.length
      heights.set(row.key, height)
      return offsets.measure(index, height) ? index : rows.length
    })
    const highest = Math.min(...moved)
    if (highest === rows.length) return
    arrange()
    if (returning.current) returnTo(returning.current)
    else if (anchor.current && highest < anchor.current.index) keep(anchor.current)
    else return update()
    follow()
  })
  const [observer] = useState(() => new ResizeObserver((sizes) => measure(sizes)))

  useLayoutEffect(() => arrange(), [offsets, first])
  useLayoutEffect(() => {
    if (returning.current) returnTo(returning.current)
    else if (anchor.current) keep(anchor.current)
    follow()
  }, [offsets, hasMore])

  // Where the list before it was read says nothing about this one.
  useLayoutEffect(() => {
    const { top } = visiblePart(list.current!)
    if (!returning.current && top > 0) scrollerOf(list.current!).scrollTop = 0
  }, [])

  const goTo = useEffectEvent((key: string) => {
    const index = rows.findIndex((it) => it.key === key)
    if (index < 0) return
    const height = offsets.of(index + 1) - offsets.of(index)
    returning.current = { key, index, above: (height - visiblePart(list.current!).height) / 2 }
    returnTo(returning.current)
    follow()
  })
  const { key: target, seq } = props.goTo ?? {}
  useLayoutEffect(() => {
    if (target !== undefined) goTo(target)
  }, [target, seq])

  // Ends before the list leaves the page: a late size would find nothing to measure.
  useLayoutEffect(() => {
    const scroller = scrollerOf(list.current!)
    const target = scroller === document.scrollingElement ? window : scroller
    const onScroll = () => follow()
    const stay = () => {
      returning.current = undefined
    }
    const size = new ResizeObserver(onScroll)
    size.observe(scroller)
    target.addEventListener('scroll', onScroll, { passive: true })
    for (const input of INPUTS) target.addEventListener(input, stay, { passive: true })
    return () => {
      size.disconnect()
      target.removeEventListener('scroll', onScroll)
      for (const input of INPUTS) target.removeEventListener(input, stay)
    }
  }, [])

  return (
    <div ref={list} data-testid={props.test} style={{ position: 'relative', overflowAnchor: 'none' }}>
      <ul ref={block} aria-label={props.label} style={{ position: 'absolute', insetInline: 0 }}>
        {rows.slice(first, last + 1).map((row, place) => (
          <Contained key={row.key} of={row}>
            <DrawnRow
              row={row}
              index={first + place}
              count={hasMore ? -1 : rows.length}
              draw={draw as Props<Row>['draw']}
              observer={observer}
            />
          </Contained>
        ))}
      </ul>
    </div>
  )
}

const INPUTS = ['wheel', 'keydown', 'pointerdown'] as const

interface DrawnRowProps {
  row: Row
  index: number
  /** Of all rows; -1 while nobody knows. */
  count: number
  draw: (row: Row, index: number) => ReactNode
  observer: ResizeObserver
}

/** Scrolling draws the rows that come into view, and none of the others again. */
const DrawnRow = memo(({ row, index, count, draw, observer }: DrawnRowProps) => {
  const element = useRef<HTMLLIElement>(null)
  useLayoutEffect(() => {
    const drawn = element.current!
    observer.observe(drawn)
    return () => observer.unobserve(drawn)
  }, [observer])
  return (
    <li
      ref={element}
      aria-posinset={index + 1}
      aria-setsize={count}
      data-row={index}
      style={{ display: 'flow-root' }}
    >
      {draw(row, index)}
    </li>
  )
})

function visiblePart(list: HTMLElement): { top: number; height: number } {
  const scroller = scrollerOf(list)
  const page = scroller === document.scrollingElement
  const edge = page ? 0 : scroller.getBoundingClientRect().top
  return { top: edge - list.getBoundingClientRect().top, height: scroller.clientHeight }
}

const scrollers = new WeakMap<Element, Element>()

/** The nearest element around the list that scrolls it. */
export function scrollerOf(list: Element): Element {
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
  scrollerOf(element).scrollTo({ top: 0, behavior: smoothly() })
}
