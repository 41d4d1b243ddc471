/*
 * Hangs a dialog box on the button that opened it, drawn into the body through a portal and moved
 * along as things scroll or resize. It is first rendered hidden so that its size can be measured,
 * then placed, and only then given focus. A press or a focus move outside, or the button leaving
 * the page, calls `onClose`; the parent has to unmount it in answer. On unmounting, focus that is
 * still inside goes back to the button.
 */
import './popover.css'
import {
  type FocusEvent,
  type ReactNode,
  type RefObject,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { createPortal } from 'react-dom'
import { useLayerKeys } from './layers'
import { anchorOf, type MenuPlace, placeMenu, viewSize } from './menu'

interface Props {
  /** The button that opens it, and under which it hangs. */
  trigger: RefObject<HTMLElement | null>
  label: string
  onClose: () => void
  width?: number
  /** Where the two are in line. */
  align?: 'start' | 'end'
  /** People open it to type something. */
  typing?: boolean
  test?: string
  children: ReactNode
}

/** Like a menu, for more than choices: fields, texts, switches. The page behind stays at hand. */
export function Popover(props: Props) {
  const { trigger, label, onClose, width = 300, align = 'start', typing = false, test, children } = props
  const box = useRef<HTMLDivElement>(null)
  const [place, setPlace] = useState<MenuPlace | null>(null)
  // Calls the latest `onClose` without being a dependency, so a parent that passes a new function
  // at each render doesn't make the effect below attach everything again.
  const close = useEffectEvent(onClose)
  useLayerKeys(onClose)

  useLayoutEffect(() => {
    const shown = box.current!
    const follow = () => {
      const button = trigger.current
      if (!button?.isConnected) return close()
      const anchor = anchorOf(button)
      // For `start` the right edge is worked out from the button's left one: with the button at
      // 100 and a box 300 wide it is 400, so a box ending there begins where the button does.
      const right = align === 'end' ? anchor.right : button.getBoundingClientRect().left + shown.offsetWidth
      const size = { width: shown.offsetWidth, height: shown.offsetHeight }
      setPlace(placeMenu({ ...anchor, right }, size, viewSize()))
    }
    follow()
    // The content may grow or shrink while open, which changes the box's size without any event on
    // the window.
    const size = new ResizeObserver(follow)
    size.observe(shown)
    window.addEventListener('resize', follow)
    // Scroll events of inner elements don't bubble, so they are caught on the way down.
    window.addEventListener('scroll', follow, true)
    return () => {
      size.disconnect()
      window.removeEventListener('resize', follow)
      window.removeEventListener('scroll', follow, true)
    }
  }, [trigger, align])

  // A hidden element can't take focus, so this waits for the first placement. Being a boolean, it
  // doesn't change when the box moves later, and focus isn't pulled back from where the person put
  // it.
  const placed = place !== null
  useEffect(() => {
    const field = typing && box.current!.querySelector<HTMLElement>('input, textarea')
    if (placed) (field || box.current!).focus()
  }, [placed, typing])
  useLayoutEffect(() => {
    const shown = box.current!
    // Layout clean-ups run while the box is still in the document, so the focused element can
    // still be found in it. Focus that has already gone elsewhere is left there.
    return () => {
      if (shown.contains(document.activeElement)) trigger.current?.focus({ preventScroll: true })
    }
  }, [trigger])

  // The trigger counts as inside, which leaves a press on it to the button's own handler. So does
  // a null target, as when focus leaves for no other element.
  const isOutside = (target: EventTarget | null) =>
    target instanceof Node && !box.current?.contains(target) && !trigger.current?.contains(target)
  const pressed = useEffectEvent((event: PointerEvent) => isOutside(event.target) && onClose())
  useEffect(() => {
    const onPress = (event: PointerEvent) => pressed(event)
    window.addEventListener('pointerdown', onPress, true)
    return () => window.removeEventListener('pointerdown', onPress, true)
  }, [])

  return createPortal(
    <div
      ref={box}
      className="popover"
      role="dialog"
      aria-label={label}
      tabIndex={-1}
      data-test={test}
      style={place ? { width, left: place.left, top: place.top } : { width, visibility: 'hidden' }}
      onBlur={(event: FocusEvent) => isOutside(event.relatedTarget) && onClose()}
    >
      {children}
    </div>,
    document.body,
  )
}
