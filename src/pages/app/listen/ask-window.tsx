/*
 * Holds a conversation about the text that is open, as a list of turns kept in the window's state.
 * Opening it asks for a summary; typed questions and suggestions then add turns through the same
 * function, and a retry runs a turn again in its own place. A turn is written twice, first as
 * waiting and then with its answer or its error. Clicking a quoted source hands it to the caller
 * and closes the window.
 */
import type { ListenAskAnswer, ListenAskSource } from '@ravvel/contract/listen-books'
import { useEffect, useState } from 'react'
import { t } from '../../../shared/i18n'
import { ravvel } from '../../kit/bridge'
import { CopyAnswerButton, SourceQuote, Sources } from '../../kit/chat/answer'
import { ChatActions, ChatTurn, Conversation, Suggestions } from '../../kit/chat/conversation'
import { ChatMarkdown } from '../../kit/chat/markdown'
import { PromptInput } from '../../kit/chat/prompt-input'
import { Dialog } from '../../kit/dialog'
import { Icon } from '../../kit/icons'

interface Props {
  /** Of the open item. */
  id: string
  title: string
  /** What is open, and where it starts in the whole item. */
  text: string
  offset: number
  onJump: (source: ListenAskSource) => void
  onClose: () => void
}

/**
 * With both answer and error null, the turn is still waiting. A finished turn has one of them set.
 */
interface Turn {
  /** Null for the summary, with which every conversation begins. */
  question: string | null
  answer: ListenAskAnswer | null
  error: string | null
}

const LONGEST_SCOPE = 36

/** Questions about the open text, answered from it alone. */
export function ListenAskWindow({ id, title, text, offset, onJump, onClose }: Props) {
  const [turns, setTurns] = useState<Turn[]>([])
  const last = turns.at(-1)
  // The error is compared with null, so a failure with an empty message still counts as finished
  // and doesn't block the input.
  const busy = turns.some(({ answer, error }) => !answer && error === null)

  // A new question goes to the end of the list; a retry passes the place of its own turn.
  async function ask(question: string | null, place = turns.length) {
    // Replaces the turn at that place, or appends it when place equals the length, as both slices
    // then leave the others whole. Working from the latest list keeps changes made while the
    // request was under way.
    const put = (turn: Turn) => setTurns((all) => [...all.slice(0, place), turn, ...all.slice(place + 1)])
    put({ question, answer: null, error: null })
    // A call that rejects is given the shape of a refusal, so both end as a turn with an error.
    const failed = { ok: false, message: t('listen.error.offline') } as const
    // For the summary, the question is left out of the request instead of being sent as null.
    const request = { text, offset, title, ...(question && { question }) }
    const result = await ravvel.listen.ask(request).catch(() => failed)
    put({
      question,
      ...(result.ok ? { answer: result.answer, error: null } : { answer: null, error: result.message }),
    })
  }
  // Runs on mount alone. New props don't bring another summary, though later questions are sent
  // with the text and offset of that time.
  useEffect(() => {
    ask(null)
  }, [])

  // A title of 50 characters becomes its first 35 and an ellipsis, 36 in all. The whole title
  // stays in the tooltip.
  const scope = title.length > LONGEST_SCOPE ? `${title.slice(0, LONGEST_SCOPE - 1)}…` : title
  // A source's percentage is measured against the end of the open text: with offset 6000, 2000
  // characters of text and a source at 7000, it is 7000 / 8000, shown as 88%.
  return (
    <Dialog
      title={t('listenask.title')}
      step={
        <span className="ask-scope" title={title}>
          <Icon name="book" size={14} />
          {scope}
        </span>
      }
      cross="listen-ask-close"
      width={600}
      test="listen-ask-window"
      onClose={onClose}
    >
      <Conversation>
        {turns.map(({ question, answer, error }, place) => (
          <ChatTurn
            key={place}
            question={question ?? t('listenask.summarize')}
            error={error}
            waiting={t(question === null ? 'listenask.summarizing' : 'listenask.reading')}
            busy={busy}
            onRetry={() => ask(question, place)}
          >
            {answer && (
              <div data-test={question === null ? 'listen-ask-summary' : 'listen-ask-answer'}>
                <ChatMarkdown text={answer.answer} />
                <ChatActions>
                  <CopyAnswerButton text={answer.answer} />
                </ChatActions>
                {answer.sources.length > 0 && (
                  <Sources count={answer.sources.length} startsOpen>
                    {answer.sources.map((source) => (
                      <SourceQuote
                        key={source.start}
                        speaker={t('listenask.playFromHere')}
                        at={`${Math.round((source.start / Math.max(1, offset + text.length)) * 100)}%`}
                        quote={source.quote}
                        avatar={<Icon name="book" size={14} />}
                        test="listen-ask-source"
                        onClick={() => {
                          onJump(source)
                          onClose()
                        }}
                      />
                    ))}
                  </Sources>
                )}
              </div>
            )}
          </ChatTurn>
        ))}
        {last?.answer && !busy && (
          <Suggestions
            suggestions={[
              t('listenask.try.mainPoint'),
              t('listenask.try.remember'),
              t('listenask.try.simple'),
            ]}
            onAsk={(question) => ask(question)}
          />
        )}
      </Conversation>
      <PromptInput
        about={id}
        placeholder={t('listenask.placeholder')}
        hint={t('listenask.hint')}
        busy={busy}
        test="listen-ask-input"
        onAsk={(question) => ask(question)}
      />
    </Dialog>
  )
}
