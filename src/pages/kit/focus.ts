/** Whoever pressed something that has gone since goes on here; a focus that is elsewhere stays there. */
export function catchFocus(element: HTMLElement | null): void {
  if (document.activeElement === document.body) element?.focus({ preventScroll: true })
}
