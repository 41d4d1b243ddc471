import { EmailStarted, type LocalIds, type Platform, Session } from '@ravvel/contract/account'
import { AccountFailure } from '@ravvel/contract/errors'
import type { EmailStartAnswer, SignInAnswer } from '../../shared/records/account'
import type { Refusal } from '../../shared/records/result'
import type { ServicePlace } from '../service/client'
import { callService, recordIn } from './call'
import { mailAddress } from './mail-address'
import { refusal, reportableSignIn } from './sentences'

export interface SignInDeps extends ServicePlace {
  deviceName: string
  devicePlatform: Platform
  localIds(): LocalIds | null
  /** What this computer calls with while nobody is signed in; the person takes the device over. */
  deviceCredential(): Promise<string | null>
  signedIn(session: Session): Promise<void>
  onSignInFailure?(step: string, failure: unknown): void
}

/** Signing in with an address: by a mailed code, or by a password. */
export class SignIn {
  /** Aborts when one of them is complete: whatever was begun before comes too late then. */
  private open = new AbortController()

  constructor(private readonly deps: SignInDeps) {}

  readonly emailStart = (email: string): Promise<EmailStartAnswer> =>
    this.mailCode('email_start', '/v1/auth/email/start', email)

  readonly emailVerify = (email: string, code: string): Promise<SignInAnswer> =>
    this.step('email_verify', () =>
      this.signInBy('/v1/auth/email/verify', { email: mailAddress(email), code: code.trim() }),
    )

  /** Signs in, or registers a new person with this password. */
  readonly passwordSignIn = (email: string, password: string): Promise<SignInAnswer> =>
    this.step('password', () => this.signInBy('/v1/auth/password', { email: mailAddress(email), password }))

  readonly passwordResetStart = (email: string): Promise<EmailStartAnswer> =>
    this.mailCode('password_reset_start', '/v1/auth/password/reset/start', email)

  readonly passwordResetComplete = (email: string, code: string, password: string): Promise<SignInAnswer> =>
    this.step('password_reset_complete', () => {
      const proof = { email: mailAddress(email), code: code.trim(), password }
      return this.signInBy('/v1/auth/password/reset/complete', proof)
    })

  /** Makes the call that answers a session, and begins it; `signal` tells that the person changed their mind. */
  async signInBy(path: string, proof: object, signal?: AbortSignal): Promise<{ ok: true }> {
    const { devicePlatform: platform, deviceName: name } = this.deps
    const { signal: overtaken } = this.open
    const credential = await this.deps.deviceCredential()
    signal?.throwIfAborted()
    const local = this.deps.localIds()
    const answer = await callService(this.deps, 'POST', path, {
      body: { ...proof, ...(local && { local }), ...(!credential && { device: { platform, name } }) },
      headers: credential ? { authorization: `Device ${credential}` } : {},
    })
    signal?.throwIfAborted()
    overtaken.throwIfAborted()
    const session = recordIn(Session, answer)
    this.open.abort(new AccountFailure(0, 'cancelled', 'Somebody has signed in meanwhile'))
    this.open = new AbortController()
    await this.deps.signedIn(session)
    return { ok: true }
  }

  /** Takes one step of signing in; its failure becomes a sentence, and a report when it wasn't the person's doing. */
  async step<T>(step: string, take: () => Promise<T>): Promise<T | (Refusal & { reason?: string })> {
    try {
      return await take()
    } catch (error) {
      if (reportableSignIn(error)) this.deps.onSignInFailure?.(step, error)
      return refusal(error)
    }
  }

  private mailCode(step: string, path: string, email: string): Promise<EmailStartAnswer> {
    return this.step(step, async () => {
      const answer = await callService(this.deps, 'POST', path, {
        body: { email: mailAddress(email) },
      })
      const { devCode } = recordIn(EmailStarted, answer)
      return { ok: true as const, ...(devCode && { devCode }) }
    })
  }
}
