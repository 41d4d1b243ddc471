import './list-row.css'
import {
  type ComponentProps,
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
  useEffect,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { awaitedFocus, catchFocus } from './focus'
import { MenuButton, type Point } from './menu'
import { scrollToTop } from './virtual-list'

interface Props extends Omit<ComponentProps<'div'>, 'children'> {
  /** What a press on the row does; without it only its buttons can be pressed. */
  onOpen?: () => void
  /** Buttons that show while the pointer or the focus is in the row. */
  actions?: ReactNode
  /** Hangs under three dots, the last of the buttons, and opens at the pointer on a right click. */
  menu?: Omit<ComponentProps<typeof MenuButton>, 'at'>
  /** Marks the row of what is open beside the list. */
  current?: boolean
  children: ReactNode
  [data: `data-${string}`]: string | undefined
}

/**
 * A row of a list: one stop for the Tab key, from which the arrow keys go to the row's buttons and to the other rows.
 * A row that goes while it has the focus leaves it to the next one.
 */
export function ListRow(props: Props) {
  const { onOpen, actions, menu, current = false, className = '', children, ...rest } = props
  const row = useRef<HTMLDivElement>(null)
  const [point, setPoint] = useState<Point | null>(null)
  useLayoutEffect(() => {
    stopsIn(row.current!).forEach((stop, place) => {
      const wanted = place ? -1 : 0
      if (stop.tabIndex !== wanted) stop.tabIndex = wanted
    })
  })
  useLayoutEffect(() => {
    const element = row.current!
    return () => passFocusOn(element)
  }, [])

  const onClick = ({ target }: MouseEvent) => {
    if (!(target as Element).closest('button, a, input, textarea')) onOpen?.()
  }
  const onContextMenu = (event: MouseEvent) => {
    const { currentTarget, target, clientX, clientY } = event
    // The open menu lies elsewhere in the page, and a name that is being changed has the field's own menu.
    const elsewhere = !currentTarget.contains(target as Node)
    if (!menu || elsewhere || currentTarget.querySelector('input, textarea')) return
    event.preventDefault()
    const isPointer = (event.nativeEvent as PointerEvent).pointerType !== ''
    setPoint(isPointer ? { x: clientX, y: clientY } : null)
    menu.onOpen(true)
  }
  const onKeyDown = (event: KeyboardEvent<HTMLElement>) => {
    const { key, target, currentTarget } = event
    if (event.altKey || event.ctrlKey || event.metaKey) return
    const stops = stopsIn(currentTarget)
    const place = stops.indexOf(target as HTMLElement)
    if (place < 0) return
    const opens = (key === 'Enter' || key === ' ') && (target as Element).matches('.list-row-main')
    if (opens) onOpen?.()
    else if (key === 'ArrowRight') stops[place + 1]?.focus()
    else if (key === 'ArrowLeft') stops[place - 1]?.focus()
    else if (!walkRows(key, currentTarget)) return
    event.preventDefault()
  }

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: its content and its buttons are what takes the focus.
    <div
      ref={row}
      className={`list-row ${className}`}
      data-search-result
      data-on={menu?.open || undefined}
      data-current={current || undefined}
      onClick={onClick}
      onContextMenu={onContextMenu}
      onKeyDown={onKeyDown}
      {...rest}
    >
      <div
        className="list-row-main"
        {...(onOpen && { role: 'button', tabIndex: 0, 'aria-current': current || undefined })}
      >
        {children}
      </div>
      {(actions || menu) && (
        <div className="list-row-actions">
          {actions}
          {menu && (
            <MenuButton
              {...menu}
              at={point}
              onOpen={(open) => {
                setPoint(null)
                menu.onOpen(open)
              }}
            />
          )}
        </div>
      )}
    </div>
  )
}

const stopsIn = (row: Element) =>
  Array.from(row.querySelectorAll<HTMLElement>('.list-row-main[role="button"], button'))
const listOf = (row: Element) => row.closest('ul, ol')
const rowsIn = (list: Element | null) => Array.from(list?.querySelectorAll('.list-row') ?? [])

/** For whoever comes back from what a row opened. */
export const focusRow = (row: Element | null | undefined | '') => row && catchFocus(stopsIn(row)[0] ?? null)

/** The row of what was open takes the focus back when that closes. */
export function useWayBack(open: string | null, rowId: (item: string) => string): void {
  useEffect(() => {
    if (!open) return
    return () => {
      // By then the list has drawn its rows.
      requestAnimationFrame(() => focusRow(document.getElementById(rowId(open))))
    }
  }, [open])
}

function passFocusOn(row: Element): void {
  if (!row.contains(awaitedFocus() ?? document.activeElement)) return
  const list = listOf(row)
  const place = rowsIn(list).indexOf(row)
  // By then the row has gone.
  queueMicrotask(() => {
    const left = rowsIn(list)
    focusRow(left[place] ?? left.at(-1))
  })
}

/** Up and down go from row to row, Home to the top of the list; answers whether the key was one of them. */
function walkRows(key: string, row: Element): boolean {
  if (key === 'Home') {
    scrollToTop(row)
    return true
  }
  const step = { ArrowDown: 1, ArrowUp: -1 }[key]
  if (!step) return false
  const rows = rowsIn(listOf(row))
  const next = rows[rows.indexOf(row) + step]
  if (next) stopsIn(next)[0]?.focus({ preventScroll: true })
  next?.scrollIntoView({ block: 'nearest' })
  return true
}
