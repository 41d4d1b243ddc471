/** A text field right after a dictation was pasted into it, and as it is now. */
export interface PostPasteEdit {
  /** What stood before the pasted text, and after it. */
  before: string
  pasted: string
  after: string
  /** All that stands there now. */
  current: string
}

/** Longer than this, the person wrote something new in place of correcting. */
const longestEdit = (pasted: string) => 2 * pasted.length + 80

/**
 * What the person made of the pasted text; null when they left it alone, or changed something else. Nothing outside of
 * it is ever in the answer: only this leaves the computer.
 */
export function editedSpan(edit: PostPasteEdit): { pasted: string; edited: string } | null {
  const { pasted } = edit
  const after = edit.after.trimEnd()
  const before = edit.before.trim() ? edit.before : ''
  const current = before ? edit.current.trimEnd() : edit.current.trim()

  const tail = current.slice(before.length)
  if (!current.startsWith(before) || !tail.endsWith(after)) return null
  const edited = tail.slice(0, tail.length - after.length)
  const isEdit = pasted.trim() && edited.trim() && edited.trim() !== pasted.trim()
  return isEdit && edited.length <= longestEdit(pasted) ? { pasted, edited } : null
}
