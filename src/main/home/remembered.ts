import { setTimeout as pause } from 'node:timers/promises'

export interface RememberedOptions {
  keepMs: number
  /** Who asks waits no longer than this. */
  waitMs: number
  /** Whether a question without an answer is also left alone for a while. */
  keepsFailures?: boolean
  now(): number
}

/** An answer of the service that holds for a while, and only for whom it was asked. */
export class Remembered<T> {
  private kept: { at: number; owner: string; value: T | null } | null = null
  /** Counts what was forgotten: an answer that was on its way by then is dropped. */
  private epoch = 0

  constructor(private readonly options: RememberedOptions) {}

  /** Null when there is no answer in time. */
  async get(owner: string, ask: () => Promise<T>): Promise<T | null> {
    const { keepMs, waitMs, keepsFailures, now } = this.options
    if (this.kept?.owner === owner && now() - this.kept.at < keepMs) return this.kept.value
    const { epoch } = this
    const late = new AbortController()
    const value = await Promise.race([
      ask().catch(() => null),
      pause(waitMs, null, { signal: late.signal }).catch(() => null),
    ])
    late.abort()
    if (epoch !== this.epoch) return null
    if (value !== null || keepsFailures) this.kept = { at: now(), owner, value }
    return value
  }

  change(change: (value: T) => T): void {
    if (this.kept?.value != null) this.kept.value = change(this.kept.value)
  }

  forget(): void {
    this.kept = null
    this.epoch++
  }
}
