/*
 * Keeps one salted scrypt hash per person and checks passwords against it. Wrong tries are counted
 * in the same row, and the fifth in a row locks the password for 15 minutes.
 */
import { randomBytes, scrypt, timingSafeEqual } from 'node:crypto'
import { promisify } from 'node:util'
import { refuse } from '../refusal'
import type { Area, Service } from '../service'

const LOCK_MS = 15 * 60_000
const WRONG_TRIES = 5
const MIN_LENGTH = 8

export const passwords: Area = ({ migrate }) => {
  migrate('passwords', [
    `CREATE TABLE password (
      person_id TEXT PRIMARY KEY REFERENCES person ON DELETE CASCADE,
      salt TEXT NOT NULL,
      hash TEXT NOT NULL,
      wrong_tries INTEGER NOT NULL DEFAULT 0,
      locked_until INTEGER NOT NULL DEFAULT 0
    );`,
  ])
}

const derive = promisify<string, string, number, Buffer>(scrypt)
const hashOf = async (password: string, salt: string): Promise<string> =>
  (await derive(password, salt, 32)).toString('base64url')

export function refuseWeak(password: string): void {
  if (password.length < MIN_LENGTH)
    refuse('bad_request', `A password has at least ${MIN_LENGTH} characters`, { reason: 'password_weak' })
}

/**
 * Doesn't check the length; that is left to refuseWeak. Replacing the row also resets its tries
 * and lock to 0.
 */
export async function setPassword({ db }: Service, personId: string, password: string): Promise<void> {
  const salt = randomBytes(16).toString('base64url')
  const hash = await hashOf(password, salt)
  db.run('INSERT OR REPLACE INTO password (person_id, salt, hash) VALUES (?, ?, ?)', personId, salt, hash)
}

export async function checkPassword({ db, now }: Service, personId: string, password: string): Promise<void> {
  const kept = db.get<{ salt: string; hash: string; wrong_tries: number; locked_until: number }>(
    'SELECT * FROM password WHERE person_id = ?',
    personId,
  )
  if (!kept) return refuse('conflict', 'This account has no password', { reason: 'password_not_set' })
  const locked = (until: number) => {
    // From milliseconds to seconds: a lock of 15 minutes gives 900.
    const retryAfter = (until - now()) / 1000
    return refuse('rate_limited', 'Too many wrong passwords', { reason: 'password_locked', retryAfter })
  }
  // Refused before counting, so tries during a lock don't prolong it.
  if (kept.locked_until > now()) locked(kept.locked_until)
  // Counted before the slow comparison, so that many tries at once don't slip past the limit.
  db.run('UPDATE password SET wrong_tries = wrong_tries + 1 WHERE person_id = ?', personId)
  const hash = await hashOf(password, kept.salt)
  const setTries = (tries: number, until: number) =>
    db.run(
      'UPDATE password SET wrong_tries = ?, locked_until = ? WHERE person_id = ?',
      tries,
      until,
      personId,
    )
  // timingSafeEqual throws on unequal lengths; both sides are 32 bytes in base64url, so the
  // lengths match.
  if (timingSafeEqual(Buffer.from(hash), Buffer.from(kept.hash))) {
    setTries(0, 0)
    return
  }
  // kept was read before this try was counted, hence the + 1: with 4 earlier misses this is the
  // fifth. The count restarts at 0, which leaves five new tries after the lock.
  if (kept.wrong_tries + 1 >= WRONG_TRIES) {
    setTries(0, now() + LOCK_MS)
    locked(now() + LOCK_MS)
  }
  refuse('unauthorized', 'The address or the password is wrong', { reason: 'invalid_credentials' })
}
