/*
 * Registers the two routes of signing in by a mailed code: one sends the code, the other uses it
 * and answers a session. Both name the purpose 'sign-in', which has to be the same for the code to
 * be found again.
 */
import {
  type DeviceInfo,
  EmailStart,
  EmailStarted,
  EmailVerify,
  type LocalIds,
  Session,
} from '@ravvel/contract/account'
import type { Caller } from '../router'
import type { Area, Service } from '../server'
import { sendCode, useCode } from './codes'
import { personFor } from './people'
import { createSession } from './sessions'

/** The ways to sign in; each proves an e-mail address and ends in a session. */
export const signIn: Area = (service) => {
  const { route } = service

  route('POST /v1/auth/email/start', { auth: 'anyone', body: EmailStart, answer: EmailStarted }, ({ body }) =>
    sendCode(service, body.email, 'sign-in'),
  )
  route(
    'POST /v1/auth/email/verify',
    { auth: 'anyone', body: EmailVerify, answer: Session },
    ({ body, caller }) => {
      // Has to stand before signInAs, which takes the address as proven and checks nothing itself.
      useCode(service, body.email, 'sign-in', body.code)
      return signInAs(service, caller, body)
    },
  )
}

interface Proven {
  email: string
  name?: string
  device?: DeviceInfo
  local?: LocalIds
}

function signInAs(service: Service, caller: Caller | null, { email, name, device, local }: Proven): Session {
  // Name and local ids go to personFor, while the device goes to the session alone.
  const known = personFor(service, email, { name, local })
  return createSession(service, { ...known, deviceId: caller?.deviceId, device })
}
