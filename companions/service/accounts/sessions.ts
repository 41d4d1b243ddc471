import { createHash, randomBytes, randomUUID } from 'node:crypto'
import type { IncomingHttpHeaders } from 'node:http'
import type { Session } from '@ravvel/contract/account'
import { refuse } from '../refusal'
import type { Caller, Callers } from '../router'
import type { Area, Service } from '../server'

const ACCESS_MS = 15 * 60_000
const REFRESH_MS = 60 * 24 * 60 * 60_000

/** Whose access it is, and on which device. Tokens and credentials are kept as hashes alone. */
export const sessions: Area = ({ migrate }) => {
  migrate('sessions', [
    `CREATE TABLE person (
      id TEXT PRIMARY KEY,
      email TEXT NOT NULL UNIQUE,
      name TEXT,
      workspace_id TEXT NOT NULL,
      created_at INTEGER NOT NULL
    );
    CREATE TABLE device (
      id TEXT PRIMARY KEY,
      person_id TEXT REFERENCES person,
      credential TEXT UNIQUE,
      platform TEXT NOT NULL,
      name TEXT,
      created_at INTEGER NOT NULL,
      last_seen_at INTEGER
    );
    CREATE TABLE session (
      access TEXT PRIMARY KEY,
      access_expires_at INTEGER NOT NULL,
      refresh TEXT NOT NULL UNIQUE,
      refresh_expires_at INTEGER NOT NULL,
      person_id TEXT NOT NULL REFERENCES person,
      device_id TEXT NOT NULL REFERENCES device
    );`,
  ])
}

export interface PersonRow {
  id: string
  email: string
  name: string | null
  workspace_id: string
}

/** The person with this address, made at their first sign-in. */
export function personFor({ db, now }: Service, email: string): { person: PersonRow; created: boolean } {
  const address = email.toLowerCase()
  const find = () => db.get<PersonRow>('SELECT * FROM person WHERE email = ?', address)
  const known = find()
  if (known) return { person: known, created: false }
  db.run(
    'INSERT INTO person (id, email, workspace_id, created_at) VALUES (?, ?, ?, ?)',
    randomUUID(),
    address,
    randomUUID(),
    now(),
  )
  return { person: find()!, created: true }
}

/** Signs the person in on a device; a new one when none is named. */
export function createSession(
  { db, now }: Service,
  { person, created, deviceId = randomUUID() }: { person: PersonRow; created: boolean; deviceId?: string },
): Session {
  const session = {
    accessToken: secret(),
    accessExpiresAt: now() + ACCESS_MS,
    refreshToken: secret(),
    refreshExpiresAt: now() + REFRESH_MS,
  }
  db.write(() => {
    db.run(
      `INSERT INTO device (id, person_id, platform, created_at) VALUES (?, ?, 'other', ?)
       ON CONFLICT (id) DO UPDATE SET person_id = excluded.person_id`,
      deviceId,
      person.id,
      now(),
    )
    db.run(
      'INSERT INTO session VALUES (?, ?, ?, ?, ?, ?)',
      hashed(session.accessToken),
      session.accessExpiresAt,
      hashed(session.refreshToken),
      session.refreshExpiresAt,
      person.id,
      deviceId,
    )
  })
  const { id, email, name, workspace_id: workspaceId } = person
  return { ...session, person: { id, email, name }, deviceId, workspaceId, created }
}

/** Tells who calls, or refuses when the route asks for more than the credentials give. */
export function authenticate(
  service: Service,
  headers: IncomingHttpHeaders,
  needs: keyof Callers,
): Caller | null {
  const [scheme, token] = (headers.authorization ?? '').split(' ')
  const caller =
    scheme === 'Bearer' && token
      ? signedIn(service, token)
      : scheme === 'Device' && token
        ? device(service, token)
        : null
  if (needs === 'anyone' || caller?.person || (needs === 'device' && caller)) return caller
  return refuse('unauthorized', 'Sign in first', { reason: 'sign_in_required' })
}

function signedIn({ db, now }: Service, token: string): Caller {
  const session = db.get<{
    device_id: string
    access_expires_at: number
    person_id: string
    email: string
    workspace_id: string
  }>(
    `SELECT device_id, access_expires_at, person_id, email, workspace_id
     FROM session JOIN person ON person.id = person_id WHERE access = ?`,
    hashed(token),
  )
  if (!session || session.access_expires_at <= now())
    return refuse('unauthorized', 'The session has run out', { reason: 'session_expired' })
  return {
    deviceId: session.device_id,
    person: { id: session.person_id, email: session.email },
    workspaceId: session.workspace_id,
  }
}

function device({ db }: Service, credential: string): Caller {
  const known = db.get<{ id: string }>('SELECT id FROM device WHERE credential = ?', hashed(credential))
  if (!known) return refuse('unauthorized', 'The device was removed', { reason: 'device_revoked' })
  return { deviceId: known.id, person: null, workspaceId: null }
}

export const secret = (): string => randomBytes(32).toString('base64url')
export const hashed = (token: string): string => createHash('sha256').update(token).digest('base64url')
