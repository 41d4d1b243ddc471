import { useEffect, useEffectEvent, useMemo, useSyncExternalStore } from 'react'
import { onLocaleChange } from '../../shared/i18n'
import type { Result } from '../../shared/records/result'

type End = () => void

/** What tells a page that its value is no longer true. */
interface News<Value> {
  /** Brings the new value along. */
  pushes?: (take: (value: Value) => void) => End
  /** Each says that the value has to be read again: an event, the window's focus, a timer. */
  changes?: Array<(again: () => void) => End>
  /** How long changes are gathered, so that one read answers them all. */
  gatherMs?: number
}

interface LiveState<Value> {
  /** Null until it has been read. The last one stays while a newer one is on its way, or fails to come. */
  value: Value | null
  /** Why the last read failed. */
  error: Error | null
}

/** Reads a value, then follows it. Only one read is out at a time: however many changes come, each is answered. */
export class LiveValue<Value> {
  state: LiveState<Value> = { value: null, error: null }
  private reads = 0
  /** The number of the read that is out. */
  private out: number | null = null
  /** Something changed after that read began. */
  private stale = false
  /** A newer value has arrived than that read can bring. */
  private overtaken = false
  private gathering: ReturnType<typeof setTimeout> | undefined
  private readonly listeners = new Set<() => void>()

  constructor(
    private readonly read: () => Promise<Value>,
    private readonly news: News<Value> = {},
  ) {}

  start(): End {
    const { pushes, changes = [] } = this.news
    const ends = changes.map((subscribe) => subscribe(this.again))
    if (pushes) ends.push(pushes(this.take))
    this.load()
    return () => {
      for (const end of ends) end()
      clearTimeout(this.gathering)
      this.gathering = undefined
      this.out = null
    }
  }

  /** Reads it again, soon. */
  again = (): void => {
    if (this.out !== null) this.stale = true
    else if (!this.news.gatherMs) this.load()
    else this.gathering ??= setTimeout(() => this.load(), this.news.gatherMs)
  }

  /** For whoever knows the new value already, as the answer to a change that the page made. */
  take = (value: Value): void => {
    this.overtaken = true
    this.set({ value, error: null })
  }

  subscribe = (listener: () => void): End => {
    this.listeners.add(listener)
    return () => this.listeners.delete(listener)
  }

  private async load(): Promise<void> {
    this.gathering = undefined
    this.stale = false
    this.overtaken = false
    const mine = ++this.reads
    this.out = mine
    if (this.state.error) this.set({ error: null })
    const outcome = await this.read().then(
      (value) => ({ value, error: null }),
      (error: Error) => ({ error }),
    )
    if (this.out !== mine) return
    this.out = null
    if (!this.overtaken) this.set(outcome)
    if (this.stale) this.again()
  }

  private set(change: Partial<LiveState<Value>>): void {
    this.state = { ...this.state, ...change }
    for (const listener of [...this.listeners]) listener()
  }
}

export type Live<Value> = LiveState<Value> & Pick<LiveValue<Value>, 'again' | 'take'>

/** A value of the main process, for as long as the component lives. Another `key` starts again from nothing. */
export function useLive<Value>(read: () => Promise<Value>, news?: News<Value>, key = ''): Live<Value> {
  const ask = useEffectEvent(read)
  const live = useMemo(() => new LiveValue(() => ask(), news), [key])
  useEffect(() => live.start(), [live])
  // The main process may have put it into words, as it does with every error.
  useEffect(() => onLocaleChange(live.again), [live])
  const state = useSyncExternalStore(live.subscribe, () => live.state)
  return { ...state, again: live.again, take: live.take }
}

/** For reads that may be refused: the sentence that says why becomes the error, so that an older value stays. */
export async function accepted<Extra>(
  asked: Promise<Result<Extra>>,
  failure: string,
): Promise<{ ok: true } & Extra> {
  const answer = await asked.catch(() => null)
  if (!answer?.ok) throw new Error(answer?.message || failure)
  return answer
}

/** For `changes`: whoever comes back to the window finds in it what is true now. */
export function onWindowFocus(again: () => void): End {
  window.addEventListener('focus', again)
  return () => window.removeEventListener('focus', again)
}
