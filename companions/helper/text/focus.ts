import type { HelperCommands } from '@ravvel/contract/helper'
import type { Desktop, Field, Window } from '../system'

/** Whoever wants to know the text around the cursor can wait for it a little. */
export const DESCRIBE_MS = 300

type Focus = HelperCommands['focus']['answer']

/** Answers where the person is: the application, the field, and up to `maxChars` on either side of the cursor. */
export async function readFocus(desktop: Desktop, maxChars: number): Promise<Focus> {
  const window = await desktop.frontWindow()
  if (!window) return {}
  const field = await desktop.field(window, maxChars > 0 ? DESCRIBE_MS : 0)
  return {
    app: window.app,
    ...(field && { element: field.number, textField: field.editable, secure: field.secure }),
    ...(maxChars > 0 && !field?.secure && (await surroundings(window, field, maxChars))),
  }
}

async function surroundings(window: Window, field: Field | null, maxChars: number): Promise<Focus> {
  const [text, url] = await Promise.all([
    field?.hasText ? aroundCursor(field, maxChars).catch(() => undefined) : undefined,
    field?.url().catch(() => undefined),
  ])
  return { windowTitle: window.title, url, text }
}

async function aroundCursor(field: Field, maxChars: number): Promise<Focus['text']> {
  const { before, selected, after } = await field.content()
  return {
    before: before.slice(-maxChars),
    after: after.slice(0, maxChars),
    selected: selected.slice(0, maxChars),
  }
}
