import { isDeepStrictEqual } from 'node:util'
import { type LocalIds, Session, WORKSPACE_HEADER } from '@ravvel/contract/account'
import { AccountFailure } from '@ravvel/contract/errors'
import { t } from '../../shared/i18n'
import type { AccountView } from '../../shared/records/account'
import { messageOf } from '../message-of'
import { withRecovery } from '../service/auth'
import { callService, isOffline, type Method, recordIn } from './call'
import { Device, type DeviceDeps } from './device'
import { FormerSessions } from './former-sessions'
import { readSession, type StoredSession, serviceOf, writeSession } from './stored-session'

/** Google and Apple know the application by these; empty ones are left to the service. */
export interface ProviderSettings {
  googleClientId: string
  appleServicesId: string
  appleRedirectUri: string
}

export interface AccountDeps extends Omit<DeviceDeps, 'onRegistered'> {
  /** The picked workspace; null is the person's own. */
  workspaceId(): string | null
  setWorkspaceId(id: string | null): void
  /** The ids of what was made on this computer before anybody signed in. */
  localIds(): LocalIds | null
  providers(): ProviderSettings
  openExternal(address: string): Promise<void>
  /** Where a service for development plays Google and Apple; else they have their own pages. */
  signInPages?: string
  onSignInFailure?(step: string, failure: unknown): void
  log(line: string): void
  now?(): number
}

export interface SessionInfo {
  accessToken: string
  personId: string
  /** The person's own workspace. */
  workspaceId: string
}

export type SessionEvent = 'loaded' | 'signedIn' | 'refreshed' | 'signedOut'

export interface PersonInfo {
  personId: string
  email: string
  name: string | null
  ownWorkspaceId: string
}

/** A token is renewed this long before it runs out, so that none runs out on its way. */
const REFRESH_MARGIN_MS = 60_000
/** Calls that were sent with the former token are refused until then; the new one serves them too. */
const JUST_RENEWED_MS = 10_000
const SIGN_OUT_MS = 5000

/** A session that counts no more here; of a former one, only the refresh token was kept. */
type EndedSession = { person: { id: string }; refreshToken: string; accessToken?: string }

const bearer = (token: string) => ({ authorization: `Bearer ${token}` })

/** Keeps the person signed in: their session and its renewal, and what signs every call to the service. */
export abstract class SessionKeeper {
  protected session: StoredSession | null
  protected offline = false
  /** The sentence that tells why the session ended. */
  protected notice: string | null = null
  /** It ended because its account was deleted. */
  protected deleted = false
  /** The service ended it, and not its person, who may go on with what they were doing once they are back. */
  cutOff = false
  /** Counts sign-ins and sign-outs: an answer that was asked for before the last one changes nothing. */
  protected epoch = 0
  protected readonly device: Device
  private readonly former: FormerSessions
  private service: string
  private renewedAt = Number.NEGATIVE_INFINITY
  private renewal: Promise<void> | null = null
  private timer: NodeJS.Timeout | undefined
  private told: AccountView | null = null
  private readonly viewListeners = new Set<(view: AccountView) => void>()
  private readonly sessionListeners = new Set<(event: SessionEvent, info: SessionInfo | null) => void>()
  private readonly deletionListeners = new Set<(personId: string) => void>()

  constructor(protected readonly deps: AccountDeps) {
    this.service = serviceOf(deps.serviceUrl())
    this.session = readSession(deps.secrets, this.service)
    this.former = new FormerSessions(deps.secrets)
    this.device = new Device({
      ...deps,
      onRegistered: (offline) => {
        this.offline = offline
        this.emit()
      },
    })
    this.schedule()
  }

  abstract view(): AccountView
  /** Reads the account again. */
  abstract refreshMe(): Promise<void>
  /** Whatever belongs to the person of the last session goes. */
  protected abstract forgetPerson(): void

  onChange(listener: (view: AccountView) => void): () => void {
    this.viewListeners.add(listener)
    return () => this.viewListeners.delete(listener)
  }

  onSession(listener: (event: SessionEvent, info: SessionInfo | null) => void): () => void {
    this.sessionListeners.add(listener)
    return () => this.sessionListeners.delete(listener)
  }

  /** The account of somebody who was signed in here is gone for good, and its person wants nothing of it kept. */
  onAccountDeleted(listener: (personId: string) => void): () => void {
    this.deletionListeners.add(listener)
    return () => this.deletionListeners.delete(listener)
  }

  sessionInfo(): SessionInfo | null {
    if (!this.session) return null
    const { accessToken, person, workspaceId } = this.session
    return { accessToken, personId: person.id, workspaceId }
  }

  person(): PersonInfo | null {
    if (!this.session) return null
    const { person, workspaceId } = this.session
    return { personId: person.id, email: person.email, name: person.name, ownWorkspaceId: workspaceId }
  }

  /** For calls that must not renew anything: null once the token has run out. */
  liveToken(): { token: string; personId: string } | null {
    if (!this.session || this.timeLeft(this.session) <= 0) return null
    return { token: this.session.accessToken, personId: this.session.person.id }
  }

  async freshAccessToken(): Promise<string | null> {
    await this.refresh(true).catch(() => {})
    return this.session?.accessToken ?? null
  }

  ownWorkspaceId(): string | null {
    return this.session?.workspaceId ?? null
  }

  activeWorkspaceId(): string | null {
    return this.session && (this.deps.workspaceId() ?? this.session.workspaceId)
  }

  /** Tells of the session that was kept from the last run. */
  announceLoaded(): void {
    if (this.session) this.emitSession('loaded')
  }

  /** Learns whose account was deleted after they had signed out here, and ends what a sign-out offline left open. */
  async askAfterFormer(): Promise<void> {
    this.keep(() => this.former.forget(({ refreshExpiresAt }) => refreshExpiresAt <= this.now()))
    const sessions = this.former.all().filter(({ service }) => service === this.service)
    await Promise.allSettled(sessions.map((session) => this.endAtService(session)))
  }

  ensureDevice(): Promise<void> {
    return this.device.ensure()
  }

  forgetDevice(): void {
    this.device.forget()
  }

  /** What signs a call of the other clients; empty while there is nothing to sign with. */
  async authHeaders(): Promise<Record<string, string>> {
    await this.refresh().catch(() => {})
    if (!this.session) return this.device.headers()
    const picked = this.deps.workspaceId()
    const isElsewhere = picked !== null && picked !== this.session.workspaceId
    const headers = { Authorization: `Bearer ${this.session.accessToken}` }
    return isElsewhere ? { ...headers, [WORKSPACE_HEADER]: picked } : headers
  }

  /** After a 401: whether the call deserves one more try. */
  async recover(reason?: string): Promise<boolean> {
    if (!this.session) return this.device.recover()
    const { deviceCalls } = this.deps
    if (!isExpired(reason)) {
      this.endSession(t('workspace.auth.error.signedOut'), reason !== 'account_deleted')
      return deviceCalls
    }
    const isRenewed = await this.refresh(true).then(
      () => true,
      () => false,
    )
    return this.session ? isRenewed : deviceCalls
  }

  /** Renews the access token when it is about to run out, or in any case; whoever asks meanwhile waits along. */
  async refresh(force = false): Promise<void> {
    this.followService()
    if (!this.session || (!force && this.timeLeft(this.session) >= REFRESH_MARGIN_MS)) return
    const sinceRenewal = this.now() - this.renewedAt
    if (sinceRenewal >= 0 && sinceRenewal < JUST_RENEWED_MS) return
    if (!this.renewal) {
      const renewal = this.renew(this.session.refreshToken).finally(() => {
        if (this.renewal === renewal) this.renewal = null
        this.emit()
      })
      this.renewal = renewal
    }
    await this.renewal
  }

  /** One call of the signed-in person; `inWorkspace` places it in the picked workspace. */
  authed(method: Method, path: string, body?: unknown, inWorkspace = false): Promise<unknown> {
    const { epoch } = this
    const isSameSession = () => this.session !== null && this.epoch === epoch
    const recover = async (reason?: string) => {
      if (!isSameSession()) return false
      // Should this fail, its reason is told: the person is still signed in.
      if (isExpired(reason)) await this.refresh(true)
      return this.recover(reason)
    }
    return withRecovery({ recover }, async () => {
      await this.refresh().catch(() => {})
      if (!this.session || !isSameSession()) throw signInRequired()
      const picked = inWorkspace ? this.deps.workspaceId() : null
      const headers = { ...bearer(this.session.accessToken), ...(picked && { [WORKSPACE_HEADER]: picked }) }
      return this.heard(callService(this.deps, method, path, { body, headers }))
    })
  }

  /** Signs out here at once; the service hears of it when it can. */
  async signOut(): Promise<{ ok: true }> {
    const { session } = this
    if (!session) return { ok: true }
    this.endSession()
    await this.endAtService(session).catch((error) => {
      this.deps.log(`sign-out call failed: ${messageOf(error)}`)
    })
    await this.becomeDevice()
    return { ok: true }
  }

  /** Ends the person's sessions on all their devices, this one included. */
  async signOutEverywhere(): Promise<void> {
    await this.authed('POST', '/v1/auth/sign-out-everywhere')
    this.endSession()
    await this.becomeDevice()
  }

  /** A session belongs to the service that gave it; no other may see its tokens. */
  followService(): void {
    const service = serviceOf(this.deps.serviceUrl())
    if (service === this.service) return
    if (this.session) this.endSession()
    else this.forgetDevice()
    this.service = service
  }

  dismissNotice(): void {
    this.notice = null
    this.deleted = false
    this.emit()
  }

  dispose(): void {
    clearTimeout(this.timer)
  }

  /** Every way to sign in ends here. Whoever was signed in until now isn't any more, and takes along what is theirs. */
  protected async signedIn({ created, ...session }: Session): Promise<void> {
    const before = this.session
    if (before) {
      this.endSession()
      // The service has ended it already where both are of the same device.
      if (before.deviceId !== session.deviceId) void this.endAtService(before).catch(() => {})
    }
    this.forgetSession()
    this.keep(() => this.former.forget(({ person }) => person.id === session.person.id))
    this.offline = false
    this.store(session)
    this.deps.log(`signed in (${created ? 'new' : 'returning'} person)`)
    this.emitSession('signedIn')
    await this.refreshMe()
  }

  protected endSession(notice: string | null = null, cutOff = false): void {
    const { session } = this
    this.forgetSession()
    this.notice = notice
    this.cutOff = cutOff
    if (session) this.keep(() => this.former.add(session, this.service))
    this.keep(() => {
      this.deps.secrets.set('session', null)
      this.forgetDevice()
    })
    this.emitSession('signedOut')
    this.emit()
  }

  protected store(session: StoredSession): void {
    this.session = session
    this.keep(() => writeSession(this.deps.secrets, session, this.service))
    this.schedule()
  }

  /** Tells only what is new: whoever asks the service again at every change would otherwise never end. */
  protected emit(): void {
    const view = this.view()
    if (isDeepStrictEqual(view, this.told)) return
    this.told = view
    this.tell(this.viewListeners, (listener) => listener(view))
  }

  protected now(): number {
    return (this.deps.now ?? Date.now)()
  }

  private forgetSession(): void {
    clearTimeout(this.timer)
    this.epoch += 1
    this.session = null
    this.notice = null
    this.deleted = false
    this.renewal = null
    this.renewedAt = Number.NEGATIVE_INFINITY
    this.forgetPerson()
    this.keep(() => this.deps.setWorkspaceId(null))
  }

  /** A disk that takes nothing may cost the next start its session, but not this one. */
  private keep(write: () => void): void {
    try {
      write()
    } catch (error) {
      this.deps.log(`the session could not be written: ${messageOf(error)}`)
    }
  }

  private emitSession(event: SessionEvent): void {
    const info = this.sessionInfo()
    this.tell(this.sessionListeners, (listener) => listener(event, info))
  }

  /** What fails in one listener concerns neither the others nor the session. */
  private tell<Listener>(listeners: Set<Listener>, how: (listener: Listener) => void): void {
    for (const listener of [...listeners]) {
      try {
        how(listener)
      } catch (error) {
        this.deps.log(`an account listener failed: ${messageOf(error)}`)
      }
    }
  }

  private timeLeft({ accessExpiresAt }: StoredSession): number {
    return accessExpiresAt - this.now()
  }

  private schedule(): void {
    clearTimeout(this.timer)
    if (!this.session) return
    const wait = Math.max(1000, this.timeLeft(this.session) - REFRESH_MARGIN_MS)
    // Timers may fire a moment early.
    this.timer = setTimeout(() => this.refresh(true).catch(() => {}), wait).unref()
  }

  private async renew(refreshToken: string): Promise<void> {
    const { epoch } = this
    try {
      const renewed = await this.askForSession(refreshToken)
      if (this.epoch !== epoch) return
      const { created, ...session } = renewed
      this.offline = false
      this.renewedAt = this.now()
      this.store(session)
      this.emitSession('refreshed')
    } catch (error) {
      if (this.epoch !== epoch) return
      const { status, code, reason } = error as Partial<AccountFailure>
      if (code === 'offline') this.offline = true
      // "internal" has no word of the service in it: something on the way has refused, such as a train's network.
      if ((status === 401 || status === 403) && code !== 'internal') {
        this.deps.log(`the session ended: ${reason ?? code}`)
        const personId = this.session?.person.id
        this.endSession(t('workspace.auth.error.signedOut'), !isAccountDeleted(error))
        if (personId && isAccountDeleted(error)) {
          this.deleted = true
          this.forgetAccount(personId)
        }
      }
      throw error
    }
  }

  private forgetAccount(personId: string): void {
    this.tell(this.deletionListeners, (listener) => listener(personId))
  }

  private async askForSession(refreshToken: string, signal?: AbortSignal): Promise<Session> {
    const request = { body: { refreshToken }, signal }
    const answer = await callService(this.deps, 'POST', '/v1/auth/refresh', request)
    return recordIn(Session, answer)
  }

  /** An expired token can't end its session: it is renewed for this one call, and kept nowhere. */
  private async endAtService({ accessToken, refreshToken, person }: EndedSession): Promise<void> {
    const signal = AbortSignal.timeout(SIGN_OUT_MS)
    const recover = async () => {
      accessToken = (await this.askForSession(refreshToken, signal)).accessToken
      return true
    }
    try {
      if (!accessToken) await recover()
      await withRecovery({ recover }, () => {
        const request = { headers: bearer(accessToken!), signal }
        return callService(this.deps, 'POST', '/v1/auth/sign-out', request)
      })
    } catch (error) {
      // Whoever has signed in again meanwhile has an account.
      if (isAccountDeleted(error) && this.session?.person.id !== person.id) this.forgetAccount(person.id)
      throw error
    }
  }

  private async becomeDevice(): Promise<void> {
    if (this.deps.deviceCalls && !this.session) await this.ensureDevice().catch(() => {})
    this.emit()
  }

  /** Every call tells whether the service can be reached. */
  private async heard<T>(call: Promise<T>): Promise<T> {
    const offline = await call.then(() => false, isOffline)
    if (offline !== this.offline) {
      this.offline = offline
      this.emit()
    }
    return call
  }
}

/** Only the service itself can say so, in its plain words. */
const isAccountDeleted = (error: unknown): boolean => {
  const { status, code, reason } = error as Partial<AccountFailure>
  return status === 401 && code === 'unauthorized' && reason === 'account_deleted'
}

const isExpired = (reason?: string) => !reason || reason === 'session_expired'

const signInRequired = () =>
  new AccountFailure(401, 'unauthorized', 'Sign in to continue', 'sign_in_required')
