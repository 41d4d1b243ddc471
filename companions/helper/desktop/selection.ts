import type { Typist } from '../keys/typist'
import { type Fields, Refusal } from '../lines'
import type { Desktop } from './desktop'
import { isTerminal, type Window } from './windows'

const COPY_MS = 250

interface Wanted {
  maxChars: number
  /** Take everything in the field when nothing is selected in it. */
  fallbackToField: boolean
}

/** Answers the text that is selected in the application in front. */
export async function readSelection(desktop: Desktop, typist: Typist, wanted: Wanted): Promise<Fields> {
  const window = await desktop.window()
  if (!window) throw new Refusal('noFocusedElement', 'no window has the keyboard')
  const field = await desktop.field(window)
  if (field?.secure) throw new Refusal('secureField', 'the focus is in a password field')
  const answer = (text: string, editable: boolean, wholeField = false) => ({
    text: text.slice(0, wanted.maxChars),
    editable,
    wholeField,
  })
  const selected = field?.hasText ? await field.selection() : ''
  if (field && selected) return answer(selected, field.editable)
  if (field?.editable) {
    return wanted.fallbackToField
      ? answer(await field.text(0, wanted.maxChars), true, true)
      : answer('', true)
  }
  const marked = await markedText(desktop, window)
  if (marked === null) {
    if (field) return answer('', false)
    throw new Refusal('noFocusedElement', 'the application tells nothing about its text')
  }
  if (isTerminal(window)) return answer(marked, false)
  // Only the paste that follows shows whether an application that describes no field lets the text be changed.
  return answer((await copied(desktop, typist, marked)) ?? '', field === null)
}

/** What was last marked in a window. It stays there after the marking is gone. */
async function markedText({ clipboard, display }: Desktop, window: Window): Promise<string | null> {
  const owner = await clipboard.ownerOf('PRIMARY')
  if (owner === 0 || (await display.pidOf(owner)) !== window.app.pid) return null
  return clipboard.readText('PRIMARY')
}

/**
 * Has the application copy what is selected now, which must be what was marked: some editors copy the whole line when
 * nothing is selected. Ctrl+Insert copies like Ctrl+C, but stops no program in a terminal that we don't know.
 */
async function copied({ clipboard }: Desktop, typist: Typist, marked: string): Promise<string | null> {
  const kept = (await clipboard.keep()) ?? new Map()
  await clipboard.offer(kept)
  await typist.press('Control_L', 'Insert')
  if (!(await clipboard.isTakenOver(COPY_MS))) return null
  const text = await clipboard.readText('CLIPBOARD')
  await clipboard.offer(kept)
  return text !== null && words(text) === words(marked) ? text : null
}

const words = (text: string): string => text.split(/\s+/).filter(Boolean).join(' ')
