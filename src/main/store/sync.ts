import type { CoreHandle, SyncClientHandle, SyncConfig, SyncStatus } from '@ravvel/contract/core-module'
import { messageOf } from '../message-of'

/** What a session says of itself when it starts. */
export interface SessionInfo {
  accessToken: string
  personId: string
  /** The person's own workspace. */
  workspaceId: string
}

export interface SyncManagerDeps {
  /** The core module's `SyncClient.create`. */
  create(handle: CoreHandle, config: SyncConfig): SyncClientHandle
  baseUrl(): string
  log(line: string): void
  /** Between two looks at what the client reports. */
  pollMs?: number
  now?(): number
  /** The cloud changed rows. */
  onChanges(): void
  onSynced?(): void
  /** A fresh access token, or null when there is no session any more. */
  refreshToken(): Promise<string | null>
  /** Syncing has failed for a minute, or works again. */
  onFailing(failing: boolean): void
  /** The sentence for a refusal that names the daily limit. */
  fairUseSentence?(error: string, now: number): string | null
  onFairUse?(notice: string | null): void
}

const FAILING_AFTER_MS = 60_000
const FIRST_RENEWAL_GAP_MS = 2000
const LONGEST_RENEWAL_GAP_MS = 300_000

/** Runs the core module's sync client for the signed-in person, and turns what it reports into events. */
export class SyncManager {
  private client: SyncClientHandle | null = null
  private timer?: NodeJS.Timeout
  private lastLook = 0
  private changes = 0
  private lastSyncedAt?: number
  private failingSince: number | null = null
  private failing = false
  private fairUse: { error: string | null; notice: string | null } = { error: null, notice: null }
  private renewing = false
  private renewal = { gapMs: 0, notBefore: 0 }

  constructor(private readonly deps: SyncManagerDeps) {}

  get running(): boolean {
    return this.client !== null
  }

  status(): (SyncStatus & { failing: boolean }) | null {
    return this.client && { ...this.client.status(), failing: this.failing }
  }

  /** Throws what the core module refuses: a "conflict" for a file that holds another person's rows. */
  start(handle: CoreHandle, { accessToken, personId, workspaceId }: SessionInfo): void {
    this.stopNow()
    const baseUrl = this.deps.baseUrl()
    const client = this.deps.create(handle, { baseUrl, accessToken, personId, workspaceId, live: true })
    client.start()
    this.client = client
    const { changes, lastSyncedAt } = client.status()
    this.changes = changes
    this.lastSyncedAt = lastSyncedAt
    this.renewal = { gapMs: 0, notBefore: 0 }
    this.lastLook = performance.now()
    if (client.onNews) client.onNews(() => this.lookSoon())
    else this.lookSoon()
    this.deps.log('sync started')
  }

  setAccessToken(token: string): void {
    this.client?.setAccessToken(token)
  }

  /** Asks for a sync soon; called after every local write. */
  poke(): void {
    this.client?.requestSync()
  }

  /** Answers whether a whole cycle succeeded in time. One that takes longer goes on by itself. */
  async syncNow(timeoutMs = 5000): Promise<boolean> {
    const { client } = this
    if (!client) return false
    let timer: NodeJS.Timeout | undefined
    try {
      await Promise.race([
        client.syncNow(),
        new Promise((_, reject) => {
          timer = setTimeout(() => reject(new Error('timeout')), timeoutMs)
        }),
      ])
      this.tick()
      return true
    } catch (error) {
      this.deps.log(`sync now failed: ${messageOf(error)}`)
      return false
    } finally {
      clearTimeout(timer)
    }
  }

  /** With `flush`, first sends what waits. */
  async stop(flush = false): Promise<void> {
    if (flush && this.client && this.client.status().pending > 0) await this.syncNow()
    this.stopNow()
  }

  stopNow(): void {
    clearTimeout(this.timer)
    this.timer = undefined
    if (this.client) {
      this.client.stop()
      this.client = null
      this.deps.log('sync stopped')
    }
    this.lastSyncedAt = undefined
    this.failingSince = null
    this.setFailing(false)
    this.holdFairUse(null)
  }

  /** In a turn of its own, since the client may be in the middle of something, and not too often while rows pour in. */
  private lookSoon(): void {
    const wait = this.lastLook + (this.deps.pollMs ?? 1000) - performance.now()
    this.timer ??= setTimeout(() => this.tick(), Math.max(0, wait)).unref()
  }

  /** One look at what the client reports. */
  tick(): void {
    clearTimeout(this.timer)
    this.timer = undefined
    const { client } = this
    if (!client) return
    this.lastLook = performance.now()
    const { changes, lastSyncedAt, state, error } = client.status()
    const isFailing = state === 'error' || state === 'offline'
    // A failure is told once it lasts, and a refused token is renewed at growing gaps: both are a matter of time.
    if (isFailing || error || !client.onNews) this.lookSoon()
    if (changes !== this.changes) {
      this.changes = changes
      this.deps.onChanges()
    }
    if (lastSyncedAt !== undefined && lastSyncedAt !== this.lastSyncedAt) {
      this.lastSyncedAt = lastSyncedAt
      this.deps.onSynced?.()
    }
    if (error === 'unauthorized') void this.renewToken(client)
    else this.renewal = { gapMs: 0, notBefore: 0 }

    this.holdFairUse(state === 'error' && error?.includes('storage_limit') ? error : null)
    this.failingSince = isFailing ? (this.failingSince ?? this.now()) : null
    this.setFailing(this.failingSince !== null && this.now() - this.failingSince >= FAILING_AFTER_MS)
  }

  /** While the service keeps refusing new tokens, the time between two renewals grows. */
  private async renewToken(client: SyncClientHandle): Promise<void> {
    if (this.renewing || this.now() < this.renewal.notBefore) return
    this.renewing = true
    const gapMs = Math.min(LONGEST_RENEWAL_GAP_MS, this.renewal.gapMs * 2 || FIRST_RENEWAL_GAP_MS)
    this.renewal = { gapMs, notBefore: this.now() + gapMs }
    try {
      const token = await this.deps.refreshToken()
      if (token && this.client === client) client.setAccessToken(token)
    } catch {
      // The client goes on reporting that it isn't authorised.
    } finally {
      this.renewing = false
    }
  }

  private setFailing(failing: boolean): void {
    if (failing === this.failing) return
    this.failing = failing
    this.deps.onFailing(failing)
  }

  /** The sentence is made once for each refusal, so that the time it names doesn't move. */
  private holdFairUse(error: string | null): void {
    if (error === this.fairUse.error) return
    const notice = error && (this.deps.fairUseSentence?.(error, this.now()) ?? null)
    const isNew = notice !== this.fairUse.notice
    this.fairUse = { error, notice }
    if (isNew) this.deps.onFairUse?.(notice)
  }

  private now(): number {
    return this.deps.now?.() ?? Date.now()
  }
}
