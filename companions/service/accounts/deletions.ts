/*
 * Lets owners delete a workspace and people their account, both after a wait of 48 hours in which
 * the request can be withdrawn. The routes only set or clear a date; deleteWhatIsDue does the
 * deleting, workspaces first and then accounts. Someone who owns a workspace with other members
 * must hand it over before asking for their account to go.
 */
import { AccountDeletion, type DeletionBlocker } from '@ravvel/contract/web'
import { Confirm, Deletion } from '@ravvel/contract/workspaces'
import { refuse } from '../refusal'
import type { Area, Service } from '../service'
import { bringHome } from '../sync/changes'
import { poke } from '../sync/live'
import { forgetSpace } from '../sync/rows'
import { accountDeletion, refuseLeavingOwner } from './leaving'
import { confirmed, refuseOwn } from './members'
import { rememberTokens } from './sessions'
import { ownerOf, workspaceFor, workspacesOf } from './workspaces'

/** How long a workspace or an account waits before it goes, and can be kept. */
const WAIT_MS = 48 * 60 * 60_000

export const deletions: Area = (service) => {
  const { db, migrate, now, route } = service
  migrate('deletions', [
    `CREATE TABLE account_deletion (
      person_id TEXT PRIMARY KEY REFERENCES person ON DELETE CASCADE,
      delete_at INTEGER NOT NULL
    );`,
    `-- Who owns a workspace with others in it can't leave before it has another owner.
    DELETE FROM account_deletion WHERE person_id IN (
      SELECT person_id FROM member JOIN workspace ON id = workspace_id WHERE role = 'owner' AND delete_at IS NULL
      AND (SELECT count(*) FROM member AS other WHERE other.workspace_id = id) > 1
    );`,
  ])

  route(
    'POST /v1/workspaces/:id/deletion',
    { body: Confirm, answer: Deletion },
    ({ params, body, caller }) => {
      const workspace = workspaceFor(service, params.id, caller.person.id, 'owner')
      refuseOwn(workspace)
      confirmed(body, workspace.name)
      // Asking again keeps the first date, so repeated requests don't prolong the wait.
      const deleteAt = workspace.delete_at ?? now() + WAIT_MS
      db.run('UPDATE workspace SET delete_at = ? WHERE id = ?', deleteAt, workspace.id)
      return { deleteAt }
    },
  )

  route('DELETE /v1/workspaces/:id/deletion', {}, ({ params, caller }) => {
    const workspace = workspaceFor(service, params.id, caller.person.id, 'manager')
    refuseLeavingOwner(service, ownerOf(service, workspace.id))
    db.run('UPDATE workspace SET delete_at = NULL WHERE id = ?', workspace.id)
  })

  route('GET /v1/me/deletion', { answer: AccountDeletion }, ({ caller }) => ({
    deleteAt: accountDeletion(service, caller.person.id),
    blockers: blockersOf(service, caller.person.id),
  }))

  route('POST /v1/me/deletion', { body: Confirm, answer: Deletion }, ({ body, caller: { person } }) => {
    // A workspace that already waits for its own deletion is no blocker. Asked for on Monday, it
    // is due before an account asked for on Tuesday, and so is gone by then.
    if (blockersOf(service, person.id).length > 0)
      refuse('conflict', 'Hand your workspaces over first', { reason: 'owner_must_transfer' })
    confirmed(body, person.email)
    const deleteAt = accountDeletion(service, person.id) ?? now() + WAIT_MS
    db.run('INSERT OR REPLACE INTO account_deletion VALUES (?, ?)', person.id, deleteAt)
    return { deleteAt }
  })

  route('DELETE /v1/me/deletion', {}, ({ caller }) => {
    db.run('DELETE FROM account_deletion WHERE person_id = ?', caller.person.id)
  })
}

/** Workspaces that others would lose with their owner's account. */
const blockersOf = (service: Service, personId: string): DeletionBlocker[] =>
  workspacesOf(service, personId)
    .filter(({ role, members, delete_at }) => role === 'owner' && members > 1 && !delete_at)
    .map(({ id, name, members }) => ({ workspaceId: id, name, members }))

/** Deletes what has waited long enough. */
export function deleteWhatIsDue(service: Service): void {
  // Takes the start of a query and adds the condition, so workspaces and accounts share one rule:
  // a date equal to now is due.
  const due = (ids: string) => service.db.all<{ id: string }>(`${ids} WHERE delete_at <= ?`, service.now())
  const workspaces = due('SELECT id FROM workspace')
  for (const { id } of workspaces) deleteWorkspace(service, id)
  const people = due('SELECT person_id AS id FROM account_deletion')
  for (const { id } of people) deleteAccount(service, id)
  // Runs only if something was deleted, so that the deleted text doesn't stay behind in the
  // database's log.
  if (workspaces.length + people.length > 0) service.db.emptyLog()
}

function deleteWorkspace(service: Service, id: string): void {
  const { db } = service
  // Read before anything is deleted, since the ids are needed for bringHome and again for poke at
  // the end.
  const members = db.all<{ id: string }>('SELECT person_id AS id FROM member WHERE workspace_id = ?', id)
  db.write(() => {
    // Has to come before forgetSpace, while the workspace's rows are still there.
    for (const member of members) bringHome(service, id, member.id)
    forgetSpace(service, id)
    db.run('DELETE FROM photo WHERE owner_id = ?', id)
    db.run('DELETE FROM workspace WHERE id = ?', id)
    // Keeps the bare id, so that a deleted workspace can still be told from one that never
    // existed.
    db.run('INSERT INTO deleted_workspace VALUES (?)', id)
  })
  poke(
    service,
    members.map((member) => member.id),
    id,
  )
}

/** What the person shared stays with the others. */
function deleteAccount(service: Service, id: string): void {
  const { db } = service
  db.write(() => {
    // Only private rows go here. Shared ones stay, unless the person was alone in a workspace,
    // which then goes as a whole.
    db.run("DELETE FROM sync_row WHERE owner_id = ? AND visibility = 'private'", id)
    for (const workspace of workspacesOf(service, id)) {
      if (workspace.members === 1) deleteWorkspace(service, workspace.id)
    }
    db.run('DELETE FROM photo WHERE owner_id = ?', id)
    // Must run before the person is deleted. A later refresh with an old token can then be
    // answered with account_deleted.
    rememberTokens(service, id)
    // One that waits is the team's own wish, and may lead to a new account.
    db.run(
      "DELETE FROM invitation WHERE status <> 'pending' AND email = (SELECT email FROM person WHERE id = ?)",
      id,
    )
    // Comes last, because the query above still looks up the address in this row.
    db.run('DELETE FROM person WHERE id = ?', id)
  })
}
