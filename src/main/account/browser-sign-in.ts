/*
 * Signs a person in through a page of Google or Apple in their browser. `signInWith` admits one
 * attempt, checks the provider with the service unless it is known to be available, opens the page
 * and passes the returned code on through `SignIn`. Google's code arrives at an address on this
 * computer, Apple's in a link that has to be given to `deliverCallback`. Each attempt has its own
 * abort signal, which ends the wait for the browser and goes along with the request that hands
 * over the code. Attempts share the states and settings of the last check.
 */
import { createHash, randomBytes } from 'node:crypto'
import { AuthConfig } from '@ravvel/contract/auth-config'
import { AccountFailure } from '@ravvel/contract/errors'
import { t } from '../../shared/i18n'
import type { AccountView, SignInAnswer, SignInProvider } from '../../shared/records/account'
import type { ServicePlace } from '../service/client'
import { callService, recordIn } from './call'
import { loopback, notFinished } from './loopback'
import type { ProviderSettings } from './session-keeper'
import type { SignIn } from './sign-in'

export interface BrowserSignInDeps extends ServicePlace {
  /** What this computer is told; the service's own values serve where it is told nothing. */
  providers(): ProviderSettings
  /**
   * A rejection ends the attempt at once, without waiting for the time to run out.
   */
  openExternal(address: string): Promise<void>
  /**
   * Takes the place of the address of both providers' pages; when it isn't set, their own are
   * opened.
   */
  signInPages?: string
  /**
   * Called after each check, a failed one too, once `states` is up to date.
   */
  onStates(): void
}

/** What Apple's answer carries; the name comes only at the first sign-in. */
interface AppleProof {
  code: string
  name?: string
}

/**
 * Five minutes, counted from the opening of the browser.
 */
const WAIT_MS = 300_000
const UNKNOWN: AccountView['providers'] = { google: 'unknown', apple: 'unknown' }
const NO_SETTINGS: ProviderSettings = { googleClientId: '', appleServicesId: '', appleRedirectUri: '' }
const LABELS = { google: 'Google', apple: 'Apple' }

/**
 * Base64url makes four characters of three bytes: 48 bytes give 64, within the 43 to 128 that a
 * PKCE verifier may have.
 */
const chance = (bytes: number) => randomBytes(bytes).toString('base64url')
const sha256 = (text: string, encoding: 'hex' | 'base64url') =>
  createHash('sha256').update(text).digest(encoding)

/** Signing in with Google or Apple, in the person's own browser; one at a time. */
export class BrowserSignIn {
  states = UNKNOWN
  private settings = NO_SETTINGS
  private check: Promise<AccountView['providers']> | null = null
  private attempt: AbortController | null = null
  /** Nobody waits for it here any more. */
  private isLeft = false
  /**
   * Only Apple's way uses this; it is null while no link is expected.
   */
  private awaited: { state: string; answer(link: URL): void } | null = null

  constructor(
    private readonly signIn: SignIn,
    private readonly deps: BrowserSignInDeps,
  ) {}

  /** Asks the service which providers it takes. */
  readonly checkProviders = (): Promise<AccountView['providers']> => {
    // Whoever asks during a check shares its promise. It is cleared at the end, so that the next
    // call asks the service again.
    this.check ??= this.askForProviders().finally(() => {
      this.check = null
      this.deps.onStates()
    })
    return this.check
  }

  readonly signInWith = async (provider: SignInProvider): Promise<SignInAnswer> => {
    if (this.attempt && !this.isLeft) {
      return { ok: false, message: t('workspace.auth.error.finishExistingSignIn') }
    }
    // Ends an attempt that was left. This has to come before the new controller is stored, or the
    // new attempt would cancel itself.
    this.cancelSignIn()
    const attempt = new AbortController()
    this.attempt = attempt
    this.isLeft = false
    const answer = await this.signIn.step(provider, () => this.inBrowser(provider, attempt.signal))
    // A newer attempt may have taken the place meanwhile; clearing it unasked would let a third
    // run beside it.
    if (this.attempt === attempt) this.attempt = null
    return answer
  }

  readonly cancelSignIn = (): void => {
    // The waiting attempt fails with this very reason, taken from its signal.
    this.attempt?.abort(new AccountFailure(0, 'cancelled', 'Sign-in was cancelled'))
    // The place is free at once, not only when the aborted attempt has wound up.
    this.attempt = null
    this.awaited = null
  }

  /** The page is gone that began it: the browser may still finish it, until a new one takes its place. */
  readonly leaveSignIn = (): void => {
    this.isLeft = true
  }

  /** A link that reached the application; it is the browser's answer only when it carries the state that we sent. */
  readonly deliverCallback = (link: string): void => {
    if (!URL.canParse(link)) return
    const address = new URL(link)
    const { awaited } = this
    // A link with another state is ignored and the wait goes on.
    if (!awaited || address.searchParams.get('state') !== awaited.state) return
    // Cleared first, so that the same link arriving twice is answered once.
    this.awaited = null
    awaited.answer(address)
  }

  private async askForProviders(): Promise<AccountView['providers']> {
    try {
      const answer = await callService(this.deps, 'GET', '/v1/auth/config')
      const { google, apple } = recordIn(AuthConfig, answer)
      const own = this.deps.providers()
      // An empty string counts as not set, hence `||`: own value first, then the service's, then
      // empty.
      this.settings = {
        googleClientId: own.googleClientId || google.desktopClientId || '',
        appleServicesId: own.appleServicesId || apple.servicesId || '',
        appleRedirectUri: own.appleRedirectUri || apple.redirectUri,
      }
      const { googleClientId, appleServicesId } = this.settings
      this.states = {
        google: google.enabled && googleClientId ? 'available' : 'unavailable',
        apple: apple.enabled && apple.codeFlow && appleServicesId ? 'available' : 'unavailable',
      }
    } catch {
      // Reset together with the states, so that a provider shown as available has its client ID in
      // `settings`.
      this.settings = NO_SETTINGS
      this.states = UNKNOWN
    }
    // A copy, so that a caller who changes it doesn't change `states`.
    return { ...this.states }
  }

  private async inBrowser(provider: SignInProvider, signal: AbortSignal): Promise<SignInAnswer> {
    // Asks again for 'unavailable' too, so a provider that the service has since enabled works
    // without a restart.
    if (this.states[provider] !== 'available') await this.checkProviders()
    // The check doesn't listen to the signal, so a cancellation during it is noticed only here.
    signal.throwIfAborted()
    const name = { provider: LABELS[provider] }
    const state = this.states[provider]
    if (state === 'unknown')
      return { ok: false, message: t('workspace.auth.error.couldNotCheckProvider', name) }
    if (state !== 'available')
      return { ok: false, message: t('workspace.auth.error.providerUnavailable', name) }
    return provider === 'apple' ? this.apple(signal) : this.google(signal)
  }

  /** The browser comes back to this computer; only who holds the verifier can use the code that it brings. */
  private async google(signal: AbortSignal): Promise<SignInAnswer> {
    const [codeVerifier, state, nonce] = [chance(48), chance(16), chance(24)]
    // Has to listen before the page's address is put together, because its own address is part of
    // that.
    const { address: redirectUri, code: answer, close } = await loopback('/oauth/google', state)
    try {
      // The browser gets only hashes of verifier and nonce; the originals go to the service with
      // the code.
      const asked = new URLSearchParams({
        client_id: this.settings.googleClientId,
        redirect_uri: redirectUri,
        response_type: 'code',
        scope: 'openid email profile',
        code_challenge: sha256(codeVerifier, 'base64url'),
        code_challenge_method: 'S256',
        state,
        nonce: sha256(nonce, 'hex'),
        prompt: 'select_account',
      })
      const pages = this.deps.signInPages ?? 'https://accounts.google.com'
      const address = `${pages}/o/oauth2/v2/auth?${asked}`
      const code = await this.browserAnswer(address, answer, signal)
      // With `await`, the `finally` closes the listener only after the service has answered.
      return await this.signIn.signInBy('/v1/auth/google', { code, codeVerifier, redirectUri, nonce }, signal)
    } finally {
      close()
    }
  }

  /** Apple answers to the service, which sends the browser on to a link of the application. */
  private async apple(signal: AbortSignal): Promise<SignInAnswer> {
    const [state, nonce] = [chance(16), chance(24)]
    const asked = new URLSearchParams({
      client_id: this.settings.appleServicesId,
      redirect_uri: this.settings.appleRedirectUri,
      response_type: 'code',
      response_mode: 'form_post',
      scope: 'name email',
      state,
      nonce: sha256(nonce, 'hex'),
    })
    try {
      const pages = this.deps.signInPages ?? 'https://appleid.apple.com'
      const address = `${pages}/auth/authorize?${asked}`
      // `linkWith` runs before the browser is opened, so even a very quick link finds somebody
      // waiting.
      const proof = await this.browserAnswer(address, this.linkWith(state), signal)
      return await this.signIn.signInBy('/v1/auth/apple', { ...proof, nonce }, signal)
    } finally {
      // A newer attempt may be waiting for its own link by now; the state tells whose wait this
      // is.
      if (this.awaited?.state === state) this.awaited = null
    }
  }

  /**
   * After a cancellation or a timeout this promise stays unsettled; the race in `browserAnswer`
   * has ended the wait by then.
   */
  private linkWith(state: string): Promise<AppleProof> {
    return new Promise((resolve, reject) => {
      const answer = ({ searchParams }: URL) => {
        const code = searchParams.get('code')
        const name = searchParams.get('name')?.trim().slice(0, 100)
        // A name that is missing or blank is left out altogether. A link with our state but no
        // code ends the attempt at once.
        if (code) resolve({ code, ...(name && { name }) })
        else reject(notFinished('Apple sign-in ended'))
      }
      this.awaited = { state, answer }
    })
  }

  /** Opens the browser and waits for its answer, until the person cancels or has forgotten about it. */
  private async browserAnswer<T>(address: string, answer: Promise<T>, signal: AbortSignal): Promise<T> {
    // A signal that is already aborted fires no event any more, so the listener below would miss
    // it.
    signal.throwIfAborted()
    const opened = this.deps.openExternal(address).catch(() => {
      throw new AccountFailure(0, 'browser_unavailable', 'The browser did not open')
    })
    let giveUp = () => {}
    let timer: NodeJS.Timeout | undefined
    const gaveUp = new Promise<never>((_, reject) => {
      giveUp = () => reject(signal.reason)
      timer = setTimeout(
        () => reject(new AccountFailure(0, 'timeout', 'No answer from the browser')),
        WAIT_MS,
      )
    })
    signal.addEventListener('abort', giveUp)
    try {
      // An opening that fails rejects at once, while one that succeeds still waits for the answer.
      // Whichever comes first, cancellation or timeout, ends both waits.
      const [given] = await Promise.race([Promise.all([answer, opened]), gaveUp])
      return given
    } finally {
      // Otherwise the timer would run on for up to five minutes after the answer.
      clearTimeout(timer)
      signal.removeEventListener('abort', giveUp)
    }
  }
}
