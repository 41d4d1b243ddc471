/*
 * Shows the members and open invitations of a workspace, filtered by a search query, with the
 * actions a manager may take. What is listed comes from detail; the panel doesn't edit it, but
 * sends operations through act and calls reload to get it anew. Role changes and invitation
 * actions go through the panel's own run, while inviting and removing happen in dialogs that are
 * given act directly. At most one of those dialogs is open at a time. Messages of success fade by
 * themselves.
 */
import './members-panel.css'
import { type ReactNode, useState } from 'react'
import { getLocale, t } from '../../../shared/i18n'
import type {
  Member,
  WorkspaceDetail,
  WorkspaceInvitation,
  WorkspaceOp,
} from '../../../shared/records/workspace'
import { filterBy } from '../../../shared/search'
import { Avatar } from '../../kit/avatar'
import { Button } from '../../kit/controls'
import { useCaughtFocus } from '../../kit/focus'
import { Icon } from '../../kit/icons'
import { LoadFailure } from '../../kit/loaded'
import { type Choose, MenuItem, MenuRule, MoreMenu } from '../../kit/menu'
import { SearchHighlight, SearchNoMatches } from '../../kit/search-field'
import { SettingGroup } from '../../kit/setting-rows'
import { shortDay } from '../../kit/times'
import { useFading } from '../../kit/use-fading'
import { DialogNote } from './dialog-note'
import { InviteDialog } from './invite-dialog'
import { TypeToConfirmDialog } from './type-to-confirm'
import type { Act } from './use-workspace'
import { useWorkspaceAction } from './use-workspace-action'
import {
  isManager,
  memberDisplayName,
  memberFirstName,
  membersLine,
  roleLabel,
  shownRole,
  sortMembers,
} from './workspace-detail'
import { YouTag } from './workspace-settings'

interface Props {
  detail: WorkspaceDetail
  act: Act
  reload: () => void
  query: string
  onClearQuery: () => void
  /** Starts with the dialog that invites people. */
  inviting: boolean
}

/**
 * Holds one dialog or none. For a removal it keeps the id and not the member, so that the dialog
 * works with the member as last loaded.
 */
type Open = { kind: 'invite' } | { kind: 'remove'; personId: string }

export function MembersPanel({ detail, act, reload, query, onClearQuery, inviting }: Props) {
  const { workspace, members, invited, me, readErrors } = detail
  const solo = shownRole(detail) === 'personal'
  const manager = isManager(detail)
  // inviting counts only at the first render, as the initial state; a later change of the prop
  // opens nothing.
  const [open, setOpen] = useState<Open | null>(inviting ? { kind: 'invite' } : null)
  // The count of sent invitations and the line about a single invitation are kept apart, so that
  // one doesn't replace the other.
  const [sent, setSent] = useFading<number>(FADES_AFTER_MS)
  const [note, setNote] = useFading<string>(FADES_AFTER_MS)
  const { error, run } = useWorkspaceAction(act, reload)
  const title = useCaughtFocus<HTMLHeadingElement>()
  const close = () => setOpen(null)

  // This is false without a removal, and undefined when a reload no longer lists the person. In
  // both cases no removal dialog is shown.
  const removed = open?.kind === 'remove' && members.find(({ personId }) => personId === open.personId)
  const people = sortMembers(filterBy(members, query, memberKey, (it) => [memberDisplayName(it), it.email]))
  const waiting = filterBy(
    invited,
    query,
    ({ email }) => `invite:${email}`,
    ({ email }) => [email],
  )

  // Needs a query and no hit in either list. With 0 people and 1 invitation found the sum is 1, so
  // the line about no matches stays away; with an empty query the lists are shown however short
  // they are.
  const isEmpty = query !== '' && people.length + waiting.length === 0

  /** Carries out what an invitation's menu offers, and says so. */
  async function onInvitation(operation: WorkspaceOp, done: string | null) {
    // Clears the last message first, so that it can't be taken for the outcome of this operation
    // while it runs or after it fails.
    setNote(null)
    const answer = await run(operation)
    // A null done leaves the line empty, which is how a cancelled invitation goes without a
    // message.
    if (answer.ok) setNote(done)
  }

  return (
    <div className="workspace-page" data-test={`ws-members-${solo ? 'solo' : manager ? 'team' : 'member'}`}>
      <header className="workspace-head">
        <div>
          <h1 ref={title} className="workspace-title" tabIndex={-1}>
            {t('workspace.members.title')}
          </h1>
          <p className="workspace-line" data-test="ws-members-line">
            {solo ? t('workspace.members.onlyYou') : membersLine(detail)}
          </p>
        </div>
        <div className="workspace-notes" role="status">
          {sent !== null && <Done test="ws-sent">{t('workspace.members.invitesSent', { count: sent })}</Done>}
          {note !== null && <Done test="ws-note">{note}</Done>}
        </div>
      </header>
      <DialogNote error={error} />
      {readErrors && <LoadFailure message={readErrors.invitations} onRetry={reload} />}

      {!isEmpty && (
        <SettingGroup heading={solo ? undefined : t('workspace.members.title')}>
          {people.map((member) => (
            <MemberRow
              key={member.personId}
              member={member}
              isMe={member.personId === me.personId}
              query={query}
              menu={
                manager &&
                !solo &&
                member.personId !== me.personId &&
                member.role !== 'owner' && (
                  <MemberMenu
                    member={member}
                    workspace={workspace.name}
                    onRole={(role) => run({ op: 'role', personId: member.personId, role })}
                    onRemove={() => setOpen({ kind: 'remove', personId: member.personId })}
                  />
                )
              }
            />
          ))}
          {solo && <SoloInvite onInvite={manager ? () => setOpen({ kind: 'invite' }) : undefined} />}
        </SettingGroup>
      )}
      {waiting.length > 0 && (
        <SettingGroup heading={t('workspace.members.group.invited')}>
          {waiting.map((invitation) => (
            <InvitationRow
              key={invitation.id}
              invitation={invitation}
              query={query}
              manager={manager}
              onAct={onInvitation}
            />
          ))}
        </SettingGroup>
      )}
      {isEmpty && (
        <SearchNoMatches
          what={insideSentence(t('workspace.members.title'))}
          query={query}
          onClear={onClearQuery}
        />
      )}

      {open?.kind === 'invite' && (
        <InviteDialog
          workspace={workspace.name}
          allowed={manager}
          send={(emails) => act({ op: 'invite', emails })}
          onSent={(emails, answer) => {
            // For three addresses, an answer with sent 2 shows 2, one without sent shows 3, and
            // one with sent 0 shows no message at all, since 0 becomes null.
            close()
            // Who is a member or invited already gets no other invitation.
            setSent((answer.sent ?? emails.length) || null)
            // The dialog is given act and not run, so the reload that run brings along has to be
            // called here.
            reload()
          }}
          onClose={close}
        />
      )}
      {removed && (
        <TypeToConfirmDialog
          title={t('workspace.members.remove.title', { name: memberDisplayName(removed) })}
          sentence={t('workspace.members.remove.say', {
            first: memberFirstName(removed),
            workspace: workspace.name,
          })}
          field={t('workspace.members.remove.field', { email: removed.email })}
          expected={[removed.email]}
          button={t('workspace.members.remove.button', { first: memberFirstName(removed) })}
          act={(confirm) => act({ op: 'remove', personId: removed.personId, confirm })}
          onClose={close}
          onDone={() => {
            close()
            reload()
          }}
        />
      )}
    </div>
  )
}

/**
 * Contains both texts that are searched, so the key changes when either does. The prefix keeps a
 * member apart from an invitation to the same email, whose key starts with invite.
 */
const memberKey = (member: Member) => `member:${member.email}:${memberDisplayName(member)}`

/**
 * Declared below its use, which works because it is read when the panel renders, after the whole
 * module has been evaluated.
 */
const FADES_AFTER_MS = 4000

const Done = ({ test, children }: { test: string; children: ReactNode }) => (
  <p className="workspace-note" data-test={test}>
    <Icon name="check" size={14} />
    {children}
  </p>
)

/**
 * Without onInvite, which the panel leaves out for someone who isn't a manager, the row keeps its
 * text but has no button.
 */
const SoloInvite = ({ onInvite }: { onInvite?: () => void }) => (
  <div className="person" data-test="ws-solo-invite">
    <span className="person-blank">
      <Icon name="people" />
    </span>
    <span className="person-name">
      <span>{t('workspace.members.solo.inviteSomeone')}</span>
      <small>{t('workspace.members.solo.sharedOnJoin')}</small>
    </span>
    {onInvite && (
      <Button small look="primary" test="ws-invite" onClick={onInvite}>
        {t('workspace.members.inviteButton')}
      </Button>
    )}
  </div>
)

interface MemberRowProps {
  member: Member
  isMe: boolean
  query: string
  menu: ReactNode
}

/**
 * The row decides nothing about permissions. For oneself, for the owner, in a solo workspace and
 * for a viewer who isn't a manager the panel passes false as menu, and the cell stays empty.
 */
function MemberRow({ member, isMe, query, menu }: MemberRowProps) {
  return (
    <div className="person" data-test={`ws-person-${member.email}`}>
      <Avatar size={32} {...member} />
      <span className="person-name">
        <span>
          <SearchHighlight text={memberDisplayName(member)} query={query} />
          {isMe && <YouTag />}
        </span>
        <small>
          <SearchHighlight text={member.email} query={query} />
        </small>
      </span>
      <span className="person-role">{roleLabel(member.role)}</span>
      <span className="person-menu">{menu}</span>
    </div>
  )
}

interface MemberMenuProps {
  member: Member
  workspace: string
  /**
   * Owner is no choice here: the menu switches between admin and member alone.
   */
  onRole: (role: 'admin' | 'member') => void
  onRemove: () => void
}

/**
 * Choosing the role that is already checked doesn't call onRole, so no needless operation or
 * reload follows. onRemove doesn't remove yet: in the panel it opens the dialog in which the email
 * has to be typed.
 */
function MemberMenu({ member, workspace, onRole, onRemove }: MemberMenuProps) {
  return (
    <MoreMenu
      label={t('workspace.members.memberMenuAria', { name: memberDisplayName(member) })}
      test={`ws-more-${member.email}`}
    >
      {(choose) => (
        <>
          {(['admin', 'member'] as const).map((role) => (
            <MenuItem
              key={role}
              checked={role === member.role}
              test={`ws-role-${role}`}
              onClick={choose(() => role !== member.role && onRole(role))}
            >
              {roleLabel(role)}
            </MenuItem>
          ))}
          <MenuRule />
          <MenuItem danger icon="close" test="ws-remove" onClick={choose(onRemove)}>
            {t('workspace.members.removeFrom', { name: workspace })}
          </MenuItem>
        </>
      )}
    </MoreMenu>
  )
}

interface InvitationRowProps {
  invitation: WorkspaceInvitation
  query: string
  manager: boolean
  onAct: (operation: WorkspaceOp, done: string | null) => void
}

function InvitationRow({ invitation, query, manager, onAct }: InvitationRowProps) {
  const { id: invitationId, email, invitedAt } = invitation
  // A function, because MoreMenu supplies choose, through which each click handler is passed. The
  // three operations name the invitation by its id, and the email serves only for the text.
  const actions = (choose: Choose) => (
    <>
      <MenuItem
        icon="mail"
        test="ws-resend"
        onClick={choose(() =>
          onAct({ op: 'resend', invitationId }, t('workspace.members.sentAgain', { email })),
        )}
      >
        {t('workspace.members.sendAgain')}
      </MenuItem>
      <MenuItem
        icon="link"
        test="ws-copylink"
        onClick={choose(() =>
          onAct({ op: 'copyLink', invitationId }, t('workspace.members.inviteLinkCopied')),
        )}
      >
        {t('workspace.members.copyInviteLink')}
      </MenuItem>
      <MenuRule />
      <MenuItem
        danger
        icon="close"
        test="ws-cancelinvite"
        onClick={choose(() => onAct({ op: 'cancelInvite', invitationId }, null))}
      >
        {t('workspace.members.cancelInvitation')}
      </MenuItem>
    </>
  )
  // An invitation carries no name that is used here, so the avatar gets null and the email
  // instead. The row is also shown to people who aren't managers, but without the menu.
  return (
    <div className="person" data-test={`ws-invited-${email}`}>
      <Avatar size={32} name={null} email={email} />
      <span className="person-name">
        <span>
          <SearchHighlight text={email} query={query} />
        </span>
        <small>{t('workspace.members.invitedOn', { date: shortDay(invitedAt) })}</small>
      </span>
      <span className="person-menu">
        {manager && (
          <MoreMenu label={t('workspace.members.invitationMenuAria')} test={`ws-more-${email}`}>
            {actions}
          </MoreMenu>
        )}
      </span>
    </div>
  )
}

/** German nouns keep their capital wherever they stand. */
const insideSentence = (noun: string) => (getLocale() === 'de' ? noun : noun.toLocaleLowerCase())
