import { type RefObject, useEffect, useRef } from 'react'

/** Whoever pressed something that has gone since goes on here; a focus that is elsewhere stays there. */
export function catchFocus(element: HTMLElement | null): void {
  if (document.activeElement === document.body) element?.focus({ preventScroll: true })
}

/** For the title of a page: it takes the focus when whatever opened the page has gone. */
export function useCaughtFocus<Title extends HTMLElement>(): RefObject<Title | null> {
  const title = useRef<Title>(null)
  useEffect(() => catchFocus(title.current), [])
  return title
}

/** A field that is left by a press must move nothing under the pointer before the click has arrived. */
export function afterPress(work: () => void): void {
  const isPressed = document.querySelector(':active') !== null
  if (!isPressed) {
    work()
    return
  }
  const ended = new AbortController()
  const end = () => {
    ended.abort()
    setTimeout(work)
  }
  for (const name of ['pointerup', 'pointercancel'])
    window.addEventListener(name, end, { signal: ended.signal })
}
