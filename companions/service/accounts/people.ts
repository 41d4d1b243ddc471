import { randomUUID } from 'node:crypto'
import type { LocalIds, Person, UiLanguage } from '@ravvel/contract/account'
import type { Area, Service } from '../service'
import { capitalized } from './domains'
import { photoOf } from './photos'
import { foundWorkspace } from './workspaces'

export const people: Area = ({ migrate }) => {
  migrate('people', [
    `CREATE TABLE person (
      id TEXT PRIMARY KEY,
      email TEXT NOT NULL UNIQUE,
      name TEXT,
      ui_language TEXT,
      workspace_id TEXT NOT NULL UNIQUE,
      created_at INTEGER NOT NULL
    );`,
    `-- Whether the address is theirs: a mailed code, Google or Apple has shown it. A password alone doesn't.
    ALTER TABLE person ADD COLUMN proven INTEGER NOT NULL DEFAULT 0;
    UPDATE person SET proven = 1;`,
  ])
}

export interface PersonRow {
  id: string
  email: string
  name: string | null
  ui_language: UiLanguage | null
  /** Their own workspace, which can't be left or deleted. */
  workspace_id: string
  proven: number
}

interface Newcomer {
  name?: string
  local?: LocalIds
}

/** The person with this address, made with a workspace of their own at their first sign-in. */
export function personFor(
  service: Service,
  email: string,
  { name, local = {} }: Newcomer = {},
): { person: PersonRow; created: boolean } {
  const { db, now } = service
  const address = email.toLowerCase()
  const find = () => db.get<PersonRow>('SELECT * FROM person WHERE email = ?', address)
  const known = find()
  if (known) {
    // Somebody who began with a mailed code may bring their name later, from Google or Apple.
    if (!known.name && name) db.run('UPDATE person SET name = ? WHERE id = ?', name, known.id)
    return { person: find()!, created: false }
  }
  db.write(() => {
    const id = freeId(service, local.personId)
    const workspaceId = freeId(service, local.workspaceId === id ? undefined : local.workspaceId)
    db.run(
      'INSERT INTO person (id, email, name, workspace_id, created_at) VALUES (?, ?, ?, ?, ?)',
      id,
      address,
      name,
      workspaceId,
      now(),
    )
    foundWorkspace(service, {
      id: workspaceId,
      name: `${name ?? capitalized(address.split('@')[0]!)}’s workspace`,
      ownerId: id,
    })
  })
  return { person: find()!, created: true }
}

/** The id that the person's device already uses, unless it belongs to somebody. */
function freeId({ db }: Service, wanted: string | undefined): string {
  if (!wanted) return randomUUID()
  const taken = db.get(
    `SELECT 1 FROM person WHERE id = ?1 OR workspace_id = ?1
     UNION SELECT 1 FROM workspace WHERE id = ?1 UNION SELECT 1 FROM deleted_workspace WHERE id = ?1`,
    wanted,
  )
  return taken ? randomUUID() : wanted
}

export function personRecord(service: Service, { id, email, name, ui_language }: PersonRow): Person {
  return { id, email, name, uiLanguage: ui_language, ...photoOf(service, id) }
}
