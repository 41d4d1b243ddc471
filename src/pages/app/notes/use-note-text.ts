import { useEffect, useReducer, useState } from 'react'
import { flushSync } from 'react-dom'
import { t } from '../../../shared/i18n'
import type { LocalNote } from '../../../shared/records/notes'
import { ravvel } from '../../kit/bridge'
import { useSavedField } from '../../kit/saved-field'
import { type TypedChange, TypedText } from './typed-text'
import type { Messages } from './use-message'

/** What the person types in a note; it is saved when they pause. */
export interface NoteText {
  value: string
  change: (markdown: string) => void
  /** Saves now, before somebody else reads the note. */
  save: () => Promise<void>
}

/** What couldn't be saved while its note was open: it stands there again when the note is. */
const leftOver = new Map<string, TypedChange>()

export function useNoteText({ id, typed }: LocalNote, { say }: Pick<Messages, 'say'>): NoteText {
  const [, drawAgain] = useReducer((times: number) => times + 1, 0)
  const [text] = useState(() => {
    let failing = false
    return new TypedText(typed, {
      async save(change) {
        const failure = { ok: false, message: t('notes.dialog.error.saveChanges') } as const
        const answer = await ravvel.notes.type(id, change.typed, change.from).catch(() => failure)
        if (answer.ok) leftOver.delete(id)
        else leftOver.set(id, change)
        if (failing || !answer.ok) say(answer.ok ? null : { text: answer.message, ok: false })
        failing = !answer.ok
        return answer.ok ? answer.typed : null
      },
      onChange: drawAgain,
    })
  })
  useEffect(() => {
    // Drawn before the next key is heard: the editor would answer that one with a text that lacks the news.
    queueMicrotask(() => flushSync(() => text.take(typed)))
  }, [text, typed])
  useEffect(() => {
    const left = leftOver.get(id)
    if (left) text.goOn(left)
  }, [id, text])
  useSavedField(text.unsaved, () => text.flush())

  return { value: text.value, change: (markdown) => text.type(markdown), save: () => text.flush() }
}
