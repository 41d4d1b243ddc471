/*
 * Draws the sharing switch of the library dialogs, on top of a general option row with label, tip,
 * note and control. Whether there is a team decides the rest: with one the switch works, without
 * one it is locked and a note explains how to get teammates. The choice itself belongs to the
 * parent.
 */
import './word-dialog.css'
import { t } from '../../../shared/i18n'
import { Toggle } from '../../kit/controls'
import { Icon } from '../../kit/icons'

interface ShareProps {
  what: 'dictionary' | 'snippets'
  workspace: { name: string; memberCount: number } | null
  on: boolean
  onChange: (on: boolean) => void
  /**
   * Without this the note still appears, but has no link to invite anybody.
   */
  onInvite?: () => void
}

/** Sharing with a team; somebody who works alone is told how to get one. */
export function ShareWithTeamRow({ what, workspace, on, onChange, onInvite }: ShareProps) {
  // No workspace counts as one member, so sharing needs a workspace of at least two.
  const team = (workspace?.memberCount ?? 1) > 1
  const label =
    team && workspace?.name
      ? t('library.share.withWorkspace', { workspace: workspace.name })
      : t('library.share.withTeam')
  // Without a team the switch shows off even when `on` is true. The parent's value isn't changed
  // by that, so the parent must check for a team itself when it saves.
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

export function OptionRow({ label, tip, note, test, children }: OptionRowProps) {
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
  // The aria-label carries both label and tip, since it replaces the button's content for screen
  // readers.
  return (
    <button type="button" className="info-tip" aria-label={t('library.common.infoTipAria', { label, text })}>
      <Icon name="info" size={14} />
      <span className="tooltip">{text}</span>
    </button>
  )
}
