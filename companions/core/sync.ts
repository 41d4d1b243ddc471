import { setImmediate as otherWork, setTimeout as pause } from 'node:timers/promises'
import type { SyncClientHandle, SyncConfig, SyncStatus } from '@ravvel/contract/core-module'
import { AccountFailure, offlineFailure, refusalOf } from '@ravvel/contract/errors'
import { PullResponse, PushResponse, SYNC_PATHS, type SyncChange } from '@ravvel/contract/sync'
import type { DataFile } from '@ravvel/database/file'
import { Replica } from '@ravvel/database/replica'

/** Several writes in a row are sent together. */
const GATHER_MS = 300
const RETRY_SECONDS = [2, 5, 15, 60]
const SILENCE_MS = 60_000
const ROWS_PER_PULL = 200
/** Rows taken over between two moments in which the rest of the application gets its turn. */
const ROWS_AT_ONCE = 25

/** Keeps one database file in step with the service, from `start` to `stop`. */
export class SyncClient implements SyncClientHandle {
  private readonly replica: Replica
  private token: string
  private state: 'idle' | 'syncing' | 'offline' | 'error' = 'idle'
  private error?: string
  private failures = 0
  private quietUntil = 0
  /** The service takes no more today. */
  private full?: { refusal: AccountFailure; until: number }
  private timer?: NodeJS.Timeout
  /** When the next sync begins by itself. */
  private due = Number.POSITIVE_INFINITY
  private running?: Promise<void>
  private next?: Promise<void>
  private isStarted = false
  private tellNews = () => {}
  /** Aborts what a stopped client was doing. */
  private ending = new AbortController()
  /** The service's time at the end of the last sync, and how long this process had been running then. */
  private heard?: { time: number; at: number }

  constructor(
    private readonly file: DataFile,
    private readonly config: SyncConfig,
  ) {
    this.replica = new Replica(file)
    this.replica.claim(config)
    this.token = config.accessToken
  }

  start(): void {
    if (this.isStarted) return
    this.isStarted = true
    this.ending = new AbortController()
    this.file.onLocalChange = () => this.requestSync()
    this.requestSync()
    if (this.config.live) void this.hearOfChanges(this.ending.signal)
  }

  stop(): void {
    clearTimeout(this.timer)
    this.due = Number.POSITIVE_INFINITY
    this.isStarted = false
    this.ending.abort()
    this.file.onLocalChange = () => {}
  }

  status(): SyncStatus {
    const lastSyncedAt = Number(this.file.about('lastSyncedAt')) || undefined
    const { changes, pending } = this.replica
    // Counted on from there, whatever becomes of the computer's date meanwhile.
    const serviceTime = this.heard && Math.round(this.heard.time + performance.now() - this.heard.at)
    return { changes, lastSyncedAt, serviceTime, pending, state: this.state, error: this.error }
  }

  onNews(listener: () => void): void {
    this.tellNews = listener
  }

  setAccessToken(token: string): void {
    this.token = token
    this.quietUntil = 0
    this.requestSync()
  }

  /** Syncs soon, or when the wait after a failure is over. */
  requestSync(): void {
    const now = this.file.now()
    const due = Math.max(now + GATHER_MS, this.quietUntil)
    // Writes that follow each other without end don't put it off.
    if (!this.isStarted || this.due <= due) return
    clearTimeout(this.timer)
    this.due = due
    this.timer = setTimeout(() => {
      this.due = Number.POSITIVE_INFINITY
      this.syncNow().catch(() => {})
    }, due - now)
    this.timer.unref()
  }

  /** One full cycle that also takes in what was written until now. */
  syncNow(): Promise<void> {
    this.next ??= (this.running ?? Promise.resolve())
      .catch(() => {})
      .then(() => {
        this.next = undefined
        this.running = this.cycle()
        return this.running
      })
    return this.next
  }

  private async cycle(): Promise<void> {
    // While it fails, the state stays as it is until a cycle succeeds.
    if (this.state === 'idle') this.state = 'syncing'
    try {
      const obstacle = await this.push()
      if (isOutOfReach(obstacle)) throw obstacle
      // A person whose changes aren't taken still hears of their other devices.
      const time = await this.pull()
      if (obstacle) throw obstacle
      this.heard = { time, at: performance.now() }
      this.file.setAbout('lastSyncedAt', String(this.file.now()))
      this.state = 'idle'
      this.error = undefined
      this.failures = 0
      this.quietUntil = 0
    } catch (error) {
      this.waitAfter(error)
      throw error
    } finally {
      this.replica.emptyLog()
      this.tellNews()
    }
  }

  /** Answers what keeps changes from being sent, if anything does. */
  private async push(): Promise<unknown> {
    if (this.full && this.file.now() < this.full.until) return this.full.refusal
    this.full = undefined
    try {
      let fruitless = 0
      for (let changes = this.replica.waiting(); changes.length > 0; changes = this.replica.waiting()) {
        fruitless = (await this.send(changes)) > 0 ? 0 : fruitless + 1
        if (fruitless > 1) throw new Error('the service settles no change')
        await otherWork()
      }
      return undefined
    } catch (error) {
      if (isLimit(error)) {
        this.full = { refusal: error, until: this.file.now() + (error.retryAfter ?? 0) * 1000 }
      }
      return error
    }
  }

  /** Answers how many of the changes no longer wait. One that the service won't read doesn't hold up the others. */
  private async send(changes: SyncChange[]): Promise<number> {
    try {
      const { results, serverTime } = PushResponse.parse(await this.post(SYNC_PATHS.push, { changes }))
      return this.replica.settle(changes, results, serverTime)
    } catch (error) {
      if (!isUnreadable(error)) throw error
      const [only, other] = changes
      if (only && !other) return this.replica.setAside(only)
      const half = changes.length >> 1
      return (await this.send(changes.slice(0, half))) + (await this.send(changes.slice(half)))
    }
  }

  /** Answers the service's time. */
  private async pull(): Promise<number> {
    for (;;) {
      const request = { ...this.replica.cursors(), limit: ROWS_PER_PULL, recent: true }
      const { spaces, removed, serverTime } = PullResponse.parse(await this.post(SYNC_PATHS.pull, request))
      let waits = false
      for (const space of spaces) {
        for (let from = 0; from < space.changes.length; from += ROWS_AT_ONCE) {
          this.replica.receiveAll(space.changes.slice(from, from + ROWS_AT_ONCE))
          this.tellNews()
          await otherWork()
          this.ending.signal.throwIfAborted()
        }
        waits = this.replica.advance(space) || waits
      }
      for (const workspaceId of removed) this.replica.leave(workspaceId)
      if (!waits) return serverTime
    }
  }

  private waitAfter(error: unknown): void {
    const failure = error instanceof AccountFailure ? error : undefined
    const asked = isLimit(error) ? undefined : failure?.retryAfter
    const seconds = asked ?? RETRY_SECONDS[Math.min(this.failures, RETRY_SECONDS.length - 1)]!
    this.failures += 1
    this.quietUntil = this.file.now() + seconds * 1000
    this.state = failure?.status === 0 ? 'offline' : 'error'
    this.error = failure ? failureText(failure) : String((error as Error)?.message ?? error)
    this.requestSync()
  }

  private async post(path: string, body: unknown): Promise<unknown> {
    const headers = { 'Content-Type': 'application/json' }
    const answer = this.answer(path, { method: 'POST', headers, body: JSON.stringify(body) })
    let text = ''
    for await (const piece of answer) text += piece
    try {
      return JSON.parse(text)
    } catch (error) {
      throw offlineFailure(error)
    }
  }

  /** What the service answers, piece by piece. That may take its time, as long as more comes. */
  private async *answer(path: string, init: RequestInit): AsyncGenerator<string> {
    // Inside `AbortSignal.any`, a signal of `AbortSignal.timeout` may be collected before its time has come.
    const silence = new AbortController()
    const timer = setTimeout(() => silence.abort(), SILENCE_MS)
    timer.unref()
    try {
      const signal = AbortSignal.any([silence.signal, this.ending.signal])
      const { body } = await this.request(path, { ...init, signal })
      for await (const piece of body!.pipeThrough(new TextDecoderStream())) {
        timer.refresh()
        yield piece
      }
    } catch (error) {
      throw error instanceof AccountFailure ? error : offlineFailure(error)
    } finally {
      clearTimeout(timer)
    }
  }

  private async request(path: string, init: RequestInit): Promise<Response> {
    const { baseUrl, fetch: send = fetch } = this.config
    const headers = { ...init.headers, Authorization: `Bearer ${this.token}` }
    const response = await send(baseUrl.replace(/\/+$/, '') + path, { ...init, headers }).catch((error) => {
      throw offlineFailure(error)
    })
    if (!response.ok) throw await refusalOf(response)
    return response
  }

  /** Keeps a line to the service open; each notice on it, and each new line, asks for a cycle. */
  private async hearOfChanges(ending: AbortSignal): Promise<void> {
    for (let failures = 0; !ending.aborted; failures++) {
      try {
        for await (const _notice of this.notices()) {
          failures = 0
          this.requestSync()
        }
      } catch {}
      const seconds = RETRY_SECONDS[Math.min(failures, RETRY_SECONDS.length - 1)]!
      await pause(seconds * 1000, undefined, { ref: false, signal: ending }).catch(() => {})
      this.requestSync()
    }
  }

  private async *notices(): AsyncGenerator<string> {
    let line = ''
    for await (const piece of this.answer(SYNC_PATHS.live, { headers: { Accept: 'text/event-stream' } })) {
      const lines = (line + piece).split('\n')
      line = lines.pop()!
      yield* lines.filter((text) => text.startsWith('data:'))
    }
  }
}

const isLimit = (error: unknown): error is AccountFailure =>
  error instanceof AccountFailure && error.reason === 'storage_limit'

/** Neither way works then. */
const isOutOfReach = (error: unknown): boolean =>
  error instanceof AccountFailure && (error.status === 0 || error.status === 401)

/** The request is too large, or no such record. */
const isUnreadable = (error: unknown): boolean =>
  error instanceof AccountFailure && (error.status === 413 || error.status === 400)

/** The application reads "unauthorized", "storage_limit" and "retry-after=" from it. */
function failureText({ status, reason, code, message, retryAfter }: AccountFailure): string {
  if (status === 401) return 'unauthorized'
  if (reason === 'storage_limit') return retryAfter ? `${reason}, retry-after=${retryAfter}` : reason
  return `${reason ?? code}: ${message}`
}
