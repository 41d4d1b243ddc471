/*
 * Gathers what is known of the place where the person writes. Without a window the answer is
 * empty; without a field it still names the application. Title, address and text are left out for
 * a secure field or when no characters are asked for, and a field that fails to tell its address
 * or text costs only that value.
 */
import type { Fields } from '../lines'
import type { Field } from './accessibility'
import type { Desktop } from './desktop'
import type { Window } from './windows'

/** Answers where the person is: the application, the field, and up to `maxChars` on either side of the cursor. */
export async function readFocus(desktop: Desktop, maxChars: number): Promise<Fields> {
  const window = await desktop.window()
  if (!window) return {}
  const field = await desktop.field(window)
  return {
    app: window.app,
    ...(field && { element: field.number, textField: field.editable, secure: field.secure }),
    ...(maxChars > 0 && !field?.secure && (await surroundings(window, field, maxChars))),
  }
}

async function surroundings(window: Window, field: Field | null, maxChars: number): Promise<Fields> {
  const [text, url] = await Promise.all([
    field?.hasText ? aroundCursor(field, maxChars).catch(() => undefined) : undefined,
    field?.url().catch(() => undefined),
  ])
  return { windowTitle: window.title, url, text }
}

async function aroundCursor(field: Field, maxChars: number): Promise<Fields> {
  const [caret, selected] = await Promise.all([field.caret(), field.selection()])
  const length = [...selected].length
  // The cursor stands at either end of what is selected.
  const isAtEnd = length > 0 && caret >= length && (await field.text(caret - length, caret)) === selected
  // With four characters selected and the caret at 10, a match on 6 to 10 puts the start at 6;
  // otherwise the selection is taken to begin at the caret.
  const from = isAtEnd ? caret - length : caret
  const [before, after] = await Promise.all([
    field.text(Math.max(0, from - maxChars), from),
    field.text(from + length, from + length + maxChars),
  ])
  return { before, after, selected: selected.slice(0, maxChars) }
}
