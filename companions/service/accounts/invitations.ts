/*
 * Invites people to a workspace by address and follows each invitation until it is accepted,
 * cancelled or out of date. A row's id and secret form the token in the mailed link, and byToken
 * finds the row again from it. Managers reach invitations through the workspace instead, where
 * pending leaves out those that have ended. Expiry is never written to the row: statusOf and
 * pending work it out from the clock, so a row may say 'pending' long after its time.
 */
import { randomUUID } from 'node:crypto'
import {
  CreateInvitations,
  type InvitationCreated,
  InvitationList,
  InvitationPreview,
  type InvitationStatus,
  InvitationsCreated,
  NewInvitationRequested,
  type PendingInvitation,
  WorkspaceSummary,
} from '@ravvel/contract/workspaces'
import * as z from 'zod'
import { refuse } from '../refusal'
import type { Area, Service } from '../service'
import { GOING, refuseGoing } from './leaving'
import { addMember } from './membership'
import { photoOf } from './photos'
import { secret } from './sessions'
import { roleIn, summaryOf, workspaceFor } from './workspaces'

const DAY_MS = 24 * 60 * 60_000
const VALID_MS = 14 * DAY_MS
/**
 * Counts the first mail too, because sends starts at 1: four repeats are possible.
 */
const SENDS = 5
const PER_DAY = 200

/**
 * Mirrors the table's columns by name, since rows are read with SELECT * and used without
 * conversion.
 */
interface Invitation {
  id: string
  workspace_id: string
  /**
   * Becomes null when the inviter's account is deleted; the invitation itself stays.
   */
  inviter_id: string | null
  email: string
  /** Kept as it is, since managers may copy the link again. */
  secret: string
  status: InvitationStatus
  invited_at: number
  expires_at: number
  sends: number
  /** When the invited person last asked for a new one. */
  asked_at: number | null
}

/** Invitations by e-mail. Managers can copy the link as well, and invited people find it in their account. */
export const invitations: Area = (service) => {
  const { db, migrate, now, route, mail } = service
  migrate('invitations', [
    `CREATE TABLE invitation (
      id TEXT PRIMARY KEY,
      workspace_id TEXT NOT NULL REFERENCES workspace ON DELETE CASCADE,
      inviter_id TEXT REFERENCES person ON DELETE SET NULL,
      email TEXT NOT NULL,
      secret TEXT NOT NULL,
      status TEXT NOT NULL DEFAULT 'pending',
      invited_at INTEGER NOT NULL,
      expires_at INTEGER NOT NULL,
      sends INTEGER NOT NULL DEFAULT 1,
      asked_at INTEGER
    );
    CREATE INDEX invitation_to ON invitation (email);
    CREATE INDEX invitation_into ON invitation (workspace_id);`,
    `-- Those of accounts that are deleted by now.
    DELETE FROM invitation WHERE status = 'accepted' AND email NOT IN (SELECT email FROM person);`,
  ])

  route(
    'POST /v1/workspaces/:id/invitations',
    { body: CreateInvitations, answer: InvitationsCreated },
    ({ params, body, caller }) => {
      const workspace = workspaceFor(service, params.id, caller.person.id, 'manager')
      refuseGoing(service, workspace.id)
      // Counts the addresses as sent, before duplicates and members are skipped, so a long list
      // can be refused although few mails would go out.
      refuseMany(workspace.id, body.emails.length)
      const answer: InvitationsCreated = { invitations: [], skipped: [] }
      const seen = new Set<string>()
      db.write(() => {
        for (const email of body.emails.map((it) => it.toLowerCase())) {
          // The set is asked first. Otherwise the second mention would find the row just made for
          // the first and be reported as 'already_invited'.
          const reason = seen.has(email) ? 'duplicate' : reasonToSkip(workspace.id, email)
          seen.add(email)
          if (reason) answer.skipped.push({ email, reason })
          else answer.invitations.push(createdFields(service, invite(workspace.id, caller.person.id, email)))
        }
      })
      // Mails go out after the rows are written, so that no link arrives without its invitation.
      for (const invitation of answer.invitations) mailLink(workspace.name, invitation)
      return answer
    },
  )

  const mailLink = (workspaceName: string, { email, url }: InvitationCreated) =>
    mail(email!, `join ${workspaceName} at ${url}`)

  function refuseMany(workspaceId: string, more: number): void {
    // Doesn't look at the status, so cancelling invitations doesn't make room for more on the same
    // day.
    const recent = db.all<{ at: number }>(
      'SELECT invited_at AS at FROM invitation WHERE workspace_id = ? AND invited_at > ? ORDER BY at',
      workspaceId,
      now() - DAY_MS,
    )
    // With 195 in the last 24 hours, 5 more pass and 6 are refused as a whole.
    if (recent.length + more <= PER_DAY) return
    // Seconds until the oldest of the last day drops out: made 20 hours ago, it gives 14,400. If
    // there is none, because the request alone is too large, it is a full day.
    const retryAfter = ((recent[0]?.at ?? now()) + DAY_MS - now()) / 1000
    refuse('rate_limited', 'Enough invitations for today', { reason: 'invite_limit', retryAfter })
  }

  function reasonToSkip(workspaceId: string, email: string) {
    const isMember = db.get(
      'SELECT 1 FROM member JOIN person ON person.id = person_id WHERE member.workspace_id = ? AND email = ?',
      workspaceId,
      email,
    )
    if (isMember) return 'already_member'
    // An invitation past its time doesn't count, so the address can be invited again without
    // cancelling the old one.
    return pending(service, 'workspace_id = ? AND email = ?', workspaceId, email).length > 0
      ? 'already_invited'
      : undefined
  }

  function invite(workspaceId: string, inviterId: string, email: string): Invitation {
    const id = randomUUID()
    db.run(
      `INSERT INTO invitation (id, workspace_id, inviter_id, email, secret, invited_at, expires_at)
       VALUES (?, ?, ?, ?, ?, ?, ?)`,
      id,
      workspaceId,
      inviterId,
      email,
      secret(),
      now(),
      now() + VALID_MS,
    )
    // Read back so that the caller also gets what the table fills in, such as the status and the
    // number of sends.
    return db.get<Invitation>('SELECT * FROM invitation WHERE id = ?', id)!
  }

  route('GET /v1/workspaces/:id/invitations', { answer: InvitationList }, ({ params, caller }) => {
    const { id } = workspaceFor(service, params.id, caller.person.id, 'manager')
    return { invitations: pending(service, 'workspace_id = ?', id).map((it) => createdFields(service, it)) }
  })

  route('POST /v1/workspaces/:id/invitations/:invitationId/resend', {}, ({ params, caller }) => {
    const invitation = managed(params, caller.person.id)
    const { id, sends } = invitation
    if (sends >= SENDS) refuse('rate_limited', `This invitation was sent ${SENDS} times`)
    // Starts another 14 days but leaves invited_at alone, so repeats don't count towards the daily
    // limit. The secret stays as well, and links mailed earlier keep working.
    db.run('UPDATE invitation SET sends = sends + 1, expires_at = ? WHERE id = ?', now() + VALID_MS, id)
    // The object was read before the update, so its expiry is the old one. That does no harm, as
    // the mail uses only the address and the link.
    mailLink(previewOf(service, invitation).workspaceName, createdFields(service, invitation))
  })

  route('DELETE /v1/workspaces/:id/invitations/:invitationId', {}, ({ params, caller }) => {
    const { id } = managed(params, caller.person.id)
    // The row is kept, so whoever opens the link learns that it was cancelled instead of finding
    // nothing.
    db.run("UPDATE invitation SET status = 'cancelled' WHERE id = ?", id)
  })

  function managed(params: { id: string; invitationId: string }, personId: string): Invitation {
    const workspace = workspaceFor(service, params.id, personId, 'manager')
    // Asks for the workspace as well as the id, so managers can't touch the invitations of another
    // workspace. One that has ended counts as not found.
    const [invitation] = pending(service, 'workspace_id = ? AND id = ?', workspace.id, params.invitationId)
    return invitation ?? refuse('not_found', 'No such invitation')
  }

  route('GET /v1/invitations/:token', { auth: 'anyone', answer: InvitationPreview }, ({ params, caller }) =>
    previewOf(service, byToken(params.token), caller?.person?.id),
  )

  route(
    'POST /v1/invitations/:token/accept',
    { answer: WorkspaceSummary },
    ({ params, caller: { person } }) => {
      const invitation = byToken(params.token)
      const { workspace_id: workspaceId, email } = invitation
      const status = statusOf(service, invitation)
      if (email !== person.email)
        refuse('forbidden', 'It was sent to another address', { reason: 'email_mismatch' })
      // Checked before the status, so a member who opens a used link again is told that they
      // belong already, and not that the invitation has ended.
      if (roleIn(service, workspaceId, person.id))
        refuse('conflict', 'You are a member already', { reason: 'already_member' })
      if (status !== 'pending') refuse('gone', 'The invitation has ended', { reason: ENDED[status] })
      // Both steps share one write, so that an invitation isn't used up without its person
      // becoming a member.
      db.write(() => {
        db.run("UPDATE invitation SET status = 'accepted' WHERE id = ?", invitation.id)
        addMember(service, workspaceId, person.id)
      })
      return summaryOf(service, workspaceFor(service, workspaceId, person.id))
    },
  )

  route(
    'POST /v1/invitations/:token/request-new',
    { body: z.object({}), answer: NewInvitationRequested },
    ({ params, caller }) => {
      const invitation = byToken(params.token)
      if (invitation.email !== caller.person.email)
        refuse('forbidden', 'It was sent to another address', { reason: 'email_mismatch' })
      if (statusOf(service, invitation) === 'pending')
        refuse('conflict', 'The invitation still works', { reason: 'invitation_pending' })
      // Someone who never asked has null here, which counts as 0 and so lies far in the past.
      if ((invitation.asked_at ?? 0) > now() - DAY_MS)
        refuse('rate_limited', 'A new one was asked for today', { reason: 'already_asked' })
      db.run('UPDATE invitation SET asked_at = ? WHERE id = ?', now(), invitation.id)
      const inviter = inviterOf(service, invitation)
      const { workspaceName } = previewOf(service, invitation)
      // If the inviter's account is gone, nobody is mailed and the name in the answer is null, yet
      // the request still counts for the day.
      if (inviter) mail(inviter.email, `${invitation.email} asks for a new invitation to ${workspaceName}`)
      return { inviterName: inviter?.name ?? null }
    },
  )

  function byToken(token: string): Invitation {
    // A UUID contains no dot, so the first part is the whole id. Without a dot the key is
    // undefined and matches no secret.
    const [id = '', key] = token.split('.')
    const invitation = db.get<Invitation>('SELECT * FROM invitation WHERE id = ?', id)
    // An unknown id and a wrong key get the same answer, so a guess doesn't reveal which ids
    // exist.
    if (!invitation || invitation.secret !== key) return refuse('not_found', 'No such invitation')
    return invitation
  }
}

const ENDED = {
  accepted: 'invitation_used',
  declined: 'invitation_declined',
  cancelled: 'invitation_cancelled',
  expired: 'invitation_expired',
} as const

/**
 * The moment of expiry itself already counts as expired, in line with the strict comparison in
 * pending.
 */
const statusOf = ({ now }: Service, { status, expires_at }: Invitation): InvitationStatus =>
  status === 'pending' && expires_at <= now() ? 'expired' : status

/**
 * The condition is pasted into the query as SQL, so it must come from code; anything from a
 * request belongs in the values. Their placeholders follow the one for the time, so the order
 * matters.
 */
function pending({ db, now }: Service, which: string, ...values: string[]): Invitation[] {
  return db.all<Invitation>(
    `SELECT * FROM invitation WHERE status = 'pending' AND expires_at > ? AND ${which} ORDER BY invited_at`,
    now(),
    ...values,
  )
}

const tokenOf = ({ id, secret }: Invitation): string => `${id}.${secret}`

const pendingFields = ({ id, email, invited_at, expires_at }: Invitation): PendingInvitation => ({
  id,
  email,
  kind: 'email',
  invitedAt: invited_at,
  expiresAt: expires_at,
})

function createdFields({ address }: Service, invitation: Invitation): InvitationCreated {
  const token = tokenOf(invitation)
  return { ...pendingFields(invitation), token, url: `${address()}/join/${token}` }
}

export const pendingInvitations = (service: Service, workspaceId: string): PendingInvitation[] =>
  pending(service, 'workspace_id = ?', workspaceId).map(pendingFields)

/** The invitations that wait for a person. */
export const invitationsTo = (service: Service, person: { id: string; email: string }) =>
  pending(
    service,
    `email = ? AND workspace_id NOT IN (SELECT workspace_id FROM member WHERE person_id = ?)
     AND workspace_id NOT IN (${GOING})`,
    person.email,
    person.id,
  ).map((it) => ({ ...previewOf(service, it, person.id), token: tokenOf(it) }))

const inviterOf = ({ db }: Service, { inviter_id }: Invitation) =>
  db.get<{ id: string; name: string | null; email: string }>('SELECT * FROM person WHERE id = ?', inviter_id)

function previewOf(service: Service, invitation: Invitation, personId?: string): InvitationPreview {
  const { id, workspace_id: workspaceId, email } = invitation
  const status = statusOf(service, invitation)
  const inviter = inviterOf(service, invitation)
  // The aggregates make one row out of all members: count gives their number, and max is 1 as soon
  // as one of them is the given person. An aggregate without grouping returns a row even when
  // nothing matches.
  const workspace = service.db.get<{ name: string; members: number; joined: number }>(
    `SELECT name, count(*) AS members, max(person_id IS ?) AS joined
     FROM workspace JOIN member ON workspace_id = id WHERE id = ?`,
    personId,
    workspaceId,
  )!
  // alreadyMember is left out when no person is known. The inviter's address appears only once the
  // invitation no longer waits.
  return {
    id,
    workspaceId,
    workspaceName: workspace.name,
    inviterName: inviter?.name ?? null,
    memberCount: workspace.members,
    status,
    kind: 'email',
    ...(personId && { alreadyMember: Boolean(workspace.joined) }),
    sentTo: email,
    ...(status !== 'pending' && inviter && { inviterEmail: inviter.email }),
    workspacePhotoUrl: photoOf(service, workspaceId).photoUrl,
    inviterPhotoUrl: inviter ? photoOf(service, inviter.id).photoUrl : null,
  }
}
