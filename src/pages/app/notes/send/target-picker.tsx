/*
 * Shows a dialog in which the person connects a tool if need be, looks for a place in it and sends
 * there. `useTargets` holds the connection, the search and the choice, and its `phase` decides
 * what is drawn: a waiting line, a button to connect, or the list with the send button. A press on
 * a row goes back to the hook, and `send` hands the hook's `chosen` place to `onSend`. Failures of
 * loading, connecting and sending share one `error`, so a newer one replaces the older.
 */
import './send.css'
import type { ConnectionProvider } from '@ravvel/contract/notes'
import { type ReactNode, useState } from 'react'
import { t } from '../../../../shared/i18n'
import type { Result } from '../../../../shared/records/result'
import { RadioGroup } from '../../../kit/choice'
import { Button, Spinner } from '../../../kit/controls'
import { Dialog } from '../../../kit/dialog'
import { Icon } from '../../../kit/icons'
import { PROVIDERS } from './providers'
import { type Target, useTargets } from './use-targets'

interface Props {
  provider: ConnectionProvider
  title: string
  /** What a connection is for, and what it never does by itself. */
  purpose: string
  /** What will happen, given the tool's own workspace. */
  explain: (team: string | null) => string
  action: string
  /**
   * A refusal's `message` is shown in the dialog; a rejected promise gets a general message
   * instead.
   */
  onSend: (target: Target) => Promise<Result>
  /** Beside the button that connects the tool. */
  instead?: ReactNode
  onClose: () => void
}

/** Connects a tool where that is still to be done, and picks a place in it. */
export function TargetPicker({ provider, title, purpose, explain, action, onSend, instead, onClose }: Props) {
  const places = useTargets(provider)
  const { phase, chosen, error, setError } = places
  const [isSending, setSending] = useState(false)
  const name = PROVIDERS[provider]

  async function send() {
    // The dialog's submit calls this as well, and the button's `disabled` doesn't cover that way
    // in, so a missing choice or a running send is checked here too.
    if (!chosen || isSending) return
    setSending(true)
    setError(null)
    // A rejection becomes an ordinary refusal, so the lines below still run; otherwise the button
    // would stay busy and nothing would be said.
    const answer = await onSend(chosen).catch(
      () => ({ ok: false, message: t('notes.error.sendNote') }) as const,
    )
    setSending(false)
    // A success closes nothing here: that is left to whoever passed `onSend`.
    if (!answer.ok) setError(answer.message)
  }

  // Loading and picking draw the search field in the same spot of the tree, so React keeps the one
  // input, with its focus, when the list arrives.
  return (
    <Dialog
      title={title}
      test="send-to-dialog"
      onClose={onClose}
      onSubmit={phase === 'pick' ? send : undefined}
      cancel={t('common.cancel')}
      footer={
        phase === 'pick' ? (
          <Button look="primary" disabled={!chosen} busy={isSending} test="send-to-send" onClick={send}>
            {isSending ? t('notes.sendTo.sending') : action}
          </Button>
        ) : (
          <span />
        )
      }
    >
      {phase === 'connect' && (
        <div className="send-connect" data-test="send-to-connect">
          <p>{purpose}</p>
          <Button look="primary" test="send-to-connect-go" onClick={places.connect}>
            {t('notes.sendTo.connectButton', { provider: name })}
          </Button>
          {instead}
        </div>
      )}
      {(phase === 'pick' || (phase === 'loading' && !error)) && (
        <>
          {phase === 'pick' ? (
            <p data-test="send-to-what">{explain(places.team)}</p>
          ) : (
            <p className="send-loading" role="status">
              <Spinner />
              {t('notes.sendTo.loading', { provider: name })}
            </p>
          )}
          <input
            // Whoever knows the place types its name at once, and doesn't wait for the list.
            autoFocus
            className="input"
            dir="auto"
            value={places.query}
            placeholder={t(`notes.sendTo.findPlaceholder.${provider}`)}
            aria-label={t(`notes.sendTo.findPlaceholder.${provider}`)}
            spellCheck={false}
            data-test="send-to-find"
            onChange={(event) => places.find(event.target.value)}
          />
        </>
      )}
      {phase === 'pick' && (
        <>
          {places.shown.length > 0 ? (
            <Targets targets={places.shown} chosen={chosen} onPick={places.choose} label={title} />
          ) : (
            <p className="send-none">{noneText(provider, places.query.trim())}</p>
          )}
          <Button
            small
            look="quiet"
            className="button send-disconnect"
            test="send-to-disconnect"
            onClick={places.disconnect}
          >
            {t('notes.sendTo.disconnect', { provider: name })}
          </Button>
        </>
      )}
      {error && (
        <p
          className="dialog-error"
          role="alert"
          data-test="send-to-error"
          data-degraded={`a send problem: ${error}`}
        >
          {error}
        </p>
      )}
    </Dialog>
  )
}

interface TargetsProps {
  targets: Target[]
  /**
   * Null when nothing is picked or the pick isn't among `targets`; then no row is checked.
   */
  chosen: Target | null
  onPick: (target: Target) => void
  label: string
}

const Targets = ({ targets, chosen, onPick, label }: TargetsProps) => (
  <RadioGroup label={label} className="send-list" test="send-to-list">
    {targets.map((target) => (
      <SendRow
        key={target.id}
        name={target.name}
        hint={hintOf(target)}
        on={target.id === chosen?.id}
        test={`send-to-opt-${target.name}`}
        onPick={() => onPick(target)}
      />
    ))}
  </RadioGroup>
)

interface RowProps {
  name: string
  hint?: string
  on: boolean
  test: string
  onPick: () => void
}

const SendRow = ({ name, hint, on, test, onPick }: RowProps) => (
  // biome-ignore lint/a11y/useSemanticElements: an input can't hold two texts and an icon.
  <button type="button" role="radio" aria-checked={on} className="send-row" data-test={test} onClick={onPick}>
    <span dir="auto">{name}</span>
    {hint && <small>{hint}</small>}
    {on && <Icon name="check" />}
  </button>
)

/**
 * Private comes before the kind: a private deal says private, not deal. Any kind but `deal` is
 * called a contact, and without a kind the result is falsy, so the row draws no hint.
 */
function hintOf({ private: isPrivate, kind }: Target): string | undefined {
  if (isPrivate) return t('notes.visibility.private')
  return kind && t(kind === 'deal' ? 'notes.sendTo.kind.deal' : 'notes.sendTo.kind.contact')
}

/**
 * Expects a trimmed query, since blanks alone must count as no search: for Slack, two spaces
 * arrive as an empty text and give the message for no places, while `ops` gives the one that
 * repeats the query. Other providers have one text for both cases.
 */
function noneText(provider: ConnectionProvider, query: string): string {
  if (provider !== 'slack') return t(`notes.sendTo.empty.${provider}`)
  return query ? t('notes.sendTo.empty.slackNoMatch', { query }) : t('notes.sendTo.empty.slackNone')
}
