/*
 * Issues codes by mail and redeems them, for signing in and for setting a password. sendCode
 * stores a hash with an expiry one hour ahead, and useCode looks the hash up under the same
 * address and purpose. Addresses are lowercased in both, so spelling doesn't matter.
 */
import { randomInt } from 'node:crypto'
import type { EmailStarted } from '@ravvel/contract/account'
import { refuse } from '../refusal'
import type { Area, Service } from '../service'
import { hashed } from './sessions'

const HOUR_MS = 60 * 60_000
const CODES_PER_HOUR = 10
const WRONG_TRIES = 5

/** The six-digit codes that prove an e-mail address. The answer carries the code, too. */
export const codes: Area = ({ migrate }) => {
  migrate('codes', [
    `CREATE TABLE mailed_code (
      email TEXT NOT NULL,
      code TEXT NOT NULL,
      purpose TEXT NOT NULL,
      expires_at INTEGER NOT NULL,
      wrong_tries INTEGER NOT NULL DEFAULT 0
    );`,
  ])
}

type Purpose = 'sign-in' | 'password'

export function sendCode({ db, now, mail }: Service, address: string, purpose: Purpose): EmailStarted {
  const email = address.toLowerCase()
  // Rows stay for an hour after they expire, so that useCode can still tell an expired code from a
  // wrong one.
  db.run('DELETE FROM mailed_code WHERE expires_at <= ?', now() - HOUR_MS)
  // Codes live for an hour, so the unexpired ones are those sent within the last hour. Both
  // purposes count towards the limit; codes already used are deleted and don't.
  const sent = db.all<{ expires_at: number }>(
    'SELECT expires_at FROM mailed_code WHERE email = ? AND expires_at > ? ORDER BY expires_at',
    email,
    now(),
  )
  if (sent.length >= CODES_PER_HOUR) {
    // Seconds until the oldest code expires and frees a place: sent 50 minutes ago, it gives 600.
    const retryAfter = (sent[0]!.expires_at - now()) / 1000
    refuse('rate_limited', 'Too many codes were sent to this address', { reason: 'code_limit', retryAfter })
  }
  const devCode = String(randomInt(1_000_000)).padStart(6, '0')
  const expiresAt = now() + HOUR_MS
  db.run(
    'INSERT INTO mailed_code (email, code, purpose, expires_at) VALUES (?, ?, ?, ?)',
    email,
    hashed(devCode),
    purpose,
    expiresAt,
  )
  mail(email, `the code is ${devCode}`)
  return { expiresAt, devCode }
}

/** Uses the code up, or refuses it. Every code of the last hour serves, since mails overtake one another. */
export function useCode({ db, now }: Service, address: string, purpose: Purpose, code: string): void {
  const email = address.toLowerCase()
  const sent = db.all<{ code: string; expires_at: number; wrong_tries: number }>(
    'SELECT code, expires_at, wrong_tries FROM mailed_code WHERE email = ? AND purpose = ?',
    email,
    purpose,
  )
  const valid = sent.filter((it) => it.expires_at > now())
  const open = valid.filter((it) => it.wrong_tries < WRONG_TRIES)
  const expired = () => refuse('unauthorized', 'That code has expired', { reason: 'code_expired' })
  // After too many wrong tries it doesn't help to wait, but to ask for a new one.
  if (valid.length > 0 && open.length === 0) expired()
  const given = sent.find((it) => it.code === hashed(code))
  if (!given) {
    // Which code was meant is unknown, so a wrong try counts against each one for this purpose.
    db.run(
      'UPDATE mailed_code SET wrong_tries = wrong_tries + 1 WHERE email = ? AND purpose = ?',
      email,
      purpose,
    )
    refuse('unauthorized', 'That code is wrong', { reason: 'code_invalid' })
  }
  if (!open.includes(given!)) expired()
  // One success ends the others as well.
  db.run('DELETE FROM mailed_code WHERE email = ? AND purpose = ?', email, purpose)
}
