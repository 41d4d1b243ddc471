import { setTimeout as pause } from 'node:timers/promises'

export interface RememberedOptions {
  keepMs: number
  /** Who asks waits no longer than this. */
  waitMs: number
  now(): number
}

/**
 * An answer of the service that holds for a while, and only for whom it was asked. A question without an answer is left
 * alone for as long; one that comes late serves those who ask next.
 */
export class Remembered<T> {
  private kept: { at: number; owner: string; value: T | null } | null = null
  /** Counts what was forgotten: an answer that was on its way by then is dropped. */
  private epoch = 0

  constructor(private readonly options: RememberedOptions) {}

  /** Null when there is no answer in time. */
  async get(owner: string, ask: () => Promise<T>): Promise<T | null> {
    const { keepMs, waitMs, now } = this.options
    if (this.kept?.owner === owner && now() - this.kept.at < keepMs) return this.kept.value
    const { epoch } = this
    const keep = (value: T | null) => {
      if (epoch === this.epoch) this.kept = { at: now(), owner, value }
    }
    const asked = ask().catch(() => null)
    const late = new AbortController()
    const value = await Promise.race([
      asked,
      pause(waitMs, undefined, { signal: late.signal }).catch(() => undefined),
    ])
    late.abort()
    keep(value ?? null)
    if (value === undefined) void asked.then((answer) => answer !== null && keep(answer))
    return epoch === this.epoch ? (value ?? null) : null
  }

  change(change: (value: T) => T): void {
    if (this.kept?.value != null) this.kept.value = change(this.kept.value)
  }

  forget(): void {
    this.kept = null
    this.epoch++
  }
}
