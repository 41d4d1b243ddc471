/*
 * Draws the current workspace as a button and, with it, a menu of the joined workspaces, the
 * invitations and the domain's workspaces, followed by entries for settings, inviting and
 * creating. All of the data comes from the `account` prop; the only state kept here is whether the
 * menu is open. Each entry's handler goes through the `choose` that the menu hands to its
 * children. Picking another joined workspace calls the bridge directly, while everything else is
 * handed to the parent's callbacks, so joining and creating go on outside this component.
 */
import './workspace-switcher.css'
import { type ReactNode, useRef, useState } from 'react'
import { t } from '../../../shared/i18n'
import type { AccountView, DomainWorkspace, Photo } from '../../../shared/records/account'
import { ravvel } from '../../kit/bridge'
import { Icon } from '../../kit/icons'
import { ChoiceMenu, MenuItem, MenuRule } from '../../kit/menu'
import type { WorkspaceStep } from './workspace-dialogs'
import { memberCountText, WorkspaceTile } from './workspace-tile'

interface Props {
  account: AccountView
  /** The page about the workspace shows. */
  on: boolean
  onSettings: () => void
  onInvite: () => void
  /**
   * Gets the whole workspace, also when a request to join is already pending, because such an
   * entry stays pressable.
   */
  onJoinDomain: (workspace: DomainWorkspace) => void
  /**
   * Gets `join` with the invitation's token, names and member count, or `new` without any data.
   */
  onStep: (step: WorkspaceStep) => void
}

/** The current workspace at the top of the sidebar, and the menu of all that concerns workspaces. */
export function WorkspaceSwitcher(props: Props) {
  const { account, on, onSettings, onInvite, onJoinDomain, onStep } = props
  const { workspace, workspaces, invitations, domainWorkspaces } = account
  const [open, setOpen] = useState(false)
  const trigger = useRef<HTMLButtonElement>(null)
  // Without a current workspace the personal label stands in, and the tile then gets the name
  // alone, with no photo.
  const name = workspace?.name ?? t('shell.workspace.personal')
  // Ids of the workspaces the person belongs to. A domain workspace can also be among these;
  // without the filter below it would be listed twice, once as joined and once with an action to
  // join.
  const joined = new Set(workspaces.map(({ id }) => id))

  // The row counts as on while the menu is open or the workspace page shows. `|| undefined` leaves
  // the attribute out altogether, whereas `false` would be written as `data-on="false"` and still
  // match a plain `[data-on]` selector.
  return (
    <>
      <button
        ref={trigger}
        type="button"
        className="nav-row"
        data-on={open || on || undefined}
        aria-haspopup="menu"
        aria-expanded={open}
        data-test="ws"
        onClick={() => setOpen(!open)}
      >
        <WorkspaceTile name={name} photo={workspace?.photo} photoUrl={workspace?.photoUrl} />
        <span className="nav-label">{name}</span>
        <Icon name="chevronDown" />
      </button>
      <ChoiceMenu
        modal
        open={open}
        trigger={trigger}
        label={t('workspace.common.workspace')}
        onClose={() => setOpen(false)}
      >
        {(choose) => (
          <>
            {workspaces.map((it) => (
              <WorkspaceItem
                key={it.id}
                {...it}
                line={memberCountText(it.memberCount)}
                current={it.id === workspace?.id}
                test={`ws-item-${it.name}`}
                onClick={choose(() => {
                  // Pressing the current workspace sends nothing. A failed pick is swallowed
                  // without a message, and nothing is switched ahead of time: the name and the
                  // check mark change only when a new `account` arrives.
                  if (it.id !== workspace?.id) ravvel.workspace.pick(it.id).catch(() => {})
                })}
              />
            ))}
            {invitations.map(({ token, workspaceName, inviterName, memberCount, workspacePhotoUrl }) => (
              <WorkspaceItem
                key={token}
                name={workspaceName}
                photo={null}
                photoUrl={workspacePhotoUrl}
                line={
                  inviterName
                    ? t('shell.switcher.invitedBy', { name: inviterName })
                    : t('shell.switcher.invited')
                }
                action={t('shell.switcher.join')}
                test={`ws-invite-${workspaceName}`}
                onClick={choose(() =>
                  onStep({
                    kind: 'join',
                    token,
                    name: workspaceName,
                    inviter: inviterName,
                    members: memberCount,
                  }),
                )}
              />
            ))}
            {domainWorkspaces
              .filter(({ id }) => !joined.has(id))
              .map((it) => (
                <WorkspaceItem
                  key={it.id}
                  {...it}
                  line={t('library.members.count', { count: it.memberCount })}
                  action={t(domainAction(it))}
                  test={`ws-domain-${it.name}`}
                  onClick={choose(() => onJoinDomain(it))}
                />
              ))}
            <MenuRule />
            <MenuItem icon="settings" test="ws-settings" onClick={choose(onSettings)}>
              {t('shell.workspace.settings')}
            </MenuItem>
            <MenuItem icon="people" test="ws-invite" onClick={choose(onInvite)}>
              {t('shell.switcher.invitePeople')}
            </MenuItem>
            <MenuRule />
            <MenuItem icon="plus" test="ws-new" onClick={choose(() => onStep({ kind: 'new' }))}>
              {t('shell.switcher.newWorkspace')}
            </MenuItem>
          </>
        )}
      </ChoiceMenu>
    </>
  )
}

/**
 * Returns a message key that the caller translates. A pending request comes before the join rule,
 * so `requested` with the rule `ask` gives `asked`, not `ask`. A rule other than `ask` reads as
 * joining outright.
 */
function domainAction({ requested, joinRule }: DomainWorkspace) {
  if (requested) return 'shell.switcher.asked'
  return joinRule === 'ask' ? 'shell.switcher.ask' : 'shell.switcher.join'
}

interface ItemProps extends Photo {
  name: string
  line: string
  current?: boolean
  /** What a press does to a workspace that isn't the person's yet. */
  action?: string
  test: string
  onClick: () => void
}

/**
 * One row in two forms. With an `action` it is a plain `menuitem` that ends in the action's text;
 * without one it is a `menuitemradio` whose `aria-checked` follows `current`, since one of the
 * joined workspaces is chosen at a time. The `tabIndex` of -1 keeps it out of the Tab order, so
 * code has to move the focus to it.
 */
function WorkspaceItem({
  name,
  photo,
  photoUrl,
  line,
  current,
  action,
  test,
  onClick,
}: ItemProps): ReactNode {
  return (
    <button
      type="button"
      className="menu-item workspace-item"
      {...(action ? { role: 'menuitem' } : { role: 'menuitemradio', 'aria-checked': Boolean(current) })}
      tabIndex={-1}
      data-test={test}
      onClick={onClick}
    >
      <WorkspaceTile size={24} name={name} photo={photo} photoUrl={photoUrl} />
      <span className="workspace-item-text">
        <span>{name}</span>
        <small>{line}</small>
      </span>
      {current && <Icon name="check" />}
      {action && <span className="workspace-item-action">{action}</span>}
    </button>
  )
}
