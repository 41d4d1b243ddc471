import { DataSharing, DataSharingUpdated } from '@ravvel/contract/data-sharing'
import { AccountFailure } from '@ravvel/contract/errors'
import { type MessageKey, t } from '../../shared/i18n'
import { recordIn } from './call'
import type { SessionKeeper } from './session-keeper'

/** Whose choice it is: the same person at another service is somebody else. */
export interface TrainingAccount {
  key: string
  authed: SessionKeeper['authed']
}

export interface TrainingDeps {
  /** Null while nobody is signed in. */
  account(): TrainingAccount | null
  /** Opt-outs that the service hasn't confirmed; they outlast a restart. */
  hasOptOut(key: string): boolean
  setOptOut(key: string, pending: boolean): void
}

const PATH = '/v1/me/data-sharing'

const failure = (what: 'signInRequired' | 'alreadySaving' | 'didNotSave' | 'accountChanged') =>
  new Error(t(`workspace.training.error.${what}` satisfies MessageKey))

/**
 * Whether the service may learn from the person's dictations. From the moment at which they say no on this computer,
 * nothing of theirs is logged, whether or not the service has heard of it.
 */
export class TrainingPreference {
  /** What the service last said, by account. */
  private readonly confirmed = new Map<string, boolean>()
  private readonly saving = new Set<string>()
  /** The accounts whose service doesn't know of the choice. */
  private readonly missing = new Set<string>()
  /** Moves with every change: what was read before one is out of date. */
  private revision = 0

  constructor(private readonly deps: TrainingDeps) {}

  /** The switch as the person sees it: on until they turn it off. */
  get value(): boolean {
    const key = this.deps.account()?.key
    return key === undefined || (!this.deps.hasOptOut(key) && this.confirmed.get(key) !== false)
  }

  get noLog(): boolean {
    const key = this.deps.account()?.key
    return key !== undefined && this.deps.hasOptOut(key)
  }

  get unavailable(): boolean {
    return this.missing.has(this.deps.account()?.key ?? '')
  }

  async load(): Promise<boolean> {
    const { key, authed } = this.signedIn()
    const { revision } = this
    let answer: DataSharing
    try {
      answer = recordIn(DataSharing, await authed('GET', PATH))
    } catch (error) {
      if (!this.isCurrent(key) || this.revision !== revision) throw error
      if (isUnknownRoute(error)) {
        this.deps.setOptOut(key, true)
        this.missing.add(key)
      }
      if (this.deps.hasOptOut(key)) return false
      throw error
    }
    if (!this.isCurrent(key)) throw failure('accountChanged')
    if (this.revision === revision && !this.saving.has(key)) this.learn(key, answer.helpImprove)
    return this.value
  }

  async save(wish: boolean): Promise<void> {
    const { key, authed } = this.signedIn()
    if (this.saving.has(key)) throw failure('alreadySaving')
    if (!this.deps.hasOptOut(key) && this.confirmed.get(key) === wish) return
    this.saving.add(key)
    this.revision += 1
    try {
      if (!wish) this.deps.setOptOut(key, true)
      const answer = recordIn(DataSharingUpdated, await authed('PUT', PATH, { helpImprove: wish }))
      if (answer.helpImprove !== wish) throw failure('didNotSave')
      this.deps.setOptOut(key, false)
      this.missing.delete(key)
      this.confirmed.set(key, wish)
      if (!this.isCurrent(key)) throw failure('accountChanged')
    } finally {
      this.revision += 1
      this.saving.delete(key)
    }
  }

  /** A service that still says yes doesn't lift an opt-out: it hasn't heard of it. */
  private learn(key: string, helpImprove: boolean): void {
    this.missing.delete(key)
    if (!helpImprove && this.deps.hasOptOut(key)) this.deps.setOptOut(key, false)
    this.confirmed.set(key, helpImprove)
  }

  private signedIn(): TrainingAccount {
    const account = this.deps.account()
    if (!account) throw failure('signInRequired')
    return account
  }

  private isCurrent(key: string): boolean {
    return this.deps.account()?.key === key
  }
}

const isUnknownRoute = (error: unknown): boolean =>
  error instanceof AccountFailure && error.status === 404 && error.message === `No route for ${PATH}`
