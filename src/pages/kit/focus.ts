import { type RefObject, useEffect, useRef } from 'react'

/** Whoever pressed something that has gone since goes on here; a focus that is elsewhere stays there. */
export function catchFocus(element: HTMLElement | null): void {
  // The page as a whole has it only while nothing better is there.
  if (document.activeElement?.matches('body, main')) element?.focus({ preventScroll: true })
}

let awaited: HTMLElement | null = null

/** What gets the focus in a moment, unless something else has it by then. */
export const awaitedFocus = (): HTMLElement | null => awaited

export function catchFocusIn(ms: number, element: HTMLElement): void {
  awaited = element
  setTimeout(() => {
    if (awaited === element) awaited = null
    catchFocus(element)
  }, ms)
}

/** Screen readers don't read a title that gets the focus while the page before it goes. */
const GONE_MS = 60

/** For the title of a page: it takes the focus when whatever opened the page has gone. */
export function useCaughtFocus<Title extends HTMLElement>(): RefObject<Title | null> {
  const title = useRef<Title>(null)
  useEffect(() => {
    const timer = setTimeout(() => catchFocus(title.current), GONE_MS)
    return () => clearTimeout(timer)
  }, [])
  return title
}

/** For a page: whoever pressed something in it that has gone since goes on at its beginning. */
export function useKeptFocus<Page extends HTMLElement>(): RefObject<Page | null> {
  const page = useRef<Page>(null)
  useEffect(() => {
    const element = page.current!
    let last: EventTarget | null = null
    const remember = ({ target }: FocusEvent) => {
      last = target
    }
    const observer = new MutationObserver(() => {
      if (!(last instanceof Element) || last.isConnected) return
      last = null
      if (document.activeElement !== document.body) return
      // Only for now: a press on an empty place is no choice of the page.
      element.tabIndex = -1
      element.addEventListener('blur', () => element.removeAttribute('tabindex'), { once: true })
      element.focus({ preventScroll: true })
    })
    element.addEventListener('focusin', remember)
    observer.observe(element, { childList: true, subtree: true })
    return () => {
      element.removeEventListener('focusin', remember)
      observer.disconnect()
    }
  }, [])
  return page
}

/** For a field that opens with what somebody has begun to type in it: they go on at its end. */
export function goOnTyping(field: Element | null): void {
  if (field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement)
    field.setSelectionRange(field.value.length, field.value.length)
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
