/*
 * Signs people in on a plain web page and keeps their browser signed in with a cookie. The same
 * form is posted twice: first with an address, which mails a code, then with the code, which opens
 * a session for a device called "Browser". cookieFor ties a random token to that person and
 * device, and visitor later turns the cookie back into a person's id. The table holds only the
 * token's hash.
 */
import type { DeviceInfo, Session } from '@ravvel/contract/account'
import { email } from '@ravvel/contract/values'
import { escaped, plainPage } from '../plain-page'
import { Refusal } from '../refusal'
import { type Call, Reply } from '../router'
import type { Area, Service } from '../service'
import { sendCode, useCode } from './codes'
import { hashed, isSignedIn, secret } from './sessions'
import { signInAs } from './sign-in'

const COOKIE = 'ravvel_browser'
const STAYS_MS = 30 * 24 * 60 * 60_000
/** The pages that a browser may return to. */
const PAGES = /^\/([nt]\/[\w-]+|mcp)$/

/** People who open a note's page: their browser is one of their devices, and ends with it. */
export const browser: Area = (service) => {
  const { migrate, route } = service
  migrate('browser', [
    `CREATE TABLE browser (
      token TEXT PRIMARY KEY,
      person_id TEXT NOT NULL REFERENCES person ON DELETE CASCADE,
      device_id TEXT NOT NULL,
      expires_at INTEGER NOT NULL
    );`,
  ])

  route('POST /browser', { auth: 'anyone' }, async (call) => {
    const form = await call.form(10_000)
    const field = (name: string) => form.get(name)?.toString().trim() ?? ''
    // A target that doesn't match PAGES, such as another host, is replaced by the start page, so
    // the form can't send people elsewhere.
    const next = PAGES.test(field('next')) ? field('next') : '/'
    const { data: address } = email.safeParse(field('email'))
    if (!address) return signInPage(next, { problem: 'Enter your email address.' })
    try {
      if (!field('code')) {
        sendCode(service, address, 'sign-in')
        return signInPage(next, { address })
      }
      useCode(service, address, 'sign-in', field('code'))
    } catch (error) {
      // Only refusals, such as a wrong code or too many codes, become a message on the page. Other
      // errors go on to the caller.
      if (!(error instanceof Refusal)) throw error
      return signInPage(next, { address, problem: `${error.message}.` })
    }
    const session = signInAs(service, null, { email: address, device: BROWSER })
    // Status 303 makes the browser fetch the next page with GET instead of posting the form again.
    return new Reply('', { Location: next, ...cookieFor(service, session) }, 303)
  })
}

export const BROWSER: DeviceInfo = { platform: 'other', name: 'Browser' }

/** Keeps a browser signed in, with the session that it was given as a device. */
export function cookieFor(
  { db, now }: Service,
  { person, deviceId }: Pick<Session, 'person' | 'deviceId'>,
): { 'Set-Cookie': string } {
  const token = secret()
  db.run('DELETE FROM browser WHERE expires_at <= ?', now())
  // Row and cookie end together after 30 days; the cookie counts in seconds, so 2,592,000,000 ms
  // become 2,592,000.
  db.run('INSERT INTO browser VALUES (?, ?, ?, ?)', hashed(token), person.id, deviceId, now() + STAYS_MS)
  return { 'Set-Cookie': `${COOKIE}=${token}; Path=/; HttpOnly; SameSite=Lax; Max-Age=${STAYS_MS / 1000}` }
}

/** Who is signed in in the browser that calls. */
export function visitor(service: Service, call: Pick<Call, 'header'>): string | null {
  // The name must stand at the start or after a semicolon, so a cookie whose name merely ends the
  // same way doesn't match.
  const token = new RegExp(`(?:^|; *)${COOKIE}=([\\w-]+)`).exec(call.header('cookie') ?? '')?.[1]
  if (!token) return null
  const found = service.db.get<{ person_id: string; device_id: string }>(
    'SELECT person_id, device_id FROM browser WHERE token = ? AND expires_at > ?',
    hashed(token),
    service.now(),
  )
  // A row that hasn't expired is not enough: the device must still be signed in, so signing out
  // elsewhere ends the browser too.
  return found && isSignedIn(service, found.person_id, found.device_id) ? found.person_id : null
}

/** Asks for an address, and then for the code that was mailed to it. */
export function signInPage(
  next: string,
  { address = '', problem = '', title = 'Sign in to see this note' } = {},
): Reply {
  const hidden = (name: string, value: string) =>
    `<input type="hidden" name="${name}" value="${escaped(value)}">`
  return plainPage(
    title,
    `${problem && `<p role="alert">${escaped(problem)}</p>`}
<form method="post" action="/browser">
  ${hidden('next', next)}
  ${
    address
      ? `${hidden('email', address)}
  <p>We sent a code to ${escaped(address)}.</p>
  <label>Code <input name="code" inputmode="numeric" autocomplete="one-time-code" required autofocus></label>`
      : '<label>Email <input type="email" name="email" autocomplete="email" required autofocus></label>'
  }
  <button>Continue</button>
</form>`,
  )
}
