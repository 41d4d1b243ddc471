import { localeTag, t } from '../../../shared/i18n'
import type { Member, WorkspaceDetail } from '../../../shared/records/workspace'
import { clockTime, shortDay } from '../../kit/times'

/** The service refuses a longer one. */
export const LONGEST_WORKSPACE_NAME = 80

type Role = WorkspaceDetail['workspace']['role']
type JoinRule = WorkspaceDetail['workspace']['joinRule']

/** A person alone in their own workspace sees it as theirs, not as a team. */
export function shownRole({ own, workspace }: Pick<WorkspaceDetail, 'own' | 'workspace'>): Role | 'personal' {
  const isAlone = own && workspace.memberCount === 1 && workspace.role === 'owner'
  return isAlone ? 'personal' : workspace.role
}

export const isManager = ({ workspace }: WorkspaceDetail): boolean => workspace.role !== 'member'

export const roleLabel = (role: Role): string => t(`workspace.role.${role}`)

export const memberDisplayName = ({ name, email }: Pick<Member, 'name' | 'email'>): string =>
  name || email.split('@')[0]!

export const memberFirstName = (member: Pick<Member, 'name' | 'email'>): string =>
  memberDisplayName(member).split(' ')[0]!

export function membersLine({ workspace, invited }: WorkspaceDetail): string {
  const members = t('workspace.count.members', { count: workspace.memberCount })
  return invited.length
    ? t('workspace.members.lineWithInvited', { members, invited: invited.length })
    : members
}

/** Who may join, in words that name the e-mail domain where it is known. */
export function joinRuleChoices(domain: string | null): Array<{ rule: JoinRule; label: string }> {
  return [
    { rule: 'invite_only', label: t('workspace.joinRule.inviteOnly') },
    {
      rule: 'ask',
      label: domain ? t('workspace.joinRule.askDomain', { domain }) : t('workspace.joinRule.askNoDomain'),
    },
    {
      rule: 'auto',
      label: domain ? t('workspace.joinRule.autoDomain', { domain }) : t('workspace.joinRule.autoNoDomain'),
    },
  ]
}

/** The workspace's own domain, else the one that it would get from the person. */
export const joinDomain = ({ workspace, me }: WorkspaceDetail): string | null =>
  workspace.domain ?? me.email.split('@')[1] ?? null

/** "Mar 4 at 10:30 AM". */
export const dayAt = (time: number): string =>
  t('workspace.date.dayAt', { date: shortDay(time), time: clockTime(time) })

const RANKS: Record<Role, number> = { owner: 0, admin: 1, member: 2 }

/** The owner first, then by rank and name. */
export function sortMembers(members: readonly Member[]): Member[] {
  const { compare } = new Intl.Collator(localeTag())
  return [...members].sort(
    (a, b) => RANKS[a.role] - RANKS[b.role] || compare(memberDisplayName(a), memberDisplayName(b)),
  )
}
