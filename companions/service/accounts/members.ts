/*
 * Lists the members of a workspace and changes their roles, removes them, lets them leave and
 * hands over ownership. Each route first calls workspaceFor, which settles whether the caller may
 * act there and supplies the id for the queries that follow. Ownership moves only by transfer: the
 * owner can be neither changed nor removed by others, and can't leave. Removing and leaving both
 * end in removeMember and need a typed confirmation.
 */
import { isTyped } from '@ravvel/contract/confirm'
import { ChangeRole, Confirm, type Member, Members, TransferOwnership } from '@ravvel/contract/workspaces'
import { refuse } from '../refusal'
import type { Area } from '../service'
import { poke } from '../sync/live'
import { pendingInvitations } from './invitations'
import { refuseLeavingOwner } from './leaving'
import { removeMember } from './membership'
import { photoOf } from './photos'
import { type Membership, workspaceFor } from './workspaces'

/** Who belongs to a workspace, and how they come to own, run or leave it. */
export const members: Area = (service) => {
  const { db, route } = service

  route('GET /v1/workspaces/:id/members', { answer: Members }, ({ params, caller }) => {
    const { id } = workspaceFor(service, params.id, caller.person.id)
    const rows = db.all<Member>(
      `SELECT person_id AS personId, name, email, role, joined_at AS joinedAt
       FROM member JOIN person ON person.id = person_id WHERE member.workspace_id = ? ORDER BY joined_at`,
      id,
    )
    return {
      members: rows.map((member) => ({ ...member, ...photoOf(service, member.personId) })),
      invitations: pendingInvitations(service, id),
    }
  })

  route('PATCH /v1/workspaces/:id/members/:personId', { body: ChangeRole }, ({ params, body, caller }) => {
    const { id } = workspaceFor(service, params.id, caller.person.id, 'manager')
    const member = someoneElse(id, params.personId)
    db.run('UPDATE member SET role = ? WHERE workspace_id = ? AND person_id = ?', body.role, id, member.id)
    // Comes after the update, so that whoever is poked finds the new role.
    poke(service, [member.id], id)
  })

  route('DELETE /v1/workspaces/:id/members/:personId', { body: Confirm }, ({ params, body, caller }) => {
    const { id } = workspaceFor(service, params.id, caller.person.id, 'manager')
    const member = someoneElse(id, params.personId)
    // Removal is confirmed with the member's address, leaving with the workspace's name.
    confirmed(body, member.email)
    removeMember(service, id, member.id)
  })

  /** A member whom others may change, which the owner is not. */
  function someoneElse(workspaceId: string, personId: string): { id: string; email: string } {
    const member = db.get<{ id: string; email: string; role: string }>(
      `SELECT id, email, role FROM member JOIN person ON person.id = person_id
       WHERE member.workspace_id = ? AND person_id = ?`,
      workspaceId,
      personId,
    )
    if (!member) return refuse('not_found', 'No such member')
    if (member.role === 'owner')
      refuse('conflict', 'The owner has to hand the workspace over first', { reason: 'owner_must_transfer' })
    return member
  }

  route('POST /v1/workspaces/:id/leave', { body: Confirm }, ({ params, body, caller }) => {
    const workspace = workspaceFor(service, params.id, caller.person.id)
    // People own the workspace made for them, so this check comes before the one for owners;
    // otherwise they would be told to hand over a workspace they can't leave.
    refuseOwn(workspace)
    if (workspace.role === 'owner')
      refuse('conflict', 'Hand the workspace over first', { reason: 'owner_must_transfer' })
    confirmed(body, workspace.name)
    removeMember(service, workspace.id, caller.person.id)
  })

  route('POST /v1/workspaces/:id/transfer', { body: TransferOwnership }, ({ params, body, caller }) => {
    const { id } = workspaceFor(service, params.id, caller.person.id, 'owner')
    // Without this, an owner who names themselves would be set to owner and then to admin, leaving
    // the workspace without an owner.
    if (body.personId === caller.person.id) return
    refuseLeavingOwner(service, body.personId)
    const setRole = (role: string, personId: string) =>
      db.run('UPDATE member SET role = ? WHERE workspace_id = ? AND person_id = ?', role, id, personId)
    // Both roles change in one write. The new owner comes first: if no member row matches, the
    // refusal is thrown before the caller's role is touched. The former owner stays on as admin.
    db.write(() => {
      if (!setRole('owner', body.personId)) refuse('not_found', 'No such member', { reason: 'not_member' })
      setRole('admin', caller.person.id)
    })
    poke(service, [body.personId], id)
  })
}

export function refuseOwn({ own }: Membership): void {
  if (own) refuse('conflict', 'This is the person’s own workspace', { reason: 'last_workspace' })
}

export function confirmed({ confirm }: Confirm, expected: string): void {
  if (!isTyped(confirm, expected))
    refuse('bad_request', 'The confirmation does not match', { reason: 'confirm_mismatch' })
}
