/*
 * Reads workspaces, carries out what a person does to them, and handles invitations from the side
 * of whoever received one. Public methods turn failures of the service into an answer with a
 * sentence for the page instead of throwing. `act` hands an operation to `carryOut`, which treats
 * the ones with several steps itself and leaves the single calls to `requestFor`. Calls made as
 * the signed-in person go through `authed`; looking at an invitation or asking for a new one goes
 * through `callService`, so it works without a session. The class keeps no state besides its
 * dependencies.
 */
import { AccountFailure } from '@ravvel/contract/errors'
import {
  type InvitationCreated,
  InvitationList,
  InvitationPreview,
  JoinResult,
  type JoinRule,
  Members,
  NewInvitationRequested,
  type UpdateWorkspace,
  Workspace,
} from '@ravvel/contract/workspaces'
import { t } from '../../shared/i18n'
import type { Result } from '../../shared/records/result'
import type {
  InvitationCard,
  JoinAnswer,
  WorkspaceDetail,
  WorkspaceLoad,
  WorkspaceOp,
  WorkspaceOpAnswer,
} from '../../shared/records/workspace'
import { messageOf } from '../message-of'
import type { ServicePlace } from '../service/client'
import { callService, type Method, recordIn, servicePath } from './call'
import { acceptInvitation, invitePeople } from './invitations'
import { refusal, sentenceFor } from './sentences'
import type { PersonInfo, SessionKeeper } from './session-keeper'
import { photoOf } from './view'
import { readSentence, workspaceLoadError, wsSentence } from './workspace-sentences'

export interface WorkspaceClientDeps extends ServicePlace {
  authed: SessionKeeper['authed']
  me(): PersonInfo | null
  /** The name of the person's own workspace. */
  ownName(): string | null
  /** The person's token alone, or nothing: anybody may look at an invitation. */
  headers(): Promise<Record<string, string>>
  /** Reads the account again. */
  refresh(): Promise<void>
  /**
   * Told only once the service has accepted the leave, and before the account is refreshed.
   */
  leftWorkspace(id: string): void
  /** Goes to the person's own workspace first; answers what undoes it. */
  beginLeave(id: string): () => void
  copy(text: string): void
  log(line: string): void
}

/** A new team isn't an operation of the workspace that is open. */
type PageOperation = Exclude<WorkspaceOp, { op: 'startTeam' }>
/**
 * What is left out here needs more than one step or has an answer that matters. `requestFor` must
 * have a case for each operation that remains.
 */
type PlainOperation = Exclude<PageOperation, { op: 'joinRule' | 'leave' | 'invite' | 'copyLink' }>

/** These change what the account says of the person's workspaces. */
const CHANGES_ACCOUNT = ['rename', 'remove', 'leave', 'transfer', 'deleteSchedule', 'deleteCancel', 'invite']

/** The workspace screens and the invitation cards, as the service answers them. */
export class WorkspaceClient {
  constructor(private readonly deps: WorkspaceClientDeps) {}

  async load(id: string): Promise<WorkspaceLoad> {
    // Kept to compare with later: somebody else may be signed in by the time the reads are done.
    const me = this.deps.me()
    if (!me) return { ok: false, message: t('workspace.load.signInRequired') }
    try {
      const detail = await this.read(id, me)
      // If Ada's read ends after Ben has signed in, the detail describes Ada's role and
      // membership, so it is dropped and the general load error is answered.
      const isSamePerson = this.deps.me()?.personId === me.personId
      return isSamePerson ? { ok: true, detail } : { ok: false, message: workspaceLoadError() }
    } catch (error) {
      return { ok: false, message: readSentence(error, workspaceLoadError()) }
    }
  }

  async act(id: string, operation: PageOperation): Promise<WorkspaceOpAnswer> {
    const { op } = operation
    try {
      // Gives only the extra fields of the answer: `{ sent: 6 }` becomes `{ ok: true, sent: 6 }`,
      // and an empty object plain `{ ok: true }`.
      const answer = await this.carryOut(id, operation)
      // Awaited, so the account is up to date when the page gets its answer. Operations such as
      // `role`, `joinRule` or `resend` skip this.
      if (CHANGES_ACCOUNT.includes(op)) await this.deps.refresh()
      return { ok: true, ...answer }
    } catch (error) {
      this.deps.log(`workspace ${op} refused: ${messageOf(error)}`)
      return refusal(error, wsSentence(error, op))
    }
  }

  /** The card of an invitation; one that can't be read counts as ended. */
  async preview(token: string): Promise<InvitationCard> {
    try {
      const path = servicePath`/v1/invitations/${token}`
      const headers = await this.deps.headers()
      const answer = await callService(this.deps, 'GET', path, { headers })
      const preview = recordIn(InvitationPreview, answer)
      if (preview.status === 'pending') {
        // The page needs to know whether the person can accept at once or has to sign in first.
        return { kind: 'invite', token, preview, signedIn: this.deps.me() !== null }
      }
      // An ended invitation shows only who invited to what; the rest of the preview isn't passed
      // on.
      const { workspaceName, inviterName, workspacePhotoUrl, inviterPhotoUrl } = preview
      return { kind: 'ended', token, workspaceName, inviterName, workspacePhotoUrl, inviterPhotoUrl }
    } catch (error) {
      this.deps.log(`invitation preview failed: ${messageOf(error)}`)
      const workspaceName = t('workspace.join.fallbackWorkspaceName')
      return { kind: 'ended', token, workspaceName, inviterName: null }
    }
  }

  /** Asks whoever sent an invitation that has ended for a new one. */
  async requestNew(token: string): Promise<{ ok: boolean; message: string }> {
    try {
      const path = servicePath`/v1/invitations/${token}/request-new`
      const headers = await this.deps.headers()
      const answer = await callService(this.deps, 'POST', path, { headers, body: {} })
      // Parsed leniently, because the request has already gone through: an unreadable answer costs
      // only the inviter's name in the sentence, not the success.
      const name = NewInvitationRequested.safeParse(answer).data?.inviterName
      const message = name ? t('workspace.join.askedNamed', { name }) : t('workspace.join.askedUnknown')
      return { ok: true, message }
    } catch (error) {
      return { ok: false, message: askSentence(error) }
    }
  }

  accept(token: string): Promise<JoinAnswer> {
    return this.join(async () => {
      const accepted = await acceptInvitation(this.deps.authed, token)
      // A join that has to be approved first has no workspace to open, so no id is given.
      if (accepted.status === 'requested') return { status: 'requested' }
      return { status: 'joined', workspaceId: accepted.workspace.id }
    })
  }

  joinDomain(id: string): Promise<JoinAnswer> {
    return this.join(async () => {
      const answer = await this.deps.authed('POST', servicePath`/v1/workspaces/${id}/join`)
      return { status: recordIn(JoinResult, answer).status }
    })
  }

  async removeDevice(id: string): Promise<Result> {
    try {
      await this.deps.authed('DELETE', servicePath`/v1/devices/${id}`)
      // The list of devices comes with the account, so it has to be read again to lose the removed
      // one.
      await this.deps.refresh()
      return { ok: true }
    } catch (error) {
      return { ok: false, message: sentenceFor(error) }
    }
  }

  /**
   * Shared by both ways of joining. The account is read again for "requested" as well as for
   * "joined", and before the answer, so the page finds the new state in place.
   */
  private async join(
    call: () => Promise<{ status: 'joined' | 'requested'; workspaceId?: string }>,
  ): Promise<JoinAnswer> {
    try {
      const joined = await call()
      await this.deps.refresh()
      return { ok: true, ...joined }
    } catch (error) {
      return refusal(error, wsSentence(error))
    }
  }

  private async read(id: string, me: PersonInfo): Promise<WorkspaceDetail> {
    const { authed } = this.deps
    const path = servicePath`/v1/workspaces/${id}`
    // Read before the rest, since the role in it decides whether the invitation links are asked
    // for.
    const workspace = recordIn(Workspace, await authed('GET', path))
    if (workspace.id !== id) throw new Error('the service answered another workspace')

    const isManager = workspace.role !== 'member'
    // `readLinks` turns its failure into a sentence, so only a failed read of the members makes
    // the whole load fail.
    const [people, { links, error }] = await Promise.all([
      authed('GET', `${path}/members`).then((answer) => recordIn(Members, answer)),
      this.readLinks(path, isManager),
    ])
    const { personId, email, name } = me
    return {
      workspace: { ...workspace, ...photoOf(workspace) },
      own: id === me.ownWorkspaceId,
      me: { personId, email, name },
      members: people.members.map((member) => ({ ...member, ...photoOf(member) })),
      invited: people.invitations.flatMap(({ email, kind, ...invitation }) => {
        // Invitations of another kind, or without an address, have no row in this list.
        if (kind !== 'email' || !email) return []
        // The members' answer lists invitations without their links; the two are matched by id.
        // One without a match is still shown, just without `url` and `token`.
        const link = links.find((it) => it.id === invitation.id)
        return { ...invitation, kind, email, ...(link && { url: link.url, token: link.token }) }
      }),
      ...(error && { readErrors: { invitations: error } }),
      ownName: this.deps.ownName(),
    }
  }

  /** The page goes without the links when they can't be read. */
  private async readLinks(
    path: string,
    isManager: boolean,
  ): Promise<{ links: InvitationCreated[]; error?: string }> {
    // For a plain member this is no error, so the page gets no `readErrors`.
    if (!isManager) return { links: [] }
    try {
      const answer = await this.deps.authed('GET', `${path}/invitations`)
      return { links: recordIn(InvitationList, answer).invitations }
    } catch (error) {
      return { links: [], error: readSentence(error, t('workspace.load.invitationsError')) }
    }
  }

  private async carryOut(id: string, operation: PageOperation): Promise<{ sent?: number; url?: string }> {
    // Taken off `deps` and called without it, so neither function may rely on `this`.
    const { authed, leftWorkspace } = this.deps
    switch (operation.op) {
      case 'joinRule':
        // The argument is worked out first, so the read inside `joinRule` is done before the PATCH
        // goes out.
        await authed('PATCH', servicePath`/v1/workspaces/${id}`, await this.joinRule(id, operation.rule))
        return {}
      case 'leave':
        await this.leave(id, operation.confirm)
        // Skipped when the leave is refused, because the error passes it by on its way to `act`.
        leftWorkspace(id)
        return {}
      case 'invite':
        return { sent: await invitePeople(authed, id, operation.emails) }
      case 'copyLink':
        return { url: await this.copyLink(id, operation.invitationId) }
      default:
        await authed(...requestFor(id, operation))
        return {}
    }
  }

  /** Opened to a domain for the first time, a workspace takes that of the person; it keeps the one that it has. */
  private async joinRule(id: string, joinRule: JoinRule): Promise<UpdateWorkspace> {
    // A closed workspace needs no domain, which saves the read.
    if (joinRule === 'invite_only') return { joinRule }
    const workspace = recordIn(Workspace, await this.deps.authed('GET', servicePath`/v1/workspaces/${id}`))
    if (workspace.domain) return { joinRule }
    return { joinRule, domain: this.deps.me()?.email.split('@')[1] ?? null }
  }

  /** The pages are in the person's own workspace before the other one closes. */
  private async leave(id: string, confirm: string): Promise<void> {
    // Has to come before the call, and its undo must be kept for a refusal.
    const stay = this.deps.beginLeave(id)
    try {
      await this.deps.authed('POST', servicePath`/v1/workspaces/${id}/leave`, { confirm })
    } catch (error) {
      // Puts the pages back first, then lets `act` turn the same error into the refusal.
      stay()
      throw error
    }
  }

  private async copyLink(id: string, invitationId: string): Promise<string> {
    // Read afresh instead of relying on the page, whose list may hold an invitation that has ended
    // since.
    const answer = await this.deps.authed('GET', servicePath`/v1/workspaces/${id}/invitations`)
    const invitation = recordIn(InvitationList, answer).invitations.find((it) => it.id === invitationId)
    // Raised in the form of a service error, so `act` words it like any other refusal, and nothing
    // is copied.
    if (!invitation) throw new AccountFailure(404, 'gone', 'The invitation has ended', 'invitation_expired')
    this.deps.copy(invitation.url)
    return invitation.url
  }
}

/** The operations that are a single call, whose answer nobody reads. */
function requestFor(id: string, operation: PlainOperation): [Method, string, object?] {
  const workspace = servicePath`/v1/workspaces/${id}`
  switch (operation.op) {
    case 'rename':
      // Spaces around the name are dropped: " Studio " is sent as "Studio".
      return ['PATCH', workspace, { name: operation.name.trim() }]
    case 'role':
      return ['PATCH', workspace + servicePath`/members/${operation.personId}`, { role: operation.role }]
    case 'remove': {
      const { personId, confirm } = operation
      // The confirmation travels in the body, even though this is a DELETE.
      return ['DELETE', workspace + servicePath`/members/${personId}`, { confirm }]
    }
    case 'transfer':
      return ['POST', `${workspace}/transfer`, { personId: operation.personId }]
    case 'deleteSchedule':
      return ['POST', `${workspace}/deletion`, { confirm: operation.confirm }]
    case 'deleteCancel':
      // The same path as for scheduling; the method alone tells calling off from asking.
      return ['DELETE', `${workspace}/deletion`]
    case 'resend':
      // Without a third element the call is made with no body.
      return ['POST', workspace + servicePath`/invitations/${operation.invitationId}/resend`]
    case 'cancelInvite':
      return ['DELETE', workspace + servicePath`/invitations/${operation.invitationId}`]
  }
}

function askSentence(error: unknown): string {
  // What was thrown may be any error, so both fields can be absent; it then ends at the general
  // sentence.
  const { reason, status } = error as Partial<AccountFailure>
  if (reason === 'already_asked') return t('workspace.join.alreadyAsked')
  if (reason === 'invitation_pending') return t('workspace.join.stillPending')
  // Reasons are looked at before the status, so 401 decides only when neither of the two above
  // applies.
  return status === 401 ? t('workspace.join.signInToAsk') : wsSentence(error)
}
