/*
 * Holds the parts that go with a chat answer: a button that copies it, and a list of the quotes it
 * rests on. `Sources` is the fold with the count in its summary, and the caller fills it with one
 * `SourceQuote` for each source. What a press on a quote does is left to the caller.
 */
import './chat.css'
import type { ReactNode } from 'react'
import { t } from '../../../shared/i18n'
import { ravvel } from '../bridge'
import { IconButton } from '../controls'
import { Icon } from '../icons'
import { useFading } from '../use-fading'

const COPIED_MS = 1600

export function CopyAnswerButton({ text }: { text: string }) {
  // The check mark appears only once the copying has succeeded and goes back to the copy icon by
  // itself. A failure is swallowed and leaves the button as it was.
  const [copied, showCopied] = useFading<true>(COPIED_MS)
  return (
    <IconButton
      icon={copied ? 'check' : 'copy'}
      label={t(copied ? 'common.copied' : 'notes.ask.copyAnswer')}
      test="chat-copy"
      onClick={() =>
        ravvel.notes.copyText(text).then(
          () => showCopied(true),
          () => {},
        )
      }
    />
  )
}

interface SourcesProps {
  count: number
  /**
   * Only the starting position: the browser handles later toggling, and rendering again with the
   * same value doesn't undo it.
   */
  startsOpen?: boolean
  /** A `SourceQuote` for each. */
  children: ReactNode
}

/** What an answer rests on. */
export const Sources = ({ count, startsOpen = false, children }: SourcesProps) => (
  <details className="chat-sources" open={startsOpen}>
    <summary data-test="chat-sources">
      <Icon name="book" size={14} />
      {t('notes.ask.usedSources', { count })}
      <Icon name="chevronDown" size={14} />
    </summary>
    {children}
  </details>
)

interface QuoteProps {
  /** Who said it, or what a press on it does. */
  speaker: string
  /** When, or where. */
  at: string
  quote: string
  /**
   * Without one, the first letter of the speaker stands in, or '?' if the speaker is blank.
   */
  avatar?: ReactNode
  test?: string
  onClick: () => void
}

/** Words that an answer rests on; a press goes to where they stand. */
export const SourceQuote = ({ speaker, at, quote, avatar, test = 'chat-source', onClick }: QuoteProps) => (
  <button type="button" className="chat-quote" data-test={test} onClick={onClick}>
    <span className="chat-quote-face" aria-hidden="true">
      {avatar ?? (speaker.trim()[0]?.toUpperCase() || '?')}
    </span>
    <span className="chat-quote-said">
      <small>
        <strong>{speaker}</strong> {at}
      </small>
      <span className="chat-quote-words" dir="auto">
        {quote}
      </span>
    </span>
    <Icon name="chevronRight" size={14} />
  </button>
)
