import { t } from '../../../../shared/i18n'
import { Dialog } from '../../../kit/dialog'
import type { App } from '../../app'
import type { Ask } from '../use-ask'

interface Props {
  app: App
  /** What lies behind it, for the way back from the full page. */
  back: string
  ask: Ask
  /** Suggested when an answer is there. */
  next?: string[]
  /** Shows a moment of the open note's transcript. */
  onSource?: (ms: number) => void
  /** Opens the note that an answer quotes, at that moment when one is known. */
  onOpenNote: (id: string, ms?: number) => void
}

/** A conversation with the notes: over the page, or all of it when `ask.view` is "full". */
export function AskWindow({ ask }: Props) {
  const close = () => {
    ask.show('closed')
    ask.clear()
  }
  return (
    <Dialog title={t('notes.ask.title')} cross="ask-close" onClose={close}>
      {ask.turns.map(({ id, question, answer, error }) => (
        <p key={id}>
          {question} {answer?.answer ?? error}
        </p>
      ))}
    </Dialog>
  )
}
