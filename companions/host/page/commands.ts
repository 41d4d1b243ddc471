/** What people do with a text; with Ctrl, every other letter means something to a browser. Ctrl and W close a window. */
const EDITING = /^[acvxyzbiuw]$/i
const BROWSER_KEY = /^(F\d+|BrowserBack|BrowserForward|BrowserRefresh)$/
const BACK_AND_FORWARD = [3, 4]

/** A window of an application has no page to go back to, none to load again, and no tools for developers. */
export function ignoreBrowserCommands(): void {
  lastOf('keydown', isBrowserCommand)
  lastOf('mouseup', ({ button }) => BACK_AND_FORWARD.includes(button))
  lastOf('contextmenu', ({ target }) => !isEditable(target))
}

/** Refuses an event once the page's own listeners have had it, so that none of them takes it for dealt with. */
function lastOf<Type extends keyof WindowEventMap>(
  type: Type,
  isRefused: (event: WindowEventMap[Type]) => boolean,
): void {
  const refuse = (event: WindowEventMap[Type]) => {
    if (isRefused(event)) event.preventDefault()
  }
  window.addEventListener(type, () => window.addEventListener(type, refuse, { once: true }), true)
}

function isBrowserCommand({ key, ctrlKey, altKey, shiftKey }: KeyboardEvent): boolean {
  if (BROWSER_KEY.test(key)) return !altKey
  // Right Alt types characters, which Chromium tells as Ctrl and Alt on some layouts.
  if (altKey) return !ctrlKey && /^(ArrowLeft|ArrowRight|Home)$/.test(key)
  return ctrlKey && /^\p{L}$/u.test(key) && (!EDITING.test(key) || (shiftKey && !/[vz]/i.test(key)))
}

/** There the browser's menu has what people look for: cut, copy, paste and better spellings. */
function isEditable(target: EventTarget | null): boolean {
  if (!(target instanceof HTMLElement)) return false
  return target.isContentEditable || target.matches('input, textarea')
}
