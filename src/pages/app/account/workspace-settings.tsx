/*
 * Shows the settings of one workspace: its photo and name, rows that depend on the person's role,
 * and a banner while a deletion date is set. A row either navigates elsewhere or sets which dialog
 * is open, and the panel renders that dialog over the page. Nothing here edits the detail in
 * place; after a successful change the page calls `reload` and draws what comes back. The role
 * comes from `shownRole`, so a person alone in their own workspace gets a layout of their own.
 */
import './workspace-settings.css'
import { useState } from 'react'
import { t } from '../../../shared/i18n'
import type { WorkspaceDetail } from '../../../shared/records/workspace'
import { Avatar } from '../../kit/avatar'
import { Button } from '../../kit/controls'
import { useCaughtFocus } from '../../kit/focus'
import { Icon } from '../../kit/icons'
import { PhotoEditor } from '../../kit/photo-editor'
import { SettingGroup, SettingRow } from '../../kit/setting-rows'
import { DialogNote } from './dialog-note'
import type { Act } from './use-workspace'
import { useWorkspaceAction } from './use-workspace-action'
import {
  dayAt,
  isManager,
  joinDomain,
  joinRuleChoices,
  memberDisplayName,
  membersLine,
  roleLabel,
  shownRole,
} from './workspace-detail'
import {
  DeleteDialog,
  LeaveDialog,
  RenameWorkspaceDialog,
  TransferOwnershipDialog,
  WhoCanJoinDialog,
} from './workspace-settings-dialogs'

/**
 * `act` sends operations, and `reload` fetches the detail again after one has succeeded.
 */
interface Props {
  detail: WorkspaceDetail
  act: Act
  go: (to: 'members' | 'invite') => void
  reload: () => void
}

/**
 * One value for all dialogs, so no two can be open together.
 */
type OpenDialog = 'name' | 'who' | 'transfer' | 'leave' | 'delete'

export function WorkspaceSettingsPanel({ detail, act, go, reload }: Props) {
  const { workspace } = detail
  const { id, name, memberCount, photo, photoUrl, deleteAt } = workspace
  // An owner in their own workspace with `memberCount` 1 is `personal`; with 2 the same person is
  // `owner` and gains the ownership group.
  const role = shownRole(detail)
  const [dialog, setDialog] = useState<OpenDialog | null>(null)
  // The heading that takes this ref has `tabIndex` -1: code can focus it, but the Tab key passes
  // it by.
  const title = useCaughtFocus<HTMLHeadingElement>()
  const close = () => setDialog(null)
  const dialogProps = {
    detail,
    act,
    onClose: close,
    // Shared by all five dialogs. Without the reload, the page would go on showing the old name,
    // rule or owner until something else caused a read.
    onDone: () => {
      close()
      reload()
    },
  }

  // The banner is tested against null and not for truth, as `deleteAt` is a number. It appears for
  // every role, whereas the photo can be edited by managers only.
  return (
    <div className="workspace-page" data-test={`ws-settings-${role}`}>
      {deleteAt !== null && <DeletionBanner detail={detail} deleteAt={deleteAt} act={act} onKept={reload} />}
      <PhotoEditor
        target={{ kind: 'workspace', id }}
        name={name}
        photo={photo}
        photoUrl={photoUrl}
        size={64}
        editable={isManager(detail)}
        test="ws-photo"
        onChanged={reload}
      >
        <h1 ref={title} className="workspace-title" dir="auto" tabIndex={-1} data-test="ws-name">
          {name}
        </h1>
        <p className="workspace-line">
          {role === 'personal'
            ? t('workspace.members.onlyYou')
            : `${t('workspace.count.members', { count: memberCount })} · ${roleLabel(role)}`}
        </p>
      </PhotoEditor>
      <Rows detail={detail} go={go} open={setDialog} />
      {dialog === 'name' && <RenameWorkspaceDialog {...dialogProps} />}
      {dialog === 'who' && <WhoCanJoinDialog {...dialogProps} />}
      {dialog === 'transfer' && <TransferOwnershipDialog {...dialogProps} onInvite={() => go('invite')} />}
      {dialog === 'leave' && <LeaveDialog {...dialogProps} />}
      {dialog === 'delete' && <DeleteDialog {...dialogProps} />}
    </div>
  )
}

interface RowsProps extends Pick<Props, 'detail' | 'go'> {
  open: (dialog: OpenDialog) => void
}

/**
 * Lays out the rows by role. Owners get ownership, admins and members get their role and a way to
 * leave, and a person alone gets an invitation row and a closing sentence instead.
 */
function Rows({ detail, go, open }: RowsProps) {
  const { workspace } = detail
  const role = shownRole(detail)
  // False for a person alone, although their stored role is owner. They therefore see no rows for
  // join rule, transfer or deletion.
  const isOwner = role === 'owner'
  const isPersonal = role === 'personal'
  const choices = joinRuleChoices(joinDomain(detail))
  // The row uses the same wording as the dialog's choices. A rule that is not among them falls
  // back to the first label, the one for `invite_only`.
  const { label: whoCanJoin } = choices.find(({ rule }) => rule === workspace.joinRule) ?? choices[0]!
  // Placed in one of two groups: under the workspace for a person alone, under ownership for an
  // owner. Admins and members do not see it.
  const owner = <SettingRow title={t('workspace.role.owner')} value={<Owner detail={detail} />} />

  // Without `onPress` the name row has nothing to open, which is how members are kept from
  // renaming. The delete row disappears once a deletion date is set; from then on the banner
  // offers to keep the workspace.
  return (
    <>
      <SettingGroup>
        <SettingRow
          title={t('workspace.members.title')}
          value={isPersonal ? t('workspace.members.onlyYou') : membersLine(detail)}
          onPress={() => go('members')}
          test="ws-row-members"
        />
        {isPersonal && (
          <SettingRow
            title={t('workspace.settings.invitePeople')}
            value={t('workspace.settings.shareWorkspace')}
            onPress={() => go('invite')}
            test="ws-row-invite"
          />
        )}
      </SettingGroup>
      <SettingGroup heading={t('workspace.common.workspace')}>
        <SettingRow
          title={t('workspace.settings.name')}
          value={workspace.name}
          onPress={role === 'member' ? undefined : () => open('name')}
          test="ws-row-name"
        />
        {isPersonal && owner}
        {(isOwner || role === 'admin') && (
          <SettingRow
            title={t('workspace.settings.whoCanJoin')}
            value={whoCanJoin}
            onPress={() => open('who')}
            test="ws-row-who"
          />
        )}
      </SettingGroup>
      {isOwner && (
        <SettingGroup heading={t('workspace.settings.group.ownership')}>
          {owner}
          <SettingRow
            title={t('workspace.settings.transferOwnership')}
            onPress={() => open('transfer')}
            test="ws-row-transfer"
          />
          {workspace.deleteAt === null && (
            <SettingRow
              red
              title={t('workspace.settings.deleteWorkspace')}
              onPress={() => open('delete')}
              test="ws-row-delete"
            />
          )}
        </SettingGroup>
      )}
      {(role === 'admin' || role === 'member') && (
        <SettingGroup heading={t('workspace.settings.group.membership')}>
          <SettingRow title={t('workspace.settings.yourRole')} value={roleLabel(role)} />
          <SettingRow
            red
            title={t('workspace.settings.leaveWorkspace')}
            onPress={() => open('leave')}
            test="ws-row-leave"
          />
        </SettingGroup>
      )}
      {isPersonal && (
        <p className="workspace-closing" data-test="ws-personal-stays">
          {t('workspace.settings.personalStays')}
        </p>
      )}
    </>
  )
}

/**
 * `deleteAt` is passed separately because the caller has already ruled out null, which the type
 * inside `detail` still allows.
 */
interface BannerProps {
  detail: WorkspaceDetail
  deleteAt: number
  act: Act
  onKept: () => void
}

/**
 * Tells everyone when the workspace will be deleted, and gives owners and admins a button to
 * cancel that. On success `onKept` reads the workspace again, and the banner goes once `deleteAt`
 * comes back null. A refusal leaves it in place with the message below.
 */
function DeletionBanner({ detail, deleteAt, act, onKept }: BannerProps) {
  const { name } = detail.workspace
  const { busy, error, run } = useWorkspaceAction(act, onKept)
  return (
    <>
      <div className="workspace-banner" data-test="ws-delete-banner">
        <Icon name="warning" />
        <p>{t('workspace.settings.deleteBanner', { name, date: dayAt(deleteAt) })}</p>
        {isManager(detail) && (
          <Button small busy={busy} test="ws-keep" onClick={() => run({ op: 'deleteCancel' })}>
            {t('workspace.settings.keepWorkspace', { name })}
          </Button>
        )}
      </div>
      <DialogNote error={error} />
    </>
  )
}

/**
 * Shows the owner's avatar and name, with a tag if that is the person looking.
 */
function Owner({ detail: { members, me } }: { detail: WorkspaceDetail }) {
  const owner = members.find(({ role }) => role === 'owner')
  // The member list may hold no owner, in which case a general phrase stands in for the name.
  if (!owner) return t('workspace.role.theOwner')
  const name = memberDisplayName(owner)
  return (
    <>
      <Avatar size={20} {...owner} />
      {name}
      {owner.personId === me.personId && <YouTag />}
    </>
  )
}

export const YouTag = () => <span className="you-tag">{t('workspace.members.you')}</span>
