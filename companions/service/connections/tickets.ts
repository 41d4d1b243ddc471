/*
 * Lets a browser without a sign-in act for the person who started a connection. newTicket hands
 * out a token for one purpose, ticketFor finds its person and workspace while it lasts, and
 * useTicket ends it. Looking it up doesn't use it up, so a page can be shown first and the ticket
 * spent later.
 */
import { hashed, secret } from '../accounts/sessions'
import type { SignedIn } from '../router'
import type { Area, Service } from '../service'

const OPEN_MS = 15 * 60_000

/** A browser that the application opens to connect something shows by its ticket for whom. */
export const tickets: Area = ({ migrate }) => {
  migrate('tickets', [
    `CREATE TABLE ticket (
      token TEXT PRIMARY KEY,
      person_id TEXT NOT NULL REFERENCES person ON DELETE CASCADE,
      workspace_id TEXT NOT NULL,
      what TEXT NOT NULL,
      expires_at INTEGER NOT NULL
    );`,
  ])
}

export interface Ticket {
  person_id: string
  workspace_id: string
}

export function newTicket({ db, now }: Service, caller: SignedIn, what: string): string {
  const token = secret()
  db.run('DELETE FROM ticket WHERE expires_at <= ?', now())
  // The table holds just the hash; the token itself exists in the returned value, so lookups hash
  // what they are given.
  db.run(
    'INSERT INTO ticket VALUES (?, ?, ?, ?, ?)',
    hashed(token),
    caller.person.id,
    caller.workspaceId,
    what,
    now() + OPEN_MS,
  )
  return token
}

export const ticketFor = ({ db, now }: Service, token: string, what: string): Ticket | undefined =>
  db.get<Ticket>(
    'SELECT person_id, workspace_id FROM ticket WHERE token = ? AND what = ? AND expires_at > ?',
    hashed(token),
    what,
    now(),
  )

/** It serves once. */
export const useTicket = ({ db }: Service, token: string): void =>
  void db.run('DELETE FROM ticket WHERE token = ?', hashed(token))
