/*
 * Shows a drawer with a drafted mail about one note, whose subject and body can be edited, copied
 * or opened through a mailto link. Two sources feed the fields: the proposal fetched over the
 * bridge, kept in component state, and the person's edited version, kept as a draft under the
 * note's id, which wins whenever it exists. Once the mail has been handed on, the edited version
 * takes the proposal's place and its draft is dropped. An error hides the fields until a retry,
 * and a spinner stands in while there is no mail yet.
 */
import { useEffect, useState } from 'react'
import { t } from '../../../../shared/i18n'
import { ravvel } from '../../../kit/bridge'
import { Button, Field, IconButton, Spinner } from '../../../kit/controls'
import { useDraft } from '../../../kit/draft'
import { Icon } from '../../../kit/icons'
import { useLayerKeys } from '../../../kit/layers'
import { useFading } from '../../../kit/use-fading'
import type { OpenNote } from '../open-note'

interface Mail {
  subject: string
  body: string
}

/**
 * How long the copy button keeps its tick, in milliseconds.
 */
const COPIED_MS = 1800

/** A drafted mail to the others, to change and to send from the person's own mail program. */
export function FollowUpEmail({ open, onClose }: { open: OpenNote; onClose: () => void }) {
  const { note, say } = open
  const [proposed, setProposed] = useState<Mail | null>(null)
  /** What the person has made of it: it waits here until it has gone elsewhere. */
  const changed = useDraft<Mail | null>(`mail ${note.id}`, null)
  // A null draft means nothing was edited. From the first change on, both fields come from the
  // draft, since each edit writes the whole mail.
  const mail = changed.value ?? proposed
  const [error, setError] = useState<string | null>(null)
  const [copied, showCopied] = useFading<true>(COPIED_MS)
  useLayerKeys(onClose)

  async function write() {
    setError(null)
    // Shaped like a refused answer, so that a rejected call and a refusal share one branch below.
    // Its message also stands in when the refusal's own is empty.
    const failure = { ok: false, message: t('notes.followUp.error.draftFailed') } as const
    const answer = await ravvel.notes.followUpEmail(note.id).catch(() => failure)
    if (answer.ok) setProposed(answer.draft)
    else setError(answer.message || failure.message)
  }
  useEffect(() => {
    // A kept draft makes the request needless, so reopening the drawer goes on with the edited
    // text.
    if (!mail) write()
  }, [])

  // Compares by identity: the fields write a new object on each change, so equal text in another
  // object doesn't match. An unedited proposal returns here too, because the draft is null then.
  function gone(taken: Mail) {
    // What was typed since isn't in it.
    if (changed.value !== taken) return
    // Without this, dropping the draft would bring the first proposal back into the fields.
    setProposed(taken)
    changed.drop()
  }
  async function copy(mail: Mail) {
    const { subject, body } = mail
    // Awaited first, so a copy that fails keeps the draft and shows neither tick nor toast.
    await ravvel.history.copy(`${t('notes.followUp.subjectLine', { subject })}\n\n${body}`)
    gone(mail)
    showCopied(true)
    say({ text: t('notes.followUp.toast.copied'), ok: true })
  }

  return (
    <section
      className="dock-drawer follow-up"
      aria-label={t('notes.followUp.title')}
      data-test="followup-email-card"
    >
      <header className="drawer-head">
        <Icon name="mail" />
        <h2>{t('notes.followUp.title')}</h2>
        <IconButton
          icon="close"
          label={t('notes.followUp.closeAria')}
          test="followup-close"
          onClick={onClose}
        />
      </header>
      {error !== null ? (
        <div className="follow-up-state" role="alert" data-test="followup-error">
          {error}
          <Button small onClick={write}>
            {t('common.retry')}
          </Button>
        </div>
      ) : !mail ? (
        <div className="follow-up-state" role="status" data-test="followup-loading">
          <Spinner />
          {t('notes.followUp.drafting')}
        </div>
      ) : (
        <div className="follow-up-draft">
          <Field
            label={t('notes.followUp.subjectLabel')}
            value={mail.subject}
            onChange={(subject) => changed.write({ ...mail, subject })}
            test="followup-subject"
          />
          <textarea
            className="input"
            rows={7}
            dir="auto"
            value={mail.body}
            aria-label={t('notes.followUp.bodyAria')}
            data-test="followup-body"
            onChange={(event) => changed.write({ ...mail, body: event.target.value })}
          />
          <footer className="share-foot">
            <Button
              icon={copied ? 'check' : 'copy'}
              test="followup-copy"
              onClick={() => copy(mail).catch(() => {})}
            >
              {t(copied ? 'common.copied' : 'notes.followUp.copyEmail')}
            </Button>
            <Button
              look="primary"
              test="followup-mailto"
              onClick={() => {
                ravvel.notes.openExternal(mailLink(mail))
                gone(mail)
              }}
            >
              {t(ravvel.platform === 'darwin' ? 'notes.followUp.openInMail' : 'notes.followUp.openEmail')}
            </Button>
          </footer>
        </div>
      )}
    </section>
  )
}

/**
 * Names no recipient, so the person fills that in. The encoding keeps the text inside its own
 * field: "Q&A" becomes "Q%26A", where a bare & would start another field.
 */
const mailLink = ({ subject, body }: Mail) =>
  `mailto:?subject=${encodeURIComponent(subject)}&body=${encodeURIComponent(body)}`
