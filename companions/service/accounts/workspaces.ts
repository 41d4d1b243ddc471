import type { Role, WorkspaceSummary } from '@ravvel/contract/workspaces'
import type { Area, Service } from '../server'

export const workspaces: Area = ({ migrate }) => {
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
}

export function foundWorkspace(
  { db, now }: Service,
  { id, name, ownerId }: { id: string; name: string; ownerId: string },
): void {
  db.run('INSERT INTO workspace (id, name, created_at) VALUES (?, ?, ?)', id, name, now())
  db.run("INSERT INTO member VALUES (?, ?, 'owner', ?)", id, ownerId, now())
}

export interface Membership {
  id: string
  name: string
  role: Role
  delete_at: number | null
  members: number
}

/** The workspaces that a person belongs to, their own first. */
export function workspacesOf({ db }: Service, personId: string): Membership[] {
  return db.all<Membership>(
    `SELECT workspace.id, workspace.name, role, delete_at,
       (SELECT count(*) FROM member AS other WHERE other.workspace_id = workspace.id) AS members
     FROM member JOIN workspace ON workspace.id = member.workspace_id JOIN person ON person.id = person_id
     WHERE person_id = ? ORDER BY person.workspace_id <> workspace.id, joined_at, workspace.name`,
    personId,
  )
}

export function summaryOf(_service: Service, workspace: Membership): WorkspaceSummary {
  const { id, name, role, members: memberCount, delete_at: deleteAt } = workspace
  return { id, name, role, memberCount, deleteAt }
}
