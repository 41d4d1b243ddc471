/*
 * Keeps workspaces and their members, and decides who may see or change them. The routes fetch a
 * workspace through workspaceFor, which joins it with the caller's membership and refuses whoever
 * isn't in it or lacks the role; the resulting Membership row then becomes a summary or a detailed
 * answer. A workspace and its owner's member row are written together by foundWorkspace, and the
 * lookups rely on an owner being there. Ids of deleted workspaces stay in a table of their own, so
 * that a former member hears "deleted" and not "no member".
 */
import { randomUUID } from 'node:crypto'
import { PhotoChanged } from '@ravvel/contract/account'
import {
  CreateWorkspace,
  type JoinRule,
  type Role,
  UpdateWorkspace,
  Workspace,
  WorkspaceSummary,
} from '@ravvel/contract/workspaces'
import { refuse } from '../refusal'
import type { Area, Service } from '../service'
import { refuseDomain, refuseUnproven, workDomain } from './domains'
import { changePhoto, photoOf, removePhoto } from './photos'

const DAY_MS = 24 * 60 * 60_000
const NEW_PER_DAY = 20

export const workspaces: Area = (service) => {
  const { db, migrate, now, route } = service
  migrate('workspaces', [
    `CREATE TABLE workspace (
      id TEXT PRIMARY KEY,
      name TEXT NOT NULL,
      join_rule TEXT NOT NULL DEFAULT 'invite_only',
      domain TEXT,
      help_improve INTEGER NOT NULL DEFAULT 1,
      delete_at INTEGER,
      created_at INTEGER NOT NULL
    );
    CREATE TABLE member (
      workspace_id TEXT NOT NULL REFERENCES workspace ON DELETE CASCADE,
      person_id TEXT NOT NULL REFERENCES person ON DELETE CASCADE,
      role TEXT NOT NULL,
      joined_at INTEGER NOT NULL,
      PRIMARY KEY (workspace_id, person_id)
    );
    CREATE INDEX member_of ON member (person_id);
    CREATE TABLE deleted_workspace (id TEXT PRIMARY KEY);`,
  ])

  route('POST /v1/workspaces', { body: CreateWorkspace, answer: WorkspaceSummary }, ({ body, caller }) => {
    const { id: ownerId, email } = caller.person
    refuseManyNew(ownerId)
    // The domain is taken from the caller's address, so that address has to be proven before it
    // can claim one.
    if (body.claimDomain) refuseUnproven(service, ownerId)
    // workDomain gives nothing for an address whose domain can't be claimed, and refuseDomain then
    // ends the request.
    const domain = body.claimDomain ? (workDomain(email) ?? refuseDomain()) : null
    const id = randomUUID()
    // Both statements belong to one write, so a workspace that claims a domain doesn't stay behind
    // without it.
    db.write(() => {
      foundWorkspace(service, { id, name: body.name, ownerId })
      if (domain) db.run("UPDATE workspace SET domain = ?, join_rule = 'ask' WHERE id = ?", domain, id)
    })
    // Read back from the database, because the answer needs the role and the member count, which
    // only the joined row has.
    return summaryOf(service, workspaceFor(service, id, ownerId))
  })

  function refuseManyNew(ownerId: string): void {
    // Counts the workspaces the person owns by when they joined them, oldest first. One that was
    // handed over to somebody else no longer counts.
    const recent = db.all<{ at: number }>(
      `SELECT joined_at AS at FROM member WHERE person_id = ? AND role = 'owner' AND joined_at > ? ORDER BY at`,
      ownerId,
      now() - DAY_MS,
    )
    if (recent.length < NEW_PER_DAY) return
    // The limit lifts when the oldest of them is a day old. If that one was founded 23 hours ago,
    // this gives 3600 seconds.
    const retryAfter = (recent[0]!.at + DAY_MS - now()) / 1000
    refuse('rate_limited', 'Enough new workspaces for today', { reason: 'workspace_limit', retryAfter })
  }

  route('GET /v1/workspaces/:id', { answer: Workspace }, ({ params, caller }) =>
    detailOf(service, workspaceFor(service, params.id, caller.person.id)),
  )

  route(
    'PATCH /v1/workspaces/:id',
    { body: UpdateWorkspace, answer: Workspace },
    ({ params: { id }, body, caller: { person } }) => {
      // Naming helpImprove at all asks for the owner, even if its value stays the same; the other
      // fields are open to admins.
      const needs = body.helpImprove === undefined ? 'manager' : 'owner'
      const before = workspaceFor(service, id, person.id, needs)
      // Fields left out keep their former values, as the defaults apply to undefined alone. A null
      // domain is therefore a change and removes the domain.
      const { name = before.name, joinRule = before.join_rule, domain = before.domain } = body
      // Only a new domain has to be the caller's own. An admin with an address elsewhere can still
      // rename a workspace that has one.
      const claims = domain !== null && domain !== before.domain
      if (claims) refuseUnproven(service, person.id)
      // Refuses two cases: a rule that lets people in by domain while there is none, and a claim
      // to a domain other than that of the caller's address.
      if ((joinRule !== 'invite_only' && !domain) || (claims && domain !== workDomain(person.email)))
        refuseDomain()
      db.run(
        'UPDATE workspace SET name = ?, join_rule = ?, domain = ?, help_improve = ? WHERE id = ?',
        name,
        joinRule,
        domain,
        body.helpImprove ?? before.help_improve,
        id,
      )
      // Fetched again, since `before` still has the old values.
      return detailOf(service, workspaceFor(service, id, person.id))
    },
  )

  // workspaceFor is evaluated first, so somebody without the role is refused before the photo is
  // touched.
  route('PUT /v1/workspaces/:id/photo', { answer: PhotoChanged }, ({ params, caller, bytes }) =>
    changePhoto(service, workspaceFor(service, params.id, caller.person.id, 'manager').id, bytes),
  )
  route('DELETE /v1/workspaces/:id/photo', { answer: PhotoChanged }, ({ params, caller }) =>
    removePhoto(service, workspaceFor(service, params.id, caller.person.id, 'manager').id),
  )
}

export function foundWorkspace(
  { db, now }: Service,
  { id, name, ownerId }: { id: string; name: string; ownerId: string },
): void {
  db.run('INSERT INTO workspace (id, name, created_at) VALUES (?, ?, ?)', id, name, now())
  // The founder is the first member and the owner. Call this within a db.write where more has to
  // succeed along with it.
  db.run("INSERT INTO member VALUES (?, ?, 'owner', ?)", id, ownerId, now())
}

/** A workspace as one of its members sees it. */
export interface Membership {
  id: string
  name: string
  role: Role
  join_rule: JoinRule
  domain: string | null
  /**
   * SQLite has no booleans: 0 or 1, turned into a boolean in detailOf.
   */
  help_improve: number
  /**
   * Null unless a deletion is pending; then the time at which it is due, in milliseconds.
   */
  delete_at: number | null
  created_at: number
  members: number
  /** Whether it is the person's own, which can't be left or deleted. */
  own: number
}

/**
 * Ends within its WHERE clause, so that users can add a condition or an order. The person's id is
 * the first parameter, ahead of whatever is added.
 */
const MEMBERSHIPS = `SELECT workspace.*, role, person.workspace_id = workspace.id AS own,
    (SELECT count(*) FROM member AS other WHERE other.workspace_id = workspace.id) AS members
  FROM member JOIN workspace ON workspace.id = member.workspace_id JOIN person ON person.id = person_id
  WHERE person_id = ?`

/** The workspaces that a person belongs to, their own first. */
export const workspacesOf = ({ db }: Service, personId: string): Membership[] =>
  db.all<Membership>(`${MEMBERSHIPS} ORDER BY own DESC, joined_at, workspace.name`, personId)

/** The workspace, unless the person isn't in it or their role doesn't suffice. */
export function workspaceFor(
  { db }: Service,
  id: string,
  personId: string,
  needs: 'member' | 'manager' | 'owner' = 'member',
): Membership {
  // Starts from the member rows, so a workspace that doesn't exist and one the person isn't in
  // both give nothing; the lines below tell them apart.
  const workspace = db.get<Membership>(`${MEMBERSHIPS} AND workspace.id = ?`, personId, id)
  if (!workspace) {
    if (db.get('SELECT 1 FROM deleted_workspace WHERE id = ?', id))
      refuse('gone', 'The workspace was deleted', { reason: 'workspace_deleted' })
    return refuse('forbidden', 'You are no member of this workspace', { reason: 'not_member' })
  }
  const { role } = workspace
  // 'manager' is no role but a demand that admins and owners both meet. 'owner' is met by the
  // owner alone.
  if ((needs === 'manager' && role === 'member') || (needs === 'owner' && role !== 'owner'))
    refuse('forbidden', `Your role here is ${role}`, { reason: 'role' })
  return workspace
}

/**
 * The person must exist, as the row is read without a check.
 */
export const ownWorkspace = ({ db }: Service, personId: string): string =>
  db.get<{ id: string }>('SELECT workspace_id AS id FROM person WHERE id = ?', personId)!.id

/**
 * Relies on the workspace having an owner and throws if there is no such row. A transfer must
 * therefore not leave a moment without one.
 */
export const ownerOf = ({ db }: Service, workspaceId: string): string =>
  db.get<{ id: string }>(
    "SELECT person_id AS id FROM member WHERE workspace_id = ? AND role = 'owner'",
    workspaceId,
  )!.id

/**
 * Unlike workspaceFor this doesn't refuse: undefined means that the person isn't a member.
 */
export const roleIn = ({ db }: Service, workspaceId: string, personId: string): Role | undefined =>
  db.get<{ role: Role }>(
    'SELECT role FROM member WHERE workspace_id = ? AND person_id = ?',
    workspaceId,
    personId,
  )?.role

export function summaryOf(service: Service, workspace: Membership): WorkspaceSummary {
  const { id, name, role, members: memberCount, delete_at: deleteAt } = workspace
  return { id, name, role, memberCount, deleteAt, ...photoOf(service, id) }
}

function detailOf(service: Service, workspace: Membership): Workspace {
  const { id, join_rule, domain, help_improve, created_at } = workspace
  const { db, now } = service
  // Invitations that have run out may still be marked 'pending', so the count compares their time
  // as well.
  return {
    ...summaryOf(service, workspace),
    ownerId: ownerOf(service, id),
    invitedCount: db.get<{ invited: number }>(
      "SELECT count(*) AS invited FROM invitation WHERE workspace_id = ? AND status = 'pending' AND expires_at > ?",
      id,
      now(),
    )!.invited,
    joinRule: join_rule,
    domain,
    createdAt: created_at,
    helpImprove: Boolean(help_improve),
  }
}
