/*
 * Turns the state in `ask` into a conversation: suggestions while there are no turns, then each
 * question with its answer or error, and the field for the next one. Suggestions, the field and
 * both ways to try again end in `ask.ask`; what comes of it is read from `ask.turns` at a later
 * render, as nothing is kept here. The sources of an answer are told apart by `noteId`: one that
 * has it opens a note, any other leads to a moment of the open note.
 */
import type { AskAcrossSource, AskSource } from '@ravvel/contract/notes'
import { t } from '../../../../shared/i18n'
import { quotedSpeaker } from '../../../../shared/notes/speakers'
import { Avatar } from '../../../kit/avatar'
import { CopyAnswerButton, SourceQuote, Sources } from '../../../kit/chat/answer'
import {
  ChatActions,
  ChatTurn,
  Conversation,
  ConversationEmptyState,
  Suggestions,
} from '../../../kit/chat/conversation'
import { ChatMarkdown } from '../../../kit/chat/markdown'
import { PromptInput } from '../../../kit/chat/prompt-input'
import { IconButton } from '../../../kit/controls'
import { Icon } from '../../../kit/icons'
import { clockText, shortDay } from '../../../kit/times'
import type { Ask, AskTurn } from '../use-ask'

export interface AskWords {
  /** What stands there before the first question, and the questions that it offers. */
  empty: string
  emptyMore: string
  suggestions: string[]
  waiting: string
  placeholder: string
  hint: string
}

interface Props {
  ask: Ask
  words: AskWords
  /** Offered under the last answer. */
  next?: string[]
  /** Shows at once what answers rest on. */
  showsSources?: boolean
  /**
   * Gets the `startMs` of the quote that was clicked, in milliseconds; without it the click does
   * nothing.
   */
  onSource?: (ms: number) => void
  /** Without it, only what the open note says is quoted. */
  onOpenNote?: (id: string, ms?: number) => void
}

/** The conversation and the field for the next question. */
export function AskThread({ ask, words, next = [], ...answers }: Props) {
  // The last turn decides about `next`: it is offered only when that turn has an answer and
  // nothing is under way. What remains in `answers` goes to each Answer untouched.
  const { turns, busy } = ask
  return (
    <>
      <Conversation>
        {turns.length === 0 && (
          <ConversationEmptyState icon="speech" title={words.empty} description={words.emptyMore}>
            <Suggestions suggestions={words.suggestions} disabled={busy} onAsk={ask.ask} />
          </ConversationEmptyState>
        )}
        {turns.map((turn) => (
          <ChatTurn
            key={turn.id}
            question={turn.question}
            error={turn.error}
            waiting={words.waiting}
            busy={busy}
            onRetry={() => ask.ask(turn.question, turn)}
          >
            {turn.answer && <Answer ask={ask} turn={turn} {...answers} />}
          </ChatTurn>
        ))}
        {turns.at(-1)?.answer && next.length > 0 && !busy && (
          <div className="ask-next" data-test="ask-next">
            <h3>{t('notes.ask.nextHeading')}</h3>
            <Suggestions suggestions={next} onAsk={ask.ask} />
          </div>
        )}
      </Conversation>
      <PromptInput
        about={ask.about}
        placeholder={words.placeholder}
        hint={words.hint}
        busy={busy}
        field={ask.field}
        test="ask-input"
        onAsk={ask.ask}
      />
    </>
  )
}

interface AnswerProps extends Pick<Props, 'ask' | 'showsSources' | 'onSource' | 'onOpenNote'> {
  turn: AskTurn
}

/**
 * Needs a turn that has its answer, which AskThread checks before it renders this.
 */
function Answer({ ask, turn, showsSources, onSource, onOpenNote }: AnswerProps) {
  const { answer, sources } = turn.answer!
  // Both the count and the list use what is left here. Of three sources, two of them with a
  // `noteId`, one is shown and counted when `onOpenNote` is missing; if none is left, the whole
  // block is dropped.
  const shown = onOpenNote ? sources : sources.filter((it) => !('noteId' in it))
  return (
    <div className="ask-answer" data-test="ask-answer">
      <ChatMarkdown text={answer} />
      {shown.length > 0 && (
        <Sources count={shown.length} startsOpen={showsSources}>
          {shown.map((source, place) =>
            'noteId' in source ? (
              <NoteSource key={place} source={source} onOpen={onOpenNote} />
            ) : (
              <MomentSource key={place} source={source} onOpen={onSource} />
            ),
          )}
        </Sources>
      )}
      <ChatActions>
        <CopyAnswerButton text={answer} />
        <IconButton
          icon="refresh"
          label={t('notes.ask.retry')}
          disabled={ask.busy}
          test="chat-retry"
          onClick={() => ask.ask(turn.question, turn)}
        />
      </ChatActions>
    </div>
  )
}

interface SourceProps<Source> {
  source: Source
  /**
   * The kind of source sets what the handler is given: the note's id and perhaps a time for a
   * source from any note, or just the time for a moment of the open one.
   */
  onOpen?: (...place: Source extends AskAcrossSource ? [id: string, ms?: number] : [ms: number]) => void
}

/** A moment of the open note. */
function MomentSource({ source, onOpen }: SourceProps<AskSource>) {
  // `onOpen` takes the milliseconds as they are, but `clockText` is given seconds: 65000 goes in
  // as 65.
  const { startMs, quote } = source
  const who = quotedSpeaker(source)
  return (
    <SourceQuote
      speaker={who}
      at={clockText(startMs / 1000)}
      quote={quote}
      avatar={<Avatar size={20} name={who} />}
      onClick={() => onOpen?.(startMs)}
    />
  )
}

/** Something in any of the notes. */
function NoteSource({ source, onOpen }: SourceProps<AskAcrossSource>) {
  // A quote without `startMs` gets the label for notes in place of speaker and time. The test is
  // for undefined, so a quote at 0 ms still counts as a moment.
  const { noteId, noteTitle, noteStartedAt, startMs, quote } = source
  // A title of nothing but blanks counts as none.
  const title = noteTitle?.trim() || t('notes.ask.untitledNote')
  return (
    <SourceQuote
      speaker={t('notes.ask.sourceNoteMeta', { title, date: shortDay(noteStartedAt) })}
      at={
        startMs === undefined
          ? t('notes.pane.notes')
          : `${quotedSpeaker(source)} ${clockText(startMs / 1000)}`.trim()
      }
      quote={quote}
      avatar={<Icon name="notes" size={14} />}
      onClick={() => onOpen?.(noteId, startMs)}
    />
  )
}
