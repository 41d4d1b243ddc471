/*
 * Asks the focused field for its selection, then the window for its marked text, and has the
 * application copy where these don't settle it. The order matters: a password field is refused
 * before its content is read or anything is copied. A copy goes through the clipboard, which gets
 * its former contents back, and is then weighed against the marked text, because an editor may
 * copy without a selection.
 */
import type { HelperCommands, HelperFields } from '@ravvel/contract/helper'
import { Refusal } from '../lines'
import type { Desktop } from '../system'
import { DESCRIBE_MS } from './focus'

const COPY_MS = 600

/** Answers the text that is selected in the application in front. */
export async function readSelection(
  desktop: Desktop,
  { maxChars, fallbackToField }: HelperFields<'selection'>,
): Promise<HelperCommands['selection']['answer']> {
  const window = await desktop.frontWindow()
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
  // Nothing is selected here, so before and after together are the whole field. No copy is tried.
  if (field?.editable && content) {
    return fallbackToField ? answer(content.before + content.after, true, true) : answer('', true)
  }
  const isPage = (await field?.isInPage().catch(() => false)) ?? false
  // Where an application describes no text, only the paste that follows shows whether it can be changed.
  const editable = field?.hasText || isPage ? field!.editable : !window.isTerminal
  const marked = await desktop.markedText(window)
  if (typeof marked === 'string' && window.isTerminal) return answer(marked, false)
  // Null and undefined differ: null rules out a copy outside a page, while undefined lets the
  // copied text decide.
  if (isPage || marked !== null) {
    const text = await copied(desktop)
    return answer(isPage || isSelected(text, marked) ? text : '', editable)
  }
  if (field) return answer('', editable)
  throw new Refusal('noFocusedElement', 'the application tells nothing about its text')
}

/** Has the application copy. */
async function copied({ clipboard, hands }: Desktop): Promise<string> {
  if ((await clipboard.ownerAnswers?.()) === false) return ''
  const kept = (await clipboard.keep()) ?? new Map()
  await clipboard.offer(kept)
  await hands.copy()
  // If nobody takes the clipboard over, the kept contents offered above still stand, so they
  // aren't offered again.
  if (!(await clipboard.isTakenOver(COPY_MS))) return ''
  try {
    return (await clipboard.readText()) ?? ''
  } finally {
    await clipboard.offer(kept)
  }
}

/** Many editors copy their whole line when nothing is selected. Web pages don't. */
const isSelected = (text: string, marked: string | null | undefined): boolean =>
  typeof marked === 'string' ? words(text) === words(marked) : !/^.*\n$/.test(text)

/**
 * Makes 'a\n  b ' and 'a b' equal, so that line breaks and indents don't decide.
 */
const words = (text: string): string => text.split(/\s+/).filter(Boolean).join(' ')
