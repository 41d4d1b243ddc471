import * as z from 'zod'
import { Device, Person, photoFields } from './account'
import { changesSomething, count, email, id, record, text, time, trimmed, url } from './values'

export const Role = z.enum(['owner', 'admin', 'member'])
export type Role = z.infer<typeof Role>

/** Who may join: invited people, people of the workspace's e-mail domain who ask, or all of them. */
export const JoinRule = z.enum(['invite_only', 'ask', 'auto'])
export type JoinRule = z.infer<typeof JoinRule>

export const InvitationStatus = z.enum(['pending', 'accepted', 'declined', 'cancelled', 'expired'])
export type InvitationStatus = z.infer<typeof InvitationStatus>

const workspaceName = trimmed(1, 80)
const memberCount = z.int().min(1)
/** The moment at which a workspace that waits to be deleted goes. */
const deleteAt = time.nullable()

/** A row of the workspace switcher. */
export const WorkspaceSummary = record(() => ({
  id,
  name: z.string(),
  /** The caller's own. */
  role: Role,
  memberCount,
  deleteAt,
  ...photoFields,
}))
export type WorkspaceSummary = z.infer<typeof WorkspaceSummary>

export const Workspace = record(() => ({
  id,
  name: z.string(),
  role: Role,
  ownerId: id,
  memberCount,
  /** People invited who have not joined yet. */
  invitedCount: count,
  joinRule: JoinRule,
  /** The e-mail domain that the join rule applies to. */
  domain: z.string().nullable(),
  deleteAt,
  createdAt: time,
  /** False: the owner keeps every member's dictations here out of training. */
  helpImprove: z.boolean().optional(),
  ...photoFields,
}))
export type Workspace = z.infer<typeof Workspace>

export const WorkspaceList = record(() => ({ workspaces: z.array(WorkspaceSummary) }))
export type WorkspaceList = z.infer<typeof WorkspaceList>

/** `claimDomain` lets colleagues at the creator's work domain ask to join from the start. */
export const CreateWorkspace = record(() => ({ name: workspaceName, claimDomain: z.boolean().optional() }))
export type CreateWorkspace = z.infer<typeof CreateWorkspace>

const domain = z
  .string()
  .toLowerCase()
  .regex(/^[a-z0-9-]+(\.[a-z0-9-]+)+$/)

export const UpdateWorkspace = record(() => ({
  name: workspaceName.optional(),
  joinRule: JoinRule.optional(),
  domain: domain.nullish(),
  helpImprove: z.boolean().optional(),
})).refine(changesSomething, 'Nothing to change')
export type UpdateWorkspace = z.infer<typeof UpdateWorkspace>

/** Ownership is handed over with `TransferOwnership` alone. */
export const ChangeRole = record(() => ({ role: Role.exclude(['owner']) }))
export type ChangeRole = z.infer<typeof ChangeRole>

/** What the person typed to confirm: a member's e-mail address, or the workspace's name. */
export const Confirm = record(() => ({ confirm: text(1, 254) }))
export type Confirm = z.infer<typeof Confirm>

export const TransferOwnership = record(() => ({ personId: id }))
export type TransferOwnership = z.infer<typeof TransferOwnership>

export const Deletion = record(() => ({ deleteAt: time }))
export type Deletion = z.infer<typeof Deletion>

export const Member = record(() => ({
  personId: id,
  name: z.string().nullable(),
  email,
  role: Role,
  joinedAt: time,
  ...photoFields,
}))
export type Member = z.infer<typeof Member>

/** Mailed to one address, or a link that anyone who holds it may use. */
const invitationKind = z.enum(['email', 'link'])

export const PendingInvitation = record(() => ({
  id,
  /** Null for a link. */
  email: email.nullable(),
  kind: invitationKind,
  invitedAt: time,
  expiresAt: time,
}))
export type PendingInvitation = z.infer<typeof PendingInvitation>

export const Members = record(() => ({ members: z.array(Member), invitations: z.array(PendingInvitation) }))
export type Members = z.infer<typeof Members>

export const InvitationCreated = PendingInvitation.extend({ url, token: z.string() })
export type InvitationCreated = z.infer<typeof InvitationCreated>

export const InvitationsCreated = record(() => ({
  invitations: z.array(InvitationCreated),
  skipped: z.array(
    z.object({
      email,
      reason: z.enum(['already_member', 'already_invited', 'duplicate', 'declined']),
    }),
  ),
}))
export type InvitationsCreated = z.infer<typeof InvitationsCreated>

export const InvitationList = record(() => ({ invitations: z.array(InvitationCreated) }))
export type InvitationList = z.infer<typeof InvitationList>

export const CreateInvitations = record(() => ({ emails: z.array(email).min(1).max(50) }))
export type CreateInvitations = z.infer<typeof CreateInvitations>

/** What an invitation shows before anyone signs in. */
export const InvitationPreview = record(() => ({
  id,
  workspaceId: id,
  workspaceName: z.string(),
  inviterName: z.string().nullable(),
  memberCount,
  status: InvitationStatus,
  kind: invitationKind,
  /** Only for a caller who is signed in. */
  alreadyMember: z.boolean().optional(),
  sentTo: email.nullish(),
  /** Only for an e-mail invitation that has ended: a link may be in anyone's hands. */
  inviterEmail: email.optional(),
  workspacePhotoUrl: url.nullish(),
  inviterPhotoUrl: url.nullish(),
}))
export type InvitationPreview = z.infer<typeof InvitationPreview>

/** Names who was asked for a new invitation. */
export const NewInvitationRequested = record(() => ({ inviterName: z.string().nullable() }))
export type NewInvitationRequested = z.infer<typeof NewInvitationRequested>

/** A workspace that the caller's e-mail domain may join, or ask to join. */
export const DomainWorkspace = record(() => ({
  id,
  name: z.string(),
  memberCount,
  joinRule: JoinRule.exclude(['invite_only']),
  requested: z.boolean(),
  approverName: z.string().nullish(),
  ...photoFields,
}))
export type DomainWorkspace = z.infer<typeof DomainWorkspace>

export const JoinResult = record(() => ({
  status: z.enum(['joined', 'requested']),
  workspace: WorkspaceSummary.optional(),
}))
export type JoinResult = z.infer<typeof JoinResult>

export const JoinRequest = record(() => ({
  id,
  personId: id,
  name: z.string().nullable(),
  email,
  createdAt: time,
  ...photoFields,
}))
export type JoinRequest = z.infer<typeof JoinRequest>

export const JoinRequests = record(() => ({ requests: z.array(JoinRequest) }))
export type JoinRequests = z.infer<typeof JoinRequests>

/** The one suggestion about teams on Home: join the team of the work domain, start one, or let people in. */
export const TeamNudge = record(() => ({
  moment: z.enum(['join', 'start', 'grow']),
  domain: z.string(),
  /** The name that a new team starts with. */
  teamName: z.string(),
  /** People at the domain who use Ravvel and are not in the workspace. */
  colleagues: count,
  workspace: z
    .object({
      id,
      name: z.string(),
      memberCount,
      joinRule: JoinRule,
      requested: z.boolean(),
      /** Requests to join that nobody has answered. */
      waiting: count.default(0),
    })
    .nullable(),
}))
export type TeamNudge = z.infer<typeof TeamNudge>

/** The whole account as a signed-in device sees it. */
export const Me = record(() => ({
  person: Person,
  deviceId: id,
  devices: z.array(Device),
  workspaces: z.array(WorkspaceSummary),
  /** E-mail invitations that wait for this person. */
  invitations: z.array(InvitationPreview.extend({ token: z.string() })),
  domainWorkspaces: z.array(DomainWorkspace),
  teamNudge: TeamNudge.nullish(),
}))
export type Me = z.infer<typeof Me>
