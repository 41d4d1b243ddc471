import './chat.css'
import { type KeyboardEvent, type RefObject, useLayoutEffect, useRef } from 'react'
import { t } from '../../../shared/i18n'
import { Spinner } from '../controls'
import { useDraft } from '../draft'
import { goOnTyping } from '../focus'
import { Icon } from '../icons'

/** What the service reads of a question. */
const MOST_CHARS = 1000

interface Props {
  /** Names what is asked: a question that isn't sent stays with it. */
  about: string
  placeholder: string
  hint: string
  /** An answer is on its way. The next question can be typed, but not sent. */
  busy: boolean
  /** For whoever gives it the focus. */
  field?: RefObject<HTMLTextAreaElement | null>
  onAsk: (question: string) => void
  test: string
}

/** The field for the next question, which grows with what is typed. */
export function PromptInput({ about, placeholder, hint, busy, field: given, onAsk, test }: Props) {
  const draft = useDraft(`question ${about}`, '')
  const own = useRef<HTMLTextAreaElement>(null)
  const field = given ?? own
  useLayoutEffect(() => goOnTyping(field.current), [])
  const question = draft.value.trim()
  const send = () => {
    if (!question || busy) return
    onAsk(question)
    draft.drop()
    // The button that was pressed can't be pressed again for now.
    field.current?.focus()
  }
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return
    event.preventDefault()
    send()
  }
  return (
    <form
      className="prompt"
      onSubmit={(event) => {
        event.preventDefault()
        send()
      }}
    >
      <textarea
        ref={field}
        rows={1}
        dir="auto"
        value={draft.value}
        placeholder={placeholder}
        aria-label={placeholder}
        maxLength={MOST_CHARS}
        spellCheck
        data-test={test}
        // biome-ignore lint/a11y/noAutofocus: people open a conversation to type.
        autoFocus
        onChange={(event) => draft.write(event.target.value)}
        onKeyDown={onKeyDown}
      />
      <footer>
        <small>{hint}</small>
        <button
          type="submit"
          className="prompt-send"
          title={t('notes.sendTo.send')}
          aria-label={t('notes.ask.sendQuestion')}
          aria-busy={busy}
          disabled={!question || busy}
          data-test="chat-send"
        >
          {busy ? <Spinner /> : <Icon name="arrowUp" />}
        </button>
      </footer>
    </form>
  )
}
