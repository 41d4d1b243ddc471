import './menu.css'
import {
  type KeyboardEvent,
  type ReactNode,
  type RefObject,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { createPortal } from 'react-dom'
import { IconButton, Label } from './controls'
import { Scrim } from './dialog'
import { Icon, type IconName } from './icons'
import { useLayerKeys } from './layers'

export interface Point {
  x: number
  y: number
}

interface Props {
  /** The button that opens the menu, and under which it hangs. */
  trigger: RefObject<HTMLElement | null>
  /** Where the pointer asked for it instead. */
  at?: Point | null
  onClose: () => void
  label?: string
  /** A press outside does nothing but close the menu. */
  modal?: boolean
  /** It is over for the person, and about to go. */
  chosen?: boolean
  children: ReactNode
}

export function Menu({ trigger, at = null, onClose, label, modal = false, chosen = false, children }: Props) {
  const menu = useRef<HTMLDivElement>(null)
  const [place, setPlace] = useState<MenuPlace | null>(null)
  const close = useEffectEvent(onClose)

  useLayerKeys(onClose)

  const [before] = useState(() => document.activeElement as HTMLElement | null)
  const giveFocusBack = () => {
    if (!menu.current?.contains(document.activeElement)) return
    const had = before?.isConnected && before !== document.body ? before : trigger.current
    had?.focus({ preventScroll: true })
  }
  useLayoutEffect(() => giveFocusBack, [])

  useLayoutEffect(() => {
    const follow = () => {
      const anchor = trigger.current
      if (!anchor?.isConnected) return close()
      const size = { width: menu.current!.offsetWidth, height: menu.current!.offsetHeight }
      setPlace(placeMenu(at ? pointBox(at, size) : anchorOf(anchor), size, viewSize()))
    }
    follow()
    // What a menu offers may still be on its way.
    const size = new ResizeObserver(follow)
    size.observe(menu.current!)
    window.addEventListener('resize', follow)
    return () => {
      size.disconnect()
      window.removeEventListener('resize', follow)
    }
  }, [trigger, at])

  const placed = place !== null
  useEffect(() => {
    if (placed) itemsOf(menu.current)[0]?.focus({ preventScroll: true })
  }, [placed])

  useEffect(() => {
    const outside = (event: Event) => {
      const target = event.target as Node
      if (menu.current?.contains(target)) return
      if (event.type === 'scroll' || !trigger.current?.contains(target)) close()
    }
    window.addEventListener('pointerdown', outside, true)
    window.addEventListener('scroll', outside, true)
    return () => {
      window.removeEventListener('pointerdown', outside, true)
      window.removeEventListener('scroll', outside, true)
    }
  }, [trigger])

  const onKeyDown = (event: KeyboardEvent) => {
    const items = itemsOf(menu.current)
    const target = nextItem(event.key, items.indexOf(document.activeElement as HTMLElement), items.length)
    if (event.key === 'Tab') onClose()
    else if (target !== null) items[target]?.focus()
    else return
    event.preventDefault()
  }

  const box = (
    // A press or key in the menu is no press on whatever row opened it, although React tells both.
    <div
      ref={menu}
      className="menu"
      role="menu"
      tabIndex={-1}
      aria-label={label}
      data-flipped={place?.flipped || undefined}
      data-at-pointer={at ? true : undefined}
      data-chosen={chosen || undefined}
      style={place ? { left: place.left, top: place.top } : { visibility: 'hidden' }}
      onKeyDown={onKeyDown}
      // A dialog that an item opens gives the focus back to whatever has it now.
      onClickCapture={giveFocusBack}
      onClick={(event) => event.stopPropagation()}
    >
      {children}
    </div>
  )
  return createPortal(
    <>
      {modal && !chosen && <Scrim clear onPress={onClose} />}
      {box}
    </>,
    document.body,
  )
}

interface ItemProps {
  icon?: IconName
  /** For one of several choices: whether it holds now. */
  checked?: boolean
  danger?: boolean
  disabled?: boolean
  test?: string
  onClick: () => void
  children: ReactNode
}

export function MenuItem({ icon, checked, danger = false, test, children, ...rest }: ItemProps) {
  const isChoice = checked !== undefined
  return (
    <button
      type="button"
      className="menu-item"
      {...(isChoice ? { role: 'menuitemradio', 'aria-checked': checked } : { role: 'menuitem' })}
      tabIndex={-1}
      data-danger={danger || undefined}
      data-test={test}
      {...rest}
    >
      {(icon || isChoice) && <Icon name={icon ?? 'check'} />}
      <Label>{children}</Label>
    </button>
  )
}

export const MenuRule = () => <hr className="menu-rule" />

/** Closes the menu, then acts. */
export type Choose = (act: () => void) => () => void

/** Screen readers name the dialog that an item opens only if the item is still there when they look. */
const HEARD_MS = 100

interface ChoiceMenuProps extends Omit<Props, 'chosen' | 'children'> {
  open: boolean
  children: (choose: Choose) => ReactNode
}

/** A menu whose items may open dialogs: it stays for a moment after the choice, unseen. */
export function ChoiceMenu({ open, children, ...rest }: ChoiceMenuProps) {
  const [lingers, setLingers] = useState(false)
  const last = useRef({ open: false, opening: 0 }).current
  if (open && !last.open) last.opening++
  last.open = open
  const choose: Choose = (act) => () => {
    setLingers(true)
    setTimeout(() => setLingers(false), HEARD_MS)
    rest.onClose()
    act()
  }
  if (!open && !lingers) return null
  return (
    <Menu key={last.opening} chosen={!open} {...rest}>
      {children(choose)}
    </Menu>
  )
}

interface MenuButtonProps {
  label: string
  test: string
  open: boolean
  onOpen: (open: boolean) => void
  at?: Point | null
  /** For whatever else hangs under the button. */
  button?: RefObject<HTMLButtonElement | null>
  children: (choose: Choose) => ReactNode
}

/** The button with the three dots, and the menu that it opens. */
export function MenuButton({ label, test, open, onOpen, at, button, children }: MenuButtonProps) {
  const own = useRef<HTMLButtonElement>(null)
  const trigger = button ?? own
  return (
    <>
      <IconButton
        ref={trigger}
        icon="more"
        label={label}
        aria-haspopup="menu"
        aria-expanded={open}
        test={test}
        onClick={() => onOpen(!open)}
      />
      <ChoiceMenu open={open} trigger={trigger} at={at} label={label} onClose={() => onOpen(false)}>
        {children}
      </ChoiceMenu>
    </>
  )
}

interface MoreMenuProps extends Omit<MenuButtonProps, 'open' | 'onOpen' | 'at'> {
  startsOpen?: boolean
}

/** For a menu that nothing else opens or closes. */
export function MoreMenu({ startsOpen = false, ...rest }: MoreMenuProps) {
  const [open, setOpen] = useState(startsOpen)
  return <MenuButton open={open} onOpen={setOpen} {...rest} />
}

const itemsOf = (menu: HTMLElement | null) =>
  Array.from(menu?.querySelectorAll<HTMLElement>('[role^="menuitem"]:not(:disabled)') ?? [])

/** Up and down go round at the ends. */
function nextItem(key: string, current: number, count: number): number | null {
  if (key === 'ArrowDown') return (current + 1) % count
  if (key === 'ArrowUp') return (Math.max(current, 0) - 1 + count) % count
  if (key === 'Home') return 0
  if (key === 'End') return count - 1
  return null
}

interface Box {
  right: number
  top: number
  bottom: number
}
interface Size {
  width: number
  height: number
}
export interface MenuPlace {
  left: number
  top: number
  flipped: boolean
}

const GAP = 4
const MARGIN = 8

/** Below the anchor and right-aligned with it; above when only there is room; always inside the window. */
export function placeMenu(anchor: Box, menu: Size, view: Size): MenuPlace {
  const lowest = view.height - MARGIN - menu.height
  const below = anchor.bottom + GAP
  const above = anchor.top - GAP - menu.height
  const flipped = below > lowest && above >= MARGIN
  return {
    left: Math.max(MARGIN, Math.min(anchor.right - menu.width, view.width - MARGIN - menu.width)),
    top: Math.max(MARGIN, flipped ? above : Math.min(below, lowest)),
    flipped,
  }
}

/** Has the menu begin at the pointer. */
const pointBox = ({ x, y }: Point, { width }: Size): Box => ({
  right: x + width,
  top: y + GAP,
  bottom: y - GAP,
})

export const viewSize = (): Size => ({ width: window.innerWidth, height: window.innerHeight })

/** A menu of the top bar hangs below the whole bar, so that it covers none of the bar's other controls. */
export function anchorOf(trigger: HTMLElement): Box {
  const { right, top, bottom } = trigger.getBoundingClientRect()
  const bar = trigger.closest('.top-bar')?.getBoundingClientRect()
  return { right, top, bottom: bar ? bar.bottom + 2 : bottom }
}
