/*
 * Lets people into workspaces that share the domain of their address, and works out which
 * workspaces to offer them. A join call passes a row of refusals, then either makes a member
 * through addMember or stores a join_request row and mails the managers. A manager lists those
 * rows and approves one, which goes through addMember too, where the row is deleted as the member
 * is inserted. domainWorkspacesFor finds what a person could join, and teamNudgeFor builds on it
 * to choose a single suggestion.
 */
import { randomUUID } from 'node:crypto'
import {
  type DomainWorkspace,
  type JoinRequest,
  JoinRequests,
  JoinResult,
  type JoinRule,
  type TeamNudge,
} from '@ravvel/contract/workspaces'
import { refuse } from '../refusal'
import type { Area, Service } from '../service'
import { refuseDomain, refuseUnproven, teamName, workDomain } from './domains'
import { GOING, refuseGoing } from './leaving'
import { addMember } from './membership'
import { photoOf } from './photos'
import { roleIn, summaryOf, workspaceFor, workspacesOf } from './workspaces'

interface Open {
  id: string
  name: string
  join_rule: JoinRule
  domain: string | null
}

/** Joining a workspace by the domain of one's address, at once or after a manager agreed. */
export const joining: Area = (service) => {
  const { db, migrate, now, route, mail } = service
  // The insert into this table names no columns, so their order here has to match its values: id,
  // workspace, person, time.
  migrate('joining', [
    `CREATE TABLE join_request (
      id TEXT PRIMARY KEY,
      workspace_id TEXT NOT NULL REFERENCES workspace ON DELETE CASCADE,
      person_id TEXT NOT NULL REFERENCES person ON DELETE CASCADE,
      created_at INTEGER NOT NULL,
      UNIQUE (workspace_id, person_id)
    );`,
  ])

  route(
    'POST /v1/workspaces/:id/join',
    { answer: JoinResult },
    ({ params: { id }, caller: { person } }): JoinResult => {
      const workspace = db.get<Open>('SELECT * FROM workspace WHERE id = ?', id)
      if (!workspace) return refuse('not_found', 'No such workspace')
      // A refusal throws, so these checks need no return, and their order decides which reason a
      // caller sees when several apply.
      if (roleIn(service, id, person.id))
        refuse('conflict', 'You are a member already', { reason: 'already_member' })
      // Stops both join rules early. addMember asks again, because a workspace may begin to go
      // between a request and its approval.
      refuseGoing(service, id)
      if (workspace.join_rule === 'invite_only')
        refuse('forbidden', 'Only invited people join this workspace', { reason: 'join_rule' })
      // A domain means something only once the address is known to be theirs, so proof is asked
      // for before the domains are compared.
      refuseUnproven(service, person.id)
      if (workspace.domain !== workDomain(person.email)) refuseDomain()
      if (workspace.join_rule === 'auto') {
        addMember(service, id, person.id)
        // Looked up after addMember, since the summary is built from a membership that didn't
        // exist before.
        return { status: 'joined', workspace: summaryOf(service, workspaceFor(service, id, person.id)) }
      }
      // Gives a repeated request its own reason; without this the UNIQUE constraint would make the
      // insert fail.
      if (db.get('SELECT 1 FROM join_request WHERE workspace_id = ? AND person_id = ?', id, person.id))
        refuse('conflict', 'You asked to join already', { reason: 'already_requested' })
      db.run('INSERT INTO join_request VALUES (?, ?, ?, ?)', randomUUID(), id, person.id, now())
      for (const { email } of managersOf(id)) mail(email, `${person.email} asks to join ${workspace.name}`)
      return { status: 'requested' }
    },
  )

  /** Who can let others in. */
  const managersOf = (workspaceId: string) =>
    db.all<{ email: string }>(
      "SELECT email FROM member JOIN person ON id = person_id WHERE member.workspace_id = ? AND role <> 'member'",
      workspaceId,
    )

  route('GET /v1/workspaces/:id/requests', { answer: JoinRequests }, ({ params, caller }) => {
    const { id } = workspaceFor(service, params.id, caller.person.id, 'manager')
    const requests = db.all<JoinRequest>(
      `SELECT join_request.id, person_id AS personId, name, email, join_request.created_at AS createdAt
       FROM join_request JOIN person ON person.id = person_id
       WHERE join_request.workspace_id = ? ORDER BY join_request.created_at`,
      id,
    )
    return { requests: requests.map((it) => ({ ...it, ...photoOf(service, it.personId) })) }
  })

  route('POST /v1/workspaces/:id/requests/:requestId/approve', {}, ({ params, caller }) => {
    const { id } = workspaceFor(service, params.id, caller.person.id, 'manager')
    // Matching the workspace as well keeps a manager from approving a request made to another
    // workspace.
    const request = db.get<{ person_id: string }>(
      'SELECT person_id FROM join_request WHERE id = ? AND workspace_id = ?',
      params.requestId,
      id,
    )
    // The request is gone once its person has joined by any way through addMember, so a second
    // approval ends in not_found.
    addMember(service, id, request?.person_id ?? refuse('not_found', 'No such request'))
  })
}

interface Colleague {
  id: string
  email: string
}

/** The workspaces that a person's domain may join, or ask to join. */
export function domainWorkspacesFor(service: Service, person: Colleague): DomainWorkspace[] {
  // Without a work domain ?1 is null, which equals nothing in SQL, so the list is empty.
  // approverName takes the first row of its subquery: the owner if they have a name, else the
  // named manager who joined first, else null.
  const found = service.db.all<Omit<DomainWorkspace, 'requested'> & { requested: number }>(
    `SELECT id, name, join_rule AS joinRule,
       (SELECT count(*) FROM member WHERE workspace_id = workspace.id) AS memberCount,
       EXISTS (SELECT 1 FROM join_request WHERE workspace_id = workspace.id AND person_id = ?2) AS requested,
       (SELECT person.name FROM member JOIN person ON person.id = person_id
        WHERE member.workspace_id = workspace.id AND role <> 'member' AND person.name IS NOT NULL
        ORDER BY role = 'owner' DESC, joined_at) AS approverName
     FROM workspace WHERE domain = ?1 AND join_rule <> 'invite_only' AND id NOT IN (${GOING})
       AND id NOT IN (SELECT workspace_id FROM member WHERE person_id = ?2)
     ORDER BY memberCount DESC`,
    workDomain(person.email),
    person.id,
  )
  return found.map((it) => ({ ...it, requested: Boolean(it.requested), ...photoOf(service, it.id) }))
}

/** One suggestion at most: join the team at work, let colleagues into one's own, or start one. */
export function teamNudgeFor(service: Service, person: Colleague): TeamNudge | null {
  const { db } = service
  const domain = workDomain(person.email)
  if (!domain) return null
  const nudge = { domain, teamName: teamName(domain) }
  const colleaguesOutside = (...workspaces: string[]) =>
    db.get<{ people: number }>(
      `SELECT count(*) AS people FROM person WHERE substr(email, instr(email, '@') + 1) = ? AND proven AND id <> ?
       AND id NOT IN (SELECT person_id FROM member WHERE workspace_id IN (SELECT value FROM json_each(?)))`,
      domain,
      person.id,
      JSON.stringify(workspaces),
    )!.people

  // The list is sorted by member count, so the first entry is the largest workspace they could
  // join.
  const [open] = domainWorkspacesFor(service, person)
  if (open) {
    const { id, name, memberCount, joinRule, requested } = open
    const workspace = { id, name, memberCount, joinRule, requested, waiting: 0 }
    return { ...nudge, moment: 'join', colleagues: colleaguesOutside(id), workspace }
  }
  // Reached when nothing is open to them. A workspace that holds the domain but is invite-only or
  // going still counts here, and so prevents the suggestion to start another.
  const teams = db.all<{ id: string }>('SELECT id FROM workspace WHERE domain = ?', domain)
  if (teams.length === 0) {
    const colleagues = colleaguesOutside(...workspacesOf(service, person.id).map(({ id }) => id))
    return colleagues > 0 ? { ...nudge, moment: 'start', colleagues, workspace: null } : null
  }
  // Only somebody who manages the team is asked to let colleagues in; plain members get no
  // suggestion.
  const team = workspacesOf(service, person.id).find((it) => it.domain === domain && it.role !== 'member')
  if (!team || team.delete_at) return null
  const colleagues = colleaguesOutside(team.id)
  // Somebody who asked isn't a member yet, so the count above already includes them: 5 outside
  // with 2 requests becomes 3 colleagues and 2 waiting.
  const waiting = db.get<{ requests: number }>(
    'SELECT count(*) AS requests FROM join_request WHERE workspace_id = ?',
    team.id,
  )!.requests
  if (colleagues + waiting === 0) return null
  const { id, name, members: memberCount, join_rule: joinRule } = team
  return {
    ...nudge,
    moment: 'grow',
    // Who asked to join is counted once.
    colleagues: colleagues - waiting,
    workspace: { id, name, memberCount, joinRule, requested: false, waiting },
  }
}
