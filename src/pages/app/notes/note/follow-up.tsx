import { useEffect, useState } from 'react'
import { t } from '../../../../shared/i18n'
import { ravvel } from '../../../kit/bridge'
import { Button, Field, IconButton, Spinner } from '../../../kit/controls'
import { Icon } from '../../../kit/icons'
import { useLayerKeys } from '../../../kit/layers'
import { useFading } from '../../../kit/use-fading'
import type { OpenNote } from '../open-note'

interface Draft {
  subject: string
  body: string
}

const COPIED_MS = 1800

/** A drafted mail to the others, to change and to send from the person's own mail program. */
export function FollowUpEmail({ open, onClose }: { open: OpenNote; onClose: () => void }) {
  const { note, say } = open
  const [draft, setDraft] = useState<Draft | null>(null)
  const [error, setError] = useState<string | null>(null)
  const [copied, showCopied] = useFading<true>(COPIED_MS)
  useLayerKeys(onClose)

  async function write() {
    setError(null)
    const failure = { ok: false, message: t('notes.followUp.error.draftFailed') } as const
    const answer = await ravvel.notes.followUpEmail(note.id).catch(() => failure)
    if (answer.ok) setDraft(answer.draft)
    else setError(answer.message || failure.message)
  }
  useEffect(() => void write(), [])

  async function copy({ subject, body }: Draft) {
    await ravvel.history.copy(`${t('notes.followUp.subjectLine', { subject })}\n\n${body}`)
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
      ) : !draft ? (
        <div className="follow-up-state" role="status" data-test="followup-loading">
          <Spinner />
          {t('notes.followUp.drafting')}
        </div>
      ) : (
        <div className="follow-up-draft">
          <Field
            label={t('notes.followUp.subjectLabel')}
            value={draft.subject}
            onChange={(subject) => setDraft({ ...draft, subject })}
            test="followup-subject"
          />
          <textarea
            className="input"
            rows={7}
            dir="auto"
            value={draft.body}
            aria-label={t('notes.followUp.bodyAria')}
            data-test="followup-body"
            onChange={(event) => setDraft({ ...draft, body: event.target.value })}
          />
          <footer className="share-foot">
            <Button
              icon={copied ? 'check' : 'copy'}
              test="followup-copy"
              onClick={() => copy(draft).catch(() => {})}
            >
              {t(copied ? 'common.copied' : 'notes.followUp.copyEmail')}
            </Button>
            <Button
              look="primary"
              test="followup-mailto"
              onClick={() => ravvel.notes.openExternal(mailLink(draft))}
            >
              {t(ravvel.platform === 'darwin' ? 'notes.followUp.openInMail' : 'notes.followUp.openEmail')}
            </Button>
          </footer>
        </div>
      )}
    </section>
  )
}

const mailLink = ({ subject, body }: Draft) =>
  `mailto:?subject=${encodeURIComponent(subject)}&body=${encodeURIComponent(body)}`
