/*
 * Shows the dialogs opened from the workspace menu, one at a time, as told by the step its parent
 * holds. Creating a workspace replaces the naming dialog with the invite dialog for the new id,
 * and that one ends in a list of the addresses invited. Accepting an invitation is a separate
 * path, which closes at once or stays to say that a request was made. Creating and joining go
 * through `useWorkspaceAction`, which supplies the busy state and the error sentence.
 */
import './workspace-dialogs.css'
import { useState } from 'react'
import { t } from '../../../shared/i18n'
import type { Result } from '../../../shared/records/result'
import type { JoinAnswer } from '../../../shared/records/workspace'
import { ravvel } from '../../kit/bridge'
import { Button, Field } from '../../kit/controls'
import { Dialog } from '../../kit/dialog'
import { useDraft } from '../../kit/draft'
import { Icon } from '../../kit/icons'
import { formatCount } from '../../kit/numbers'
import { DialogNote } from './dialog-note'
import { InviteDialog } from './invite-dialog'
import { useWorkspaceAction } from './use-workspace-action'
import { LONGEST_WORKSPACE_NAME } from './workspace-detail'
import { WorkspaceTile } from './workspace-tile'

/** The dialog that the workspace menu has opened. A new workspace is named first, then people are invited to it. */
export type WorkspaceStep =
  | { kind: 'new' }
  | { kind: 'invite'; id: string; name: string }
  | { kind: 'join'; token: string; name: string; inviter: string | null; members: number }

/**
 * The step belongs to the parent; null means that no dialog is open.
 */
interface Props {
  step: WorkspaceStep | null
  setStep: (step: WorkspaceStep | null) => void
  onCreated: () => void
}

export function WorkspaceDialogs({ step, setStep, onCreated }: Props) {
  const close = () => setStep(null)
  switch (step?.kind) {
    case 'new':
      return (
        <NewWorkspaceDialog
          onClose={close}
          onCreated={(id, name) => {
            // The parent hears of the new workspace first, then the step changes, which unmounts
            // the naming dialog and mounts the invite dialog in its place.
            onCreated()
            setStep({ kind: 'invite', id, name })
          }}
        />
      )
    case 'invite':
      return <InviteStep {...step} onClose={close} />
    case 'join':
      return <JoinInvitationDialog {...step} onClose={close} />
    default:
      return null
  }
}

/**
 * Counts naming and inviting; the invitation to join stands outside this sequence.
 */
const STEPS = 2

interface NewProps {
  onClose: () => void
  onCreated: (id: string, name: string) => void
}

function NewWorkspaceDialog({ onClose, onCreated }: NewProps) {
  const draft = useDraft('new workspace', '')
  // Trimmed once for the tile, the button and the request, so a field of spaces counts as empty.
  // The field itself shows the untrimmed draft.
  const name = draft.value.trim()
  const failure = t('shell.switcher.createFailed')
  const { busy, error, clearError, run } = useWorkspaceAction(
    create,
    ({ id, name }) => {
      // Runs only after a success with the dialog still open. A refusal, or closing before the
      // answer arrives, leaves the draft as it was.
      draft.drop()
      onCreated(id, name)
    },
    failure,
  )
  const submit = () => {
    // The dialog's own submit does not pass through the button, so the button's conditions are
    // checked again here; otherwise a second submit could create a second workspace.
    if (name && !busy) run(name)
  }

  return (
    <Dialog
      title={t('shell.switcher.newWorkspace')}
      step={t('shell.switcher.stepOf', { current: 1, total: STEPS })}
      test="ws-new-dialog"
      draft={draft}
      onClose={onClose}
      onSubmit={submit}
      cancel={t('common.cancel')}
      footer={
        <Button look="primary" test="ws-continue" disabled={!name} busy={busy} onClick={submit}>
          {t('shell.switcher.continue')}
        </Button>
      }
    >
      <div className="workspace-name">
        {name ? (
          <WorkspaceTile size={40} name={name} />
        ) : (
          <span className="workspace-blank">
            <Icon name="people" size={18} />
          </span>
        )}
        <Field
          label={t('shell.switcher.workspaceName')}
          maxLength={LONGEST_WORKSPACE_NAME}
          value={draft.value}
          onChange={(typed) => {
            draft.write(typed)
            // An earlier refusal was about the earlier text, so typing removes it.
            clearError()
          }}
          test="ws-name"
        />
      </div>
      <DialogNote error={error}>{t('shell.switcher.newHelp')}</DialogNote>
    </Dialog>
  )
}

/**
 * Adds the requested name to a successful answer, so the invite step gets the name that was sent
 * even if the field has changed since. A refusal is passed on with its own message.
 */
async function create(name: string) {
  const answer: Result<{ id?: string }> = await ravvel.workspace.create(name)
  if (!answer.ok) return answer
  // The invite step cannot work without an id. The throw is caught in `useWorkspaceAction`, which
  // shows the general failure sentence and not this text.
  if (!answer.id) throw new Error('The new workspace has no id')
  return { ok: true as const, id: answer.id, name }
}

interface InviteStepProps {
  id: string
  name: string
  onClose: () => void
}

function InviteStep({ id, name, onClose }: InviteStepProps) {
  // Null means that nothing has been sent yet. Any list, even an empty one, moves on to the
  // confirmation.
  const [sent, setSent] = useState<string[] | null>(null)
  if (!sent) {
    return (
      <InviteDialog
        workspace={name}
        step={t('shell.switcher.stepOf', { current: 2, total: STEPS })}
        allowed
        send={(emails) => ravvel.workspace.invite(id, emails)}
        failure={t('shell.switcher.inviteFailed')}
        onSent={setSent}
        onClose={onClose}
      />
    )
  }
  return (
    <Dialog
      title={t('shell.switcher.inviteTitle', { name })}
      test="ws-invite-dialog"
      onClose={onClose}
      onSubmit={onClose}
      footer={
        <Button look="primary" test="ws-done" onClick={onClose}>
          {t('common.done')}
        </Button>
      }
    >
      <p data-test="ws-sent">{t('shell.switcher.sentTo', { emails: sent.join(', ') })}</p>
    </Dialog>
  )
}

interface JoinProps {
  token: string
  name: string
  inviter: string | null
  members: number
  onClose: () => void
}

function JoinInvitationDialog({ token, name, inviter, members, onClose }: JoinProps) {
  // Once set, it stays for the life of the dialog and disables the button, so the same invitation
  // is not requested again from here.
  const [requested, setRequested] = useState(false)
  // With the status `requested` the dialog stays open and its button says so; any other successful
  // status closes it. A failure does neither and shows its message in the note.
  const { busy, error, run } = useWorkspaceAction(
    (invitation: string): Promise<JoinAnswer> => ravvel.workspace.join(invitation),
    ({ status }) => (status === 'requested' ? setRequested(true) : onClose()),
    t('shell.workspace.joinFailed'),
  )
  return (
    <Dialog
      title={
        inviter
          ? t('shell.switcher.joinInvitedByTitle', { inviter, name })
          : t('shell.switcher.joinInvitedTitle', { name })
      }
      lead={<WorkspaceTile size={44} name={name} />}
      width={420}
      test="ws-join-dialog"
      onClose={onClose}
      cancel={t('shell.switcher.notNow')}
      footer={
        <Button
          autoFocus
          look="primary"
          test="ws-join"
          disabled={requested}
          busy={busy}
          onClick={() => run(token)}
        >
          {requested ? t('workspace.join.askedToJoin') : t('shell.switcher.joinNamed', { name })}
        </Button>
      }
    >
      <Facts>
        <Fact label={t('shell.workspace.members')}>{formatCount(members)}</Fact>
      </Facts>
      <DialogNote error={error}>{t('shell.switcher.joinPrivacyHelp')}</DialogNote>
    </Dialog>
  )
}

export const Facts = ({ children }: { children: React.ReactNode }) => <dl className="facts">{children}</dl>

export const Fact = ({ label, children }: { label: string; children: React.ReactNode }) => (
  <div>
    <dt>{label}</dt>
    <dd>{children}</dd>
  </div>
)
