/*
 * Serves the pages a browser opens and the calls that lead to them. The application posts for a
 * handoff and gets a link with a token; opening that link at /web uses the token up and signs the
 * browser in with a cookie. The table handoff connects the two steps and holds the token's hash,
 * the person and the page they asked for. The routes for joining and downloading only show a plain
 * page, and one more mails the download link.
 */
import { SendDownloadLinkRequest, SendDownloadLinkResponse } from '@ravvel/contract/account'
import { WebHandoff, WebHandoffRequest } from '@ravvel/contract/web'
import { escaped, plainPage } from '../plain-page'
import { refuse } from '../refusal'
import { Reply } from '../router'
import type { Area } from '../service'
import { BROWSER, cookieFor, visitor } from './browser'
import type { PersonRow } from './people'
import { createSession, hashed, secret } from './sessions'

const HANDOFF_MS = 2 * 60_000
/**
 * Lets through "/", "/account", "/account/delete" and "/join/" with a token of word characters,
 * dots and hyphens. Anything else is refused, such as "/join/" alone or an address on another
 * host.
 */
const TARGETS = /^\/(account(\/delete)?|join\/[\w.-]+)?$/

/** What a browser sees. The web application isn't part of this service: its links open one plain page each. */
export const web: Area = (service) => {
  const { db, migrate, now, route, address, mail } = service
  migrate('web', [
    `CREATE TABLE handoff (
      token TEXT PRIMARY KEY,
      person_id TEXT NOT NULL REFERENCES person ON DELETE CASCADE,
      next TEXT NOT NULL,
      expires_at INTEGER NOT NULL
    );`,
  ])

  route(
    'POST /v1/web/handoff',
    { body: WebHandoffRequest, answer: WebHandoff },
    ({ body: { next = '/' }, caller }) => {
      if (!TARGETS.test(next)) refuse('bad_request', 'No such page')
      // The token itself goes only into the link; the table gets its hash, which is also what /web
      // looks it up by.
      const token = secret()
      const expiresAt = now() + HANDOFF_MS
      // Tokens that nobody opened are cleared out whenever a new one is made, so the table needs
      // no other cleaning. A row ends at the very millisecond of expires_at, just as /web counts
      // it.
      db.run('DELETE FROM handoff WHERE expires_at <= ?', now())
      db.run('INSERT INTO handoff VALUES (?, ?, ?, ?)', hashed(token), caller.person.id, next, expiresAt)
      return { url: `${address()}/web?token=${token}`, expiresAt }
    },
  )

  route('GET /web', { auth: 'anyone' }, (call) => {
    const token = hashed(call.query.get('token') ?? '')
    const found = db.get<PersonRow & { next: string }>(
      'SELECT person.*, next FROM handoff JOIN person ON person.id = person_id WHERE token = ? AND expires_at > ?',
      token,
      now(),
    )
    // Deleted whether or not the lookup found it valid, and before the page is made, so a link
    // works once. The row in `found` was read before and can still be used.
    db.run('DELETE FROM handoff WHERE token = ?', token)
    if (!found) return plainPage('This link has ended', '<p>Open the page again from Ravvel.</p>')
    const { body, headers } = plainPage(
      'You’re signed in',
      `<p>You are ${escaped(found.email)}, and asked for the page <code>${escaped(found.next)}</code>.
       This local service has no web application: change your account in Ravvel itself.</p>`,
    )
    // The notes that are shared with them open here from now on.
    const cookie =
      visitor(service, call) === found.id
        ? {}
        : cookieFor(service, createSession(service, { person: found, created: false, device: BROWSER }))
    // A browser that already belongs to this person gets no cookie headers and no further session,
    // so opening several links doesn't pile up sessions.
    return new Reply(body, { ...headers, ...cookie })
  })

  // The token is encoded for its place in the link first and escaped for the HTML around it
  // second.
  route('GET /join/:token', { auth: 'anyone' }, ({ params: { token } }) =>
    plainPage(
      'Join a workspace on Ravvel',
      `<p><a href="ravvel-dev://join/${escaped(encodeURIComponent(token))}">Open Ravvel</a></p>`,
    ),
  )

  route(
    'POST /v1/account/send-download-link',
    { body: SendDownloadLinkRequest, answer: SendDownloadLinkResponse },
    ({ body: { target }, caller }) => {
      // The mail goes to the caller's own address; the request chooses nothing but the target.
      const { email: emailedTo } = caller.person
      const url = `${address()}/download/${target}`
      mail(emailedTo, `get Ravvel at ${url}`)
      return { ok: true as const, emailedTo, target, url }
    },
  )

  route('GET /download/:target', { auth: 'anyone' }, () =>
    plainPage(
      'Get Ravvel',
      '<p>This local service has nothing to download: build the application yourself.</p>',
    ),
  )
}
