/*
 * Turns pointer and wheel events on the prompt card into hover, drag and dismissal. The caller
 * spreads card onto the element and draws from the returned state. held tells a drag from a plain
 * hover, and every way of dismissing goes through dismiss, which plays the exit before telling the
 * bridge.
 */
import { type PointerEvent, useRef, useState, type WheelEvent } from 'react'
import { ravvel } from '../kit/bridge'

const LEAVE_MS = 90
/** The card slides out first. */
const EXIT_MS = 180
const SWIPE_PX = 80
const FLICK = -28

const isButton = ({ target }: PointerEvent) => (target as Element).closest('button') !== null

const isInside = ({ clientX: x, clientY: y, currentTarget }: PointerEvent) => {
  const { left, right, top, bottom } = currentTarget.getBoundingClientRect()
  return x >= left && x <= right && y >= top && y <= bottom
}

/** The card opens up under the pointer, and is waved away to the right. */
export function usePromptGestures(key: string) {
  const [isOver, setOver] = useState(false)
  const [isMenuOpen, setMenuOpen] = useState(false)
  const [offset, setOffset] = useState(0)
  const [isGone, setGone] = useState(false)
  /** Where the pointer took hold of the card. */
  const held = useRef<number | null>(null)
  const leaving = useRef<number>(undefined)
  // One flick sends many wheel events; this ref lets only the first of them dismiss.
  const dismissed = useRef(false)

  function rest() {
    clearTimeout(leaving.current)
    held.current = null
    setOver(false)
    setMenuOpen(false)
    ravvel.prompt.setInteractive(false)
  }
  function leave() {
    // A drag may run outside the card, so nothing closes while it is held; letGo starts the timer
    // if the release is outside.
    if (held.current === null) leaving.current = window.setTimeout(rest, LEAVE_MS)
  }
  function dismiss() {
    if (dismissed.current) return
    dismissed.current = true
    rest()
    setGone(true)
    setTimeout(() => ravvel.prompt.act({ kind: 'dismiss', key }), EXIT_MS)
  }
  function letGo(event: PointerEvent, isDone: boolean) {
    if (held.current === null) return
    held.current = null
    // An offset of exactly 80 still springs back, and a cancelled pointer never dismisses.
    if (isDone && offset > SWIPE_PX) return dismiss()
    setOffset(0)
    if (!isInside(event)) leave()
  }

  return {
    isOver,
    isMenuOpen,
    setMenuOpen,
    offset,
    isGone,
    rest,
    dismiss,
    card: {
      onPointerEnter() {
        clearTimeout(leaving.current)
        setOver(true)
        ravvel.prompt.setInteractive(true)
      },
      onPointerLeave: leave,
      onPointerDown(event: PointerEvent) {
        if (isButton(event)) return
        setMenuOpen(false)
        held.current = event.clientX
        // Capture keeps moves and the release coming once the pointer is off the card. Buttons are
        // skipped above, so they keep their clicks.
        event.currentTarget.setPointerCapture(event.pointerId)
      },
      onPointerMove(event: PointerEvent) {
        if (held.current !== null) setOffset(Math.max(0, event.clientX - held.current))
      },
      onPointerUp: (event: PointerEvent) => letGo(event, true),
      onPointerCancel: (event: PointerEvent) => letGo(event, false),
      onWheel({ deltaX, deltaY }: WheelEvent) {
        // Mostly vertical scrolling is ignored: -40 across and 10 down dismisses, -40 across and
        // 60 down doesn't.
        if (deltaX < FLICK && Math.abs(deltaX) > Math.abs(deltaY)) dismiss()
      },
    },
  }
}
