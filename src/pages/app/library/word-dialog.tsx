import './word-dialog.css'
import { useState } from 'react'
import { t } from '../../../shared/i18n'
import type { LibraryAnswer, Visibility, WordRow } from '../../../shared/records/library'
import { ravvel } from '../../kit/bridge'
import { Button, Field, Toggle } from '../../kit/controls'
import { Dialog } from '../../kit/dialog'
import { Icon } from '../../kit/icons'

const ARROW = ' → '
const LONGEST_ENTRY = 100

interface Props {
  /** The workspace that words can be shared with; sharing needs another member in it. */
  workspace: { name: string; memberCount: number } | null
  /** The word to change; without one a new word is added. */
  word?: WordRow
  shareAtFirst?: boolean
  onInvite?: () => void
  onSaved?: () => void
  onClose: () => void
}

export function WordDialog({ workspace, word, shareAtFirst = false, onInvite, onSaved, onClose }: Props) {
  const team = (workspace?.memberCount ?? 1) > 1
  const [before, after] = correctionOf(word?.text ?? '')
  const [correcting, setCorrecting] = useState(after !== null)
  const [term, setTerm] = useState(after ?? before)
  const [wrong, setWrong] = useState(after === null ? '' : before)
  const [right, setRight] = useState(after ?? '')
  const [shared, setShared] = useState(word ? word.visibility === 'shared' : team && shareAtFirst)
  const [error, setError] = useState<string | null>(null)
  const [saving, setSaving] = useState(false)

  const entry = correcting ? `${wrong.trim()}${ARROW}${right.trim()}` : term.trim()
  const filled = correcting ? wrong.trim() !== '' && right.trim() !== '' : term.trim() !== ''
  const tooLong = entry.length > LONGEST_ENTRY
  const allowed = filled && !tooLong && !saving

  const typing = (set: (text: string) => void) => (text: string) => {
    setError(null)
    set(text)
  }

  function correct(on: boolean) {
    setError(null)
    setCorrecting(on)
    if (on && !right.trim()) setRight(term.trim())
    if (!on && !term.trim()) setTerm(right.trim())
  }

  async function save() {
    if (!allowed) return
    setSaving(true)
    const visibility: Visibility = team && shared ? 'shared' : 'private'
    const failed: LibraryAnswer = { ok: false, message: t('library.dictionary.error.save') }
    const answer = await (word
      ? ravvel.library.editWord(word.id, entry, visibility)
      : ravvel.library.addWord(entry, visibility)
    ).catch(() => failed)
    setSaving(false)
    onSaved?.()
    if (answer.ok) onClose()
    else setError(answer.message)
  }

  return (
    <Dialog
      title={t(word ? 'library.dictionary.dialog.editTitle' : 'library.dictionary.dialog.addTitle')}
      test="word-dialog"
      onClose={onClose}
      onSubmit={save}
      footer={
        <>
          <Button test="dialog-cancel" onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <Button look="primary" test="dialog-save" disabled={!allowed} busy={saving} onClick={save}>
            {t(word ? 'common.save' : 'library.dictionary.dialog.addAction')}
          </Button>
        </>
      }
    >
      {correcting ? (
        <div className="word-pair" data-test="word-pair-fields">
          <Field
            key="wrong"
            label={t('library.dictionary.dialog.misspellingLabel')}
            placeholder={t('library.dictionary.dialog.misspellingPlaceholder')}
            value={wrong}
            onChange={typing(setWrong)}
            autoFocus
            test="word-wrong"
          />
          <span aria-hidden="true">→</span>
          <Field
            label={t('library.dictionary.dialog.correctSpellingLabel')}
            placeholder={t('library.dictionary.dialog.correctSpellingPlaceholder')}
            value={right}
            onChange={typing(setRight)}
            test="word-right"
          />
        </div>
      ) : (
        <Field
          key="term"
          label={t('library.dictionary.dialog.wordLabel')}
          placeholder={t('library.dictionary.dialog.wordPlaceholder')}
          value={term}
          onChange={typing(setTerm)}
          autoFocus
          test="word-field"
        />
      )}
      {error || tooLong ? (
        <p className="dialog-error" role="alert">
          {error ?? t('library.dictionary.dialog.maxChars', { count: LONGEST_ENTRY })}
        </p>
      ) : (
        <p className="dialog-help">
          {t(correcting ? 'library.dictionary.dialog.misspellingHelp' : 'library.dictionary.dialog.wordHelp')}
        </p>
      )}
      <div className="option-rows">
        <OptionRow
          test="misspelling-row"
          label={t('library.dictionary.dialog.misspelling')}
          tip={t('library.dictionary.dialog.misspellingTip')}
        >
          <Toggle
            on={correcting}
            onChange={correct}
            label={t('library.dictionary.dialog.misspelling')}
            test="misspelling-toggle"
          />
        </OptionRow>
        <ShareWithTeamRow
          what="dictionary"
          workspace={workspace}
          on={shared}
          onChange={setShared}
          onInvite={
            onInvite &&
            (() => {
              onClose()
              onInvite()
            })
          }
        />
      </div>
    </Dialog>
  )
}

/** What is replaced by what; the second is null for a plain word. */
function correctionOf(text: string): [string, string | null] {
  const place = text.indexOf(ARROW)
  const [before, after] = [text.slice(0, place).trim(), text.slice(place + ARROW.length).trim()]
  return place > 0 && before && after ? [before, after] : [text, null]
}

interface ShareProps {
  what: 'dictionary' | 'snippets'
  workspace: Props['workspace']
  on: boolean
  onChange: (on: boolean) => void
  onInvite?: () => void
}

/** Sharing with a team; somebody who works alone is told how to get one. */
function ShareWithTeamRow({ what, workspace, on, onChange, onInvite }: ShareProps) {
  const team = (workspace?.memberCount ?? 1) > 1
  const label =
    team && workspace?.name
      ? t('library.share.withWorkspace', { workspace: workspace.name })
      : t('library.share.withTeam')
  return (
    <OptionRow
      test="share-team-row"
      label={label}
      tip={t(what === 'dictionary' ? 'library.share.dictionaryTip' : 'library.share.snippetsTip')}
      note={
        !team && (
          <p className="dialog-help" data-test="share-solo-tip">
            {t('library.share.soloTip')}{' '}
            {onInvite && (
              <button type="button" className="link" data-test="share-solo-invite" onClick={onInvite}>
                {t('library.share.inviteTeammates')}
              </button>
            )}
          </p>
        )
      }
    >
      <Toggle on={team && on} onChange={onChange} label={label} disabled={!team} test="share-toggle" />
    </OptionRow>
  )
}

interface OptionRowProps {
  label: string
  tip: string
  note?: React.ReactNode
  test: string
  children: React.ReactNode
}

function OptionRow({ label, tip, note, test, children }: OptionRowProps) {
  return (
    <div className="option-row" data-test={test}>
      <div>
        <span className="option-label">
          {label}
          <InfoTip label={label} text={tip} />
        </span>
        {note}
      </div>
      {children}
    </div>
  )
}

/** An icon that explains the label before it, on hover and on focus. */
function InfoTip({ label = t('library.common.moreInfo'), text }: { label?: string; text: string }) {
  return (
    <button type="button" className="info-tip" aria-label={t('library.common.infoTipAria', { label, text })}>
      <Icon name="info" size={14} />
      <span className="tooltip">{text}</span>
    </button>
  )
}
