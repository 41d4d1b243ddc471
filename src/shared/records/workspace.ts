import type {
  InvitationPreview,
  JoinRule,
  PendingInvitation as ServiceInvitation,
  Member as ServiceMember,
  Workspace as ServiceWorkspace,
} from '@ravvel/contract/workspaces'
import type { Photo } from './account'
import type { Refusal, Result } from './result'

/** What the workspace screens may ask for. `confirm` is what the person typed: an address, or the workspace's name. */
export type WorkspaceOp =
  | { op: 'startTeam'; name: string }
  | { op: 'rename'; name: string }
  | { op: 'joinRule'; rule: JoinRule }
  | { op: 'role'; personId: string; role: 'admin' | 'member' }
  | { op: 'remove'; personId: string; confirm: string }
  | { op: 'leave'; confirm: string }
  | { op: 'transfer'; personId: string }
  | { op: 'deleteSchedule'; confirm: string }
  | { op: 'deleteCancel' }
  | { op: 'invite'; emails: string[] }
  | { op: 'resend' | 'cancelInvite'; invitationId: string }
  | { op: 'copyLink'; invitationId: string }

/** `sent`: the invitations that "invite" made; `url`: the link that "copyLink" put on the clipboard. */
export type WorkspaceOpAnswer = { ok: true; sent?: number; url?: string } | (Refusal & { reason?: string })

type WithPhoto<T> = Omit<T, keyof Photo> & Photo

type Workspace = WithPhoto<ServiceWorkspace>
export type Member = WithPhoto<ServiceMember>

/** An invitation by e-mail that nobody has answered; only owners and admins see its link. */
export type WorkspaceInvitation = Omit<ServiceInvitation, 'email'> & {
  email: string
  url?: string
  token?: string
}

export interface WorkspaceDetail {
  workspace: Workspace
  /** It is the person's own. */
  own: boolean
  me: { personId: string; email: string; name: string | null }
  members: Member[]
  invited: WorkspaceInvitation[]
  /** Sentences for what could not be read, beside the rest. */
  readErrors?: { invitations: string }
  /** The name of the person's own workspace. */
  ownName: string | null
}

export type WorkspaceLoad = Result<{ detail: WorkspaceDetail }>

/** An invitation that can be accepted, or one that has ended. */
export type InvitationCard =
  | { kind: 'invite'; token: string; preview: InvitationPreview; signedIn: boolean }
  | {
      kind: 'ended'
      token: string
      workspaceName: string
      inviterName: string | null
      workspacePhotoUrl?: string | null
      inviterPhotoUrl?: string | null
    }

/** A workspace that the person may join because of their e-mail domain. */
export interface DomainCard extends Photo {
  kind: 'domain'
  id: string
  name: string
  memberCount: number
  rule: 'ask' | 'auto'
  /** The person asked already. */
  requested: boolean
  approverName: string | null
  domain: string | null
}

/** The card that invites a person into a workspace. */
export type JoinCard = InvitationCard | DomainCard

/** "requested": an administrator decides first. */
export type JoinAnswer =
  { ok: true; workspaceId?: string; status: 'joined' | 'requested' } | (Refusal & { reason?: string })
