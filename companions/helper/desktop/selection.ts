import type { HelperCommands, HelperFields } from '@ravvel/contract/helper'
import type { Typist } from '../keys/typist'
import { Refusal } from '../lines'
import type { Desktop } from './desktop'
import { DESCRIBE_MS } from './focus'
import { isTerminal, type Window } from './windows'

const COPY_MS = 600

/** Answers the text that is selected in the application in front. */
export async function readSelection(
  desktop: Desktop,
  typist: Typist,
  { maxChars, fallbackToField }: HelperFields<'selection'>,
): Promise<HelperCommands['selection']['answer']> {
  const window = await desktop.window()
  if (!window) throw new Refusal('noFocusedElement', 'no window has the keyboard')
  const field = await desktop.field(window, DESCRIBE_MS)
  if (field?.secure) throw new Refusal('secureField', 'the focus is in a password field')
  const answer = (text: string, editable: boolean, wholeField = false) => ({
    text: text.slice(0, maxChars),
    editable,
    wholeField,
  })
  const content = field?.hasText ? await field.content().catch(() => null) : null
  if (field && content?.selected) return answer(content.selected, field.editable)
  if (field?.editable && content) {
    return fallbackToField ? answer(content.before + content.after, true, true) : answer('', true)
  }
  // Where an application describes no field, only the paste that follows shows whether the text can be changed.
  const editable = field?.editable ?? true
  const marked = await markedText(desktop, window)
  if (marked !== null && isTerminal(window)) return answer(marked, false)
  // Some editors copy the whole line when nothing is selected; then it isn't what was marked. Web pages don't.
  const isPage = (await field?.isInPage().catch(() => false)) ?? false
  if (isPage || marked !== null) {
    const text = await copied(desktop, typist)
    return answer(isPage || words(text) === words(marked!) ? text : '', editable)
  }
  if (field) return answer('', editable)
  throw new Refusal('noFocusedElement', 'the application tells nothing about its text')
}

/** What was last marked in a window. It stays there after the marking is gone. */
async function markedText({ clipboard, display }: Desktop, window: Window): Promise<string | null> {
  const owner = await clipboard.ownerOf('PRIMARY')
  if (owner === 0 || (await display.pidOf(owner)) !== window.app.pid) return null
  return clipboard.readText('PRIMARY')
}

/** Has the application copy. Ctrl+Insert does it like Ctrl+C, but stops no program in a terminal that we don't know. */
async function copied({ clipboard }: Desktop, typist: Typist): Promise<string> {
  const kept = (await clipboard.keep()) ?? new Map()
  await clipboard.offer(kept)
  await typist.press('Control_L', 'Insert')
  if (!(await clipboard.isTakenOver(COPY_MS))) return ''
  const text = await clipboard.readText('CLIPBOARD')
  await clipboard.offer(kept)
  return text ?? ''
}

const words = (text: string): string => text.split(/\s+/).filter(Boolean).join(' ')
