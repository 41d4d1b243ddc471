/*
 * Keeps who is signed in where, and turns the headers of a call into its caller. A sign-in opens a
 * session on a device and gives out an access and a refresh token, and a refresh adds a new pair
 * to the same session. Sessions are not deleted when they end but marked with a reason, so that
 * their tokens can still be answered with it. `unheard` on the session and `given_for` on the
 * token work together: they tell whether the answer to a refresh has arrived.
 */
import { createHash, randomBytes, randomUUID } from 'node:crypto'
import type { IncomingHttpHeaders } from 'node:http'
import { type DeviceInfo, RefreshRequest, Session, WORKSPACE_HEADER } from '@ravvel/contract/account'
import type { ErrorReason } from '@ravvel/contract/errors'
import { refuse } from '../refusal'
import type { Caller, Callers, SignedIn } from '../router'
import type { Area, Service } from '../service'
import { type PersonRow, personRecord } from './people'
import { workspaceFor } from './workspaces'

/**
 * Fifteen minutes for an access token and sixty days for a refresh token; each refresh starts the
 * sixty days anew.
 */
const ACCESS_MS = 15 * 60_000
const REFRESH_MS = 60 * 24 * 60 * 60_000

/** Whose access it is, and on which device. Tokens and credentials are kept as hashes alone. */
export const sessions: Area = (service) => {
  const { db, migrate, now, route } = service
  migrate('sessions', [
    `CREATE TABLE device (
      id TEXT PRIMARY KEY,
      person_id TEXT REFERENCES person ON DELETE CASCADE,
      credential TEXT UNIQUE,
      platform TEXT NOT NULL,
      name TEXT,
      created_at INTEGER NOT NULL,
      last_seen_at INTEGER
    );
    CREATE TABLE session (
      id TEXT PRIMARY KEY,
      person_id TEXT NOT NULL REFERENCES person ON DELETE CASCADE,
      device_id TEXT NOT NULL,
      -- The reason that its tokens are refused with; null while it holds.
      ended TEXT
    );
    CREATE TABLE token (
      hash TEXT PRIMARY KEY,
      session_id TEXT NOT NULL REFERENCES session ON DELETE CASCADE,
      kind TEXT NOT NULL,
      expires_at INTEGER NOT NULL,
      used INTEGER NOT NULL DEFAULT 0
    );`,
    `-- The refresh token whose answer may have been lost: nobody has used yet what it was exchanged for.
    ALTER TABLE session ADD COLUMN unheard TEXT;
    ALTER TABLE token ADD COLUMN given_for TEXT;`,
    `-- The refresh tokens of deleted accounts: the devices that have them learn what became of the account.
    CREATE TABLE token_of_deleted (hash TEXT PRIMARY KEY, expires_at INTEGER NOT NULL);`,
  ])

  route('POST /v1/auth/refresh', { auth: 'anyone', body: RefreshRequest, answer: Session }, ({ body }) => {
    const hash = hashed(body.refreshToken)
    const token = db.get<TokenRow>(`${TOKENS} WHERE hash = ? AND kind = 'refresh'`, hash)
    // The token's own row is gone with the account, so this table is asked before the token counts
    // as merely run out.
    if (!token && db.get('SELECT 1 FROM token_of_deleted WHERE hash = ? AND expires_at > ?', hash, now()))
      return signedOut('account_deleted')
    if (!token || token.expires_at <= now()) return signedOut('session_expired')
    if (token.ended) return signedOut(token.ended)
    // A used token passes only while it is the session's `unheard` one. Say R1 was exchanged for
    // A2 and R2: R1 may come again until A2 is used for a call or R2 for a refresh. After that, R1
    // ends the session.
    if (token.used && token.unheard !== hash) {
      endSessions(service, 'refresh_reused', 'id = ?', token.session_id)
      return signedOut('refresh_reused')
    }
    // The order matters: tokens from an earlier exchange of this one are marked as used before
    // `sessionRecord` adds new ones with the same `given_for`. The other way round, the new ones
    // would be worthless at once.
    return db.write(() => {
      // Also what an answer brought that never arrived: whoever shows it later has stolen it.
      db.run('UPDATE token SET used = 1 WHERE hash = ?1 OR given_for = ?1', hash)
      db.run('UPDATE session SET unheard = ? WHERE id = ?', hash, token.session_id)
      return sessionRecord(service, token.session_id, hash)
    })
  })

  route('POST /v1/auth/sign-out', {}, ({ caller }) =>
    removeDevice(service, caller.deviceId, 'session_expired'),
  )

  route('POST /v1/auth/sign-out-everywhere', {}, ({ caller }) => signOutEverywhere(service, caller.person.id))
}

/** A token with its session and its person. */
interface TokenRow extends PersonRow {
  session_id: string
  device_id: string
  expires_at: number
  used: number
  /**
   * Hash of the refresh token that this one was exchanged for; null when it came from a sign-in.
   */
  given_for: string | null
  ended: ErrorReason | null
  unheard: string | null
}

/**
 * Columns of `session` are named one by one because its `id` would clash with the person's, which
 * is the `id` that callers read from the row.
 */
const TOKENS = `SELECT token.*, device_id, ended, unheard, person.*
  FROM token JOIN session ON session.id = session_id JOIN person ON person.id = person_id`

interface SignIn {
  person: PersonRow
  created: boolean
  /** The device that the call came from, when it has a credential. */
  deviceId?: string
  device?: DeviceInfo
}

/** Signs the person in on a device, which from now on belongs to them. */
export function createSession(
  service: Service,
  { person, created, deviceId = randomUUID(), device }: SignIn,
): Session {
  const { db, now } = service
  const id = randomUUID()
  return db.write(() => {
    // The person's own earlier session on the device ends first, as merely run out. What is still
    // open there belongs to others, who learn that the device was adopted. `endSessions` leaves
    // ended sessions alone, so swapping the two lines would give everybody the second reason.
    endSessions(service, 'session_expired', 'device_id = ? AND person_id = ?', deviceId, person.id)
    endSessions(service, 'device_adopted', 'device_id = ?', deviceId)
    // A device that is known already changes only its owner; its credential, name and platform
    // stay.
    db.run(
      `INSERT INTO device (id, person_id, platform, name, created_at) VALUES (?, ?, ?, ?, ?)
       ON CONFLICT (id) DO UPDATE SET person_id = excluded.person_id`,
      deviceId,
      person.id,
      device?.platform ?? 'other',
      device?.name,
      now(),
    )
    db.run('INSERT INTO session (id, person_id, device_id) VALUES (?, ?, ?)', id, person.id, deviceId)
    // `created` comes last to replace the `false` that `sessionRecord` puts there for refreshes.
    return { ...sessionRecord(service, id), created }
  })
}

/**
 * Gives out fresh tokens. Earlier access tokens go on until they run out; a refresh token serves once, and again
 * while nothing shows that its answer has arrived.
 */
function sessionRecord(service: Service, sessionId: string, givenFor: string | null = null): Session {
  const { db, now } = service
  const found = db.get<PersonRow & { device_id: string }>(
    'SELECT person.*, device_id FROM session JOIN person ON person.id = person_id WHERE session.id = ?',
    sessionId,
  )!
  // The plain text leaves with the answer and can't be had again, as the table gets only its hash.
  const token = (kind: 'access' | 'refresh', expiresAt: number) => {
    const text = secret()
    db.run(
      'INSERT INTO token (hash, session_id, kind, expires_at, given_for) VALUES (?, ?, ?, ?, ?)',
      hashed(text),
      sessionId,
      kind,
      expiresAt,
      givenFor,
    )
    return text
  }
  for (const tokens of ['token', 'token_of_deleted'])
    db.run(`DELETE FROM ${tokens} WHERE expires_at <= ?`, now())
  // Runs after the expired tokens are deleted: an ended session is kept as long as one of its
  // tokens could still ask for the reason.
  db.run('DELETE FROM session WHERE ended IS NOT NULL AND id NOT IN (SELECT session_id FROM token)')
  db.run('UPDATE device SET last_seen_at = ? WHERE id = ?', now(), found.device_id)
  const [accessExpiresAt, refreshExpiresAt] = [now() + ACCESS_MS, now() + REFRESH_MS]
  return {
    accessToken: token('access', accessExpiresAt),
    accessExpiresAt,
    refreshToken: token('refresh', refreshExpiresAt),
    refreshExpiresAt,
    person: personRecord(service, found),
    deviceId: found.device_id,
    workspaceId: found.workspace_id,
    created: false,
  }
}

/**
 * `which` becomes part of the SQL, so it must be a condition written in the code, with values
 * passed through its placeholders. A session that has ended keeps its first reason.
 */
function endSessions({ db }: Service, reason: ErrorReason, which: string, ...values: string[]): void {
  db.run(`UPDATE session SET ended = ? WHERE ended IS NULL AND ${which}`, reason, ...values)
}

/** A line that is still open may belong to a session that isn't any more. */
export const isSignedIn = ({ db }: Service, personId: string, deviceId: string): boolean =>
  db.get(
    'SELECT 1 FROM session WHERE person_id = ? AND device_id = ? AND ended IS NULL',
    personId,
    deviceId,
  ) !== undefined

/** Takes a device off its person's account; its calls are refused with the reason. */
export function removeDevice(service: Service, deviceId: string, reason: ErrorReason): void {
  service.db.write(() => {
    // The session doesn't reference the device's row, so it outlives the deletion and its tokens
    // are refused with this reason. The device's own credential is simply unknown from then on.
    endSessions(service, reason, 'device_id = ?', deviceId)
    service.db.run('DELETE FROM device WHERE id = ?', deviceId)
  })
}

/** Before the account goes: each of its devices will ask for new tokens once more. */
export function rememberTokens({ db }: Service, personId: string): void {
  // Deleting the person takes sessions and tokens along, so this must run before. Access tokens
  // are left out: they are refused as run out, and the refresh that follows brings
  // `account_deleted`.
  db.run(
    `INSERT OR IGNORE INTO token_of_deleted
     SELECT hash, expires_at FROM token JOIN session ON session.id = session_id
     WHERE kind = 'refresh' AND person_id = ?`,
    personId,
  )
}

export function signOutEverywhere(service: Service, personId: string): void {
  const devices = service.db.all<{ id: string }>('SELECT id FROM device WHERE person_id = ?', personId)
  for (const { id } of devices) removeDevice(service, id, 'session_expired')
  service.db.run('DELETE FROM ai_tool WHERE person_id = ?', personId)
}

/** Tells who calls, or refuses when the route asks for more than the credentials give. */
export function authenticate(
  service: Service,
  headers: IncomingHttpHeaders,
  needs: keyof Callers,
): Caller | null {
  const [scheme, token] = (headers.authorization ?? '').split(' ')
  // A bearer token decides alone: a bad one is refused even on a route that is open to anyone, and
  // no device credential is tried instead.
  if (scheme === 'Bearer' && token) return inWorkspace(service, signedIn(service, token), headers)
  const credential = scheme === 'Device' ? token : headers['x-device-key']?.toString()
  const caller = credential ? device(service, credential, needs) : null
  // On a route for anyone the caller may be null, when no credential was sent.
  if (needs === 'anyone' || (needs === 'device' && caller)) return caller
  return refuse('unauthorized', 'Sign in first', { reason: 'sign_in_required' })
}

function signedIn({ db, now }: Service, token: string): SignedIn {
  const session = db.get<TokenRow>(`${TOKENS} WHERE hash = ? AND kind = 'access'`, hashed(token))
  // Comes before the check of the time, so that a token of an ended session gets the real reason
  // even when it has run out as well.
  if (session?.ended) return signedOut(session.ended)
  // An access token counts as used when the refresh that brought it was repeated, and a newer one
  // took its place.
  if (!session || session.used || session.expires_at <= now()) return signedOut('session_expired')
  // The token comes from the latest exchange, so that answer has arrived, and the refresh token
  // behind it can't be repeated any more. A token from before the exchange has another `given_for`
  // and changes nothing.
  if (session.unheard && session.unheard === session.given_for)
    db.run('UPDATE session SET unheard = NULL WHERE id = ?', session.session_id)
  return {
    deviceId: session.device_id,
    person: { id: session.id, email: session.email },
    workspaceId: session.workspace_id,
  }
}

/** A call belongs to the person's own workspace unless it names another of theirs. */
function inWorkspace(service: Service, caller: SignedIn, headers: IncomingHttpHeaders): SignedIn {
  // Node gives header names in small letters, so the constant must be lowered to match.
  const workspaceId = headers[WORKSPACE_HEADER.toLowerCase()]?.toString()
  return workspaceId
    ? { ...caller, workspaceId: workspaceFor(service, workspaceId, caller.person.id).id }
    : caller
}

/** A device that a person signed in on is refused by itself, except to sign in again. */
function device({ db }: Service, credential: string, needs: keyof Callers): Caller {
  const known = db.get<{ id: string; person_id: string | null }>(
    'SELECT id, person_id FROM device WHERE credential = ?',
    hashed(credential),
  )
  // An unknown credential is refused on every route, also where none would have been needed.
  if (!known) return signedOut('device_revoked')
  if (known.person_id && needs !== 'anyone') return signedOut('device_adopted')
  return { deviceId: known.id, person: null, workspaceId: null }
}

const SIGNED_OUT: Partial<Record<ErrorReason, string>> = {
  session_expired: 'The session has run out',
  refresh_reused: 'The refresh token was used before',
  device_adopted: 'The device belongs to an account now',
  device_revoked: 'The device was removed',
  account_deleted: 'The account was deleted',
}

const signedOut = (reason: ErrorReason): never =>
  refuse('unauthorized', SIGNED_OUT[reason] ?? 'Signed out', { reason })

/**
 * 32 random bytes give 43 characters that can stand in a header as they are.
 */
export const secret = (): string => randomBytes(32).toString('base64url')
/**
 * The same text must give the same hash, because tokens and credentials are found by it. Another
 * algorithm or encoding would make those already stored unfindable.
 */
export const hashed = (token: string): string => createHash('sha256').update(token).digest('base64url')
