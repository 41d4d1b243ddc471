import './chat.css'
import { type ReactNode, useLayoutEffect, useRef, useState } from 'react'
import { t } from '../../../shared/i18n'
import { Button, IconButton } from '../controls'
import { followEnd } from '../follow-end'
import { Icon, type IconName } from '../icons'
import { smoothly } from '../motion'

/** Closer than this to its end, the log stays there while it grows. */
const NEAR_END = 36

/** The log of a conversation. It keeps the newest words in view, unless the person has scrolled up to read. */
export function Conversation({ children }: { children: ReactNode }) {
  const view = useRef<HTMLDivElement>(null)
  const [atEnd, setAtEnd] = useState(true)
  // Ends before the log leaves the page: a late size would find nothing to scroll.
  useLayoutEffect(() => followEnd(view.current!, { near: NEAR_END, told: setAtEnd }), [])
  const toEnd = () => view.current!.scrollTo({ top: view.current!.scrollHeight, behavior: smoothly() })

  return (
    <div className="conversation">
      <div ref={view} className="conversation-view" role="log" aria-live="polite">
        <div className="conversation-content">{children}</div>
      </div>
      {!atEnd && (
        <IconButton
          icon="chevronDown"
          label={t('notes.ask.scrollToBottom')}
          test="scroll-to-bottom"
          onClick={toEnd}
        />
      )}
    </div>
  )
}

interface EmptyProps {
  icon: IconName
  title: string
  description?: string
  /** Mostly some suggestions. */
  children?: ReactNode
}

/** Stands in a conversation that hasn't begun. */
export const ConversationEmptyState = ({ icon, title, description, children }: EmptyProps) => (
  <div className="conversation-empty">
    <Icon name={icon} size={20} />
    <strong>{title}</strong>
    {description && <p>{description}</p>}
    {children}
  </div>
)

interface TurnProps {
  question: string
  /** Why there is no answer. */
  error: string | null
  /** What is being done while there is neither an answer nor an error. */
  waiting: string
  onRetry: () => void
  /** Something is being asked, so that nothing else can be. */
  busy: boolean
  /** The answer; null until it has come. */
  children: ReactNode
}

/** A question with its answer. */
export function ChatTurn({ question, error, waiting, onRetry, busy, children }: TurnProps) {
  return (
    <>
      <ChatMessage from="user">{question}</ChatMessage>
      <ChatMessage from="assistant">
        {error !== null ? (
          <>
            <p className="chat-error" role="alert">
              {error}
            </p>
            <Button small icon="refresh" test="chat-retry" disabled={busy} onClick={onRetry}>
              {t('notes.ask.retry')}
            </Button>
          </>
        ) : (
          (children ?? <Shimmer>{waiting}</Shimmer>)
        )}
      </ChatMessage>
    </>
  )
}

const ChatMessage = ({ from, children }: { from: 'user' | 'assistant'; children: ReactNode }) => (
  <div className="chat-message" data-from={from} dir={from === 'user' ? 'auto' : undefined}>
    {children}
  </div>
)

/** The buttons under an answer. */
export const ChatActions = ({ children }: { children: ReactNode }) => (
  <div className="chat-actions">{children}</div>
)

const Shimmer = ({ children }: { children: string }) => (
  <p className="shimmer" role="status">
    {children}
  </p>
)

interface SuggestionsProps {
  suggestions: readonly string[]
  disabled?: boolean
  onAsk: (question: string) => void
}

/** Questions that a press asks. */
export const Suggestions = ({ suggestions, disabled, onAsk }: SuggestionsProps) => (
  <div className="chat-suggestions">
    {suggestions.map((question) => (
      <button
        key={question}
        type="button"
        disabled={disabled}
        data-test="chat-suggestion"
        onClick={() => onAsk(question)}
      >
        {question}
      </button>
    ))}
  </div>
)
