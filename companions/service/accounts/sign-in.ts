/*
 * Answers the requests that turn a mailed code, a password, or a Google or Apple identity into a
 * session. The ways that prove the address go through signInAs, which finds the person, clears an
 * unproven account and then creates the session. A password says nothing about who owns the
 * address, so that route creates its session directly and leaves the account as unproven as it
 * was. Codes are sent and used up under a purpose, 'sign-in' or 'password', which has to agree
 * between the two steps.
 */
import {
  AppleSignIn,
  type DeviceInfo,
  EmailStart,
  EmailStarted,
  EmailVerify,
  GoogleSignIn,
  type LocalIds,
  PasswordResetComplete,
  PasswordResetStart,
  PasswordSignIn,
  Session,
} from '@ravvel/contract/account'
import { text } from '@ravvel/contract/values'
import type { Caller } from '../router'
import type { Area, Service } from '../service'
import { sendCode, useCode } from './codes'
import { checkPassword, refuseWeak, setPassword } from './passwords'
import { personFor } from './people'
import { identityIn } from './providers'
import { createSession, signOutEverywhere } from './sessions'

/** Short ones are let through here, to be refused with the reason "password_weak". */
const anyPassword = { password: text(0, 128) }

/** The ways to sign in; each ends in a session. */
export const signIn: Area = (service) => {
  const { route } = service
  const session = { auth: 'anyone', answer: Session } as const
  const codeMailed = { auth: 'anyone', answer: EmailStarted } as const

  route('POST /v1/auth/email/start', { ...codeMailed, body: EmailStart }, ({ body }) =>
    sendCode(service, body.email, 'sign-in'),
  )
  route('POST /v1/auth/email/verify', { ...session, body: EmailVerify }, ({ body, caller }) => {
    useCode(service, body.email, 'sign-in', body.code)
    return signInAs(service, caller, body)
  })

  route(
    'POST /v1/auth/password',
    { ...session, body: PasswordSignIn.extend(anyPassword) },
    async ({ body, caller }) => {
      refuseWeak(body.password)
      const { person, created } = personFor(service, body.email, body)
      // An address without an account gets one here, with this password as its first. For a known
      // person the password goes to checkPassword instead.
      if (created) await setPassword(service, person.id, body.password)
      else await checkPassword(service, person.id, body.password)
      return createSession(service, { person, created, deviceId: caller?.deviceId, device: body.device })
    },
  )
  route('POST /v1/auth/password/reset/start', { ...codeMailed, body: PasswordResetStart }, ({ body }) =>
    sendCode(service, body.email, 'password'),
  )
  route(
    'POST /v1/auth/password/reset/complete',
    { ...session, body: PasswordResetComplete.extend(anyPassword) },
    async ({ body, caller }) => {
      // Comes before useCode, so a request with a weak password ends before its code is touched.
      refuseWeak(body.password)
      useCode(service, body.email, 'password', body.code)
      // Has to come before setPassword: for an unproven person takeOver deletes the password row,
      // and would delete the new one if that were stored first.
      const answer = signInAs(service, caller, body)
      await setPassword(service, answer.person.id, body.password)
      return answer
    },
  )

  // The result of identityIn is spread last, so its fields win over those of the same name in the
  // body.
  route('POST /v1/auth/google', { ...session, body: GoogleSignIn }, ({ body, caller }) =>
    signInAs(service, caller, { ...body, ...identityIn(body) }),
  )
  // Only the address comes from the identity here; the other fields stay as the body gave them.
  route('POST /v1/auth/apple', { ...session, body: AppleSignIn }, ({ body, caller }) =>
    signInAs(service, caller, { ...body, email: identityIn(body).email }),
  )
}

/**
 * Callers must have proof of the address before they pass it on, because signInAs marks the person
 * as proven on the strength of it.
 */
interface Proven {
  email: string
  name?: string
  device?: DeviceInfo
  local?: LocalIds
}

export function signInAs(service: Service, caller: Caller | null, proven: Proven): Session {
  const known = personFor(service, proven.email, proven)
  // Runs before createSession, since signOutEverywhere would otherwise end the new session along
  // with the old ones.
  if (!known.person.proven) takeOver(service, known.person.id)
  return createSession(service, { ...known, deviceId: caller?.deviceId, device: proven.device })
}

/** Whoever registered with the address alone may have been somebody else: they are out, and their password is gone. */
function takeOver(service: Service, personId: string): void {
  const { db } = service
  db.write(() => {
    signOutEverywhere(service, personId)
    db.run('DELETE FROM password WHERE person_id = ?', personId)
    // Once this is set, signInAs skips takeOver, so a password chosen later outlives further
    // sign-ins.
    db.run('UPDATE person SET proven = 1 WHERE id = ?', personId)
  })
}
