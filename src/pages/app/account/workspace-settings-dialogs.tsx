/*
 * Holds the dialogs that change a workspace from its settings: its name, who may join, its owner,
 * leaving it and deleting it. Each sends one operation through the `act` it is given and leaves
 * the detail it was handed untouched. The first three use `useWorkspaceAction` themselves, while
 * leaving and deleting hand their operation to the dialog that asks for the name to be typed.
 * Success is reported through `onDone`, where the caller closes the dialog and reads the workspace
 * again.
 */
import './workspace-settings-dialogs.css'
import { type ReactNode, useState } from 'react'
import { t } from '../../../shared/i18n'
import type { WorkspaceDetail } from '../../../shared/records/workspace'
import { Avatar } from '../../kit/avatar'
import { Button, Field } from '../../kit/controls'
import { Dialog } from '../../kit/dialog'
import { useDraft } from '../../kit/draft'
import { DialogNote } from './dialog-note'
import { TypeToConfirmDialog } from './type-to-confirm'
import type { Act } from './use-workspace'
import { useWorkspaceAction } from './use-workspace-action'
import {
  joinDomain,
  joinRuleChoices,
  LONGEST_WORKSPACE_NAME,
  memberDisplayName,
  memberFirstName,
  roleLabel,
} from './workspace-detail'

/**
 * `onClose` ends the dialog without a result; `onDone` follows an operation that succeeded.
 */
interface Props {
  detail: WorkspaceDetail
  act: Act
  onClose: () => void
  onDone: () => void
}

export function RenameWorkspaceDialog({ detail, act, onClose, onDone }: Props) {
  // The draft's key holds the workspace id, which keeps text typed for one workspace apart from
  // that of another.
  const draft = useDraft(`workspace ${detail.workspace.id}`, detail.workspace.name)
  // The draft is dropped only on success, so a refused name stays in the field to be corrected.
  const { busy, error, clearError, run } = useWorkspaceAction(act, () => {
    draft.drop()
    onDone()
  })
  const name = draft.value.trim()
  // Compared after trimming: with the name "Acme", typing "Acme " leaves Save disabled, and so
  // does an empty field.
  const ready = name !== '' && name !== detail.workspace.name
  const save = () => {
    // Submitting the dialog reaches this without the Save button, so readiness and the running
    // request are tested here too.
    if (ready && !busy) run({ op: 'rename', name })
  }
  return (
    <Dialog
      title={t('workspace.settings.name')}
      test="ws-name-dialog"
      draft={draft}
      onClose={onClose}
      onSubmit={save}
      cancel={t('common.cancel')}
      footer={<SaveButton ready={ready} busy={busy} onSave={save} />}
    >
      <Field
        label={t('workspace.settings.nameDialog.label')}
        maxLength={LONGEST_WORKSPACE_NAME}
        value={draft.value}
        onChange={(typed) => {
          draft.write(typed)
          clearError()
        }}
        test="ws-name-field"
      />
      <DialogNote error={error}>{t('workspace.settings.nameDialog.help')}</DialogNote>
    </Dialog>
  )
}

/**
 * Offers the three join rules, worded with the domain where one is known. Picking changes local
 * state only; nothing is sent before Save.
 */
export function WhoCanJoinDialog({ detail, act, onClose, onDone }: Props) {
  // Read from the detail once, when the dialog mounts. A later read of the workspace does not move
  // the pick, but Save is compared with the newest rule.
  const [picked, setPicked] = useState(detail.workspace.joinRule)
  const { busy, error, run } = useWorkspaceAction(act, onDone)
  const save = () => run({ op: 'joinRule', rule: picked })
  return (
    <Dialog
      title={t('workspace.settings.whoCanJoin')}
      test="ws-who-dialog"
      onClose={onClose}
      cancel={t('common.cancel')}
      footer={<SaveButton ready={picked !== detail.workspace.joinRule} busy={busy} onSave={save} />}
    >
      <Choices label={t('workspace.settings.whoCanJoin')}>
        {joinRuleChoices(joinDomain(detail)).map(({ rule, label }) => (
          <Choice
            key={rule}
            name="ws-rule"
            on={rule === picked}
            onPick={() => setPicked(rule)}
            test={`ws-rule-${rule}`}
          >
            <span className="choice-text">{label}</span>
          </Choice>
        ))}
      </Choices>
      <DialogNote error={error} />
    </Dialog>
  )
}

/**
 * Hands the workspace to another member, or offers to invite people when there is nobody else to
 * choose.
 */
export function TransferOwnershipDialog(props: Props & { onInvite: () => void }) {
  const { detail, act, onClose, onDone, onInvite } = props
  const [picked, setPicked] = useState<string | null>(null)
  const { busy, error, run } = useWorkspaceAction(act, onDone)
  // Excludes the person by id, since names may be shared.
  const candidates = detail.members.filter(({ personId }) => personId !== detail.me.personId)
  // Looked up again on each render, so if a new read no longer has the picked member, `next`
  // becomes undefined and the button is disabled.
  const next = candidates.find(({ personId }) => personId === picked)
  const title = t('workspace.settings.transferOwnership')

  // This return has to stay below the hooks above: React needs them called in the same order
  // whether or not there are candidates.
  if (!candidates.length) {
    return (
      <Dialog
        title={title}
        test="ws-transfer-dialog"
        onClose={onClose}
        cancel={t('common.cancel')}
        footer={
          <Button look="primary" test="ws-transfer-invite" onClick={onInvite}>
            {t('workspace.settings.invitePeople')}
          </Button>
        }
      >
        <p>{t('workspace.settings.transfer.empty')}</p>
      </Dialog>
    )
  }
  // Until someone is picked, the button and the note use general wording; afterwards both name the
  // future owner.
  return (
    <Dialog
      title={title}
      test="ws-transfer-dialog"
      onClose={onClose}
      cancel={t('common.cancel')}
      footer={
        <Button
          look="primary"
          test="ws-transfer-go"
          disabled={!next}
          busy={busy}
          onClick={() => next && run({ op: 'transfer', personId: next.personId })}
        >
          {next
            ? t('workspace.settings.transfer.makeNamedOwner', { name: memberFirstName(next) })
            : t('workspace.settings.transfer.makeOwner')}
        </Button>
      }
    >
      <Choices label={title}>
        {candidates.map((member) => (
          <Choice
            key={member.personId}
            name="ws-owner"
            on={member === next}
            onPick={() => setPicked(member.personId)}
            test={`ws-pick-${member.email}`}
          >
            <Avatar size={28} {...member} />
            <span className="choice-text">
              {memberDisplayName(member)}
              <small>{member.email}</small>
            </span>
            <span className="choice-aside">{roleLabel(member.role)}</span>
          </Choice>
        ))}
      </Choices>
      <DialogNote error={error}>
        {next
          ? t('workspace.settings.transfer.helpNamed', { name: memberFirstName(next) })
          : t('workspace.settings.transfer.helpDefault')}
      </DialogNote>
    </Dialog>
  )
}

/**
 * Asks for the workspace's name before leaving. The sentence depends on whether `ownName` is
 * present. `act` is given after the spread so that it replaces the general one: it takes the typed
 * text and sends it along as `confirm`.
 */
export function LeaveDialog({ detail: { workspace, ownName }, ...rest }: Props) {
  const { name } = workspace
  return (
    <TypeToConfirmDialog
      {...rest}
      title={t('workspace.settings.leaveWorkspace')}
      sentence={
        ownName
          ? t('workspace.settings.leave.sayNamed', { name, ownName })
          : t('workspace.settings.leave.sayOwn', { name })
      }
      field={t('workspace.settings.leave.field', { name })}
      expected={[name]}
      button={t('workspace.settings.leave.button', { name })}
      act={(confirm) => rest.act({ op: 'leave', confirm })}
    />
  )
}

/**
 * Works like `LeaveDialog`, with one sentence for everybody. The operation is `deleteSchedule`,
 * the counterpart of the `deleteCancel` that the settings page sends from its banner.
 */
export function DeleteDialog({ detail, ...rest }: Props) {
  const { name } = detail.workspace
  return (
    <TypeToConfirmDialog
      {...rest}
      title={t('workspace.settings.deleteWorkspace')}
      sentence={t('workspace.settings.delete.say')}
      field={t('workspace.settings.delete.field', { name })}
      expected={[name]}
      button={t('workspace.settings.delete.button', { name })}
      act={(confirm) => rest.act({ op: 'deleteSchedule', confirm })}
    />
  )
}

/**
 * `ready` says whether there is a change worth saving, `busy` whether one is on its way.
 */
interface SaveProps {
  ready: boolean
  busy: boolean
  onSave: () => void
}

const SaveButton = ({ ready, busy, onSave }: SaveProps) => (
  <Button look="primary" test="ws-save" disabled={!ready} busy={busy} onClick={onSave}>
    {t('common.save')}
  </Button>
)

/**
 * The fieldset groups the radio buttons, and the label gives the group a name for assistive
 * technology without showing it.
 */
const Choices = ({ label, children }: { label: string; children: ReactNode }) => (
  <fieldset className="choices" aria-label={label}>
    {children}
  </fieldset>
)

interface ChoiceProps {
  /**
   * Must be the same for all choices of one group: the browser uses it to tie radio buttons
   * together and move between them with the arrow keys.
   */
  name: string
  /**
   * Controls the radio button. When false, `data-on` becomes undefined and React omits the
   * attribute, so a style can test for its presence.
   */
  on: boolean
  onPick: () => void
  test: string
  children: ReactNode
}

/** One of several, picked by a press anywhere on its row or with the arrow keys. */
const Choice = ({ name, on, onPick, test, children }: ChoiceProps) => (
  <label className="choice" data-on={on || undefined} data-test={test}>
    {children}
    <input type="radio" name={name} checked={on} onChange={onPick} />
  </label>
)
