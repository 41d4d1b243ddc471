import { useEffect, useEffectEvent, useMemo, useSyncExternalStore } from 'react'
import { onLocaleChange } from '../../shared/i18n'

export interface Page<Item> {
  items: Item[]
  nextCursor: string | null
}

export interface ListRules<Item> {
  /** Answers the page after the cursor, or the first page without one. */
  fetch: (cursor: string | null) => Promise<Page<Item>>
  keyOf: (item: Item) => string
}

export interface ListState<Item> {
  /** Null until the first page has arrived. */
  items: Item[] | null
  hasMore: boolean
  loading: boolean
  failing: boolean
}

const FIRST_RETRY_MS = 500
const LONGEST_RETRY_MS = 30_000
const REFRESH_MS = 250

const NOTHING: ListState<never> = { items: null, hasMore: false, loading: false, failing: false }

/**
 * Shows a long list from its first row on, as far as it was asked for, and goes on trying while pages fail. Whatever
 * changes in it, all that is shown is read again: a row may come, go or move anywhere.
 */
export class PagedList<Item> {
  state: ListState<Item> = NOTHING
  private cursor: string | null = null
  private inFlight = false
  /** What is shown may no longer be true. */
  private stale = false
  /** An answer that belongs to an earlier start is dropped. */
  private generation = 0
  private retryIn = FIRST_RETRY_MS
  private retryTimer: ReturnType<typeof setTimeout> | undefined
  private refreshTimer: ReturnType<typeof setTimeout> | undefined
  private readonly listeners = new Set<() => void>()

  constructor(private readonly rules: ListRules<Item>) {}

  start(): void {
    this.stop()
    this.retryIn = FIRST_RETRY_MS
    this.stale = true
    this.set(NOTHING)
    this.load()
  }

  stop(): void {
    this.generation++
    this.inFlight = false
    this.forgetTimers()
  }

  more = (): void => {
    if (this.state.hasMore && !this.inFlight) this.load()
  }

  /** Reads again what is shown, once for a burst of calls. */
  refresh = (): void => {
    this.stale = true
    if (!this.inFlight) this.refreshTimer ??= setTimeout(() => this.load(), REFRESH_MS)
  }

  remove = (key: string): void => {
    this.setItems((items) => items.filter((it) => this.rules.keyOf(it) !== key))
  }

  update = (key: string, change: (item: Item) => Item): void => {
    this.setItems((items) => items.map((it) => (this.rules.keyOf(it) === key ? change(it) : it)))
  }

  subscribe = (listener: () => void): (() => void) => {
    this.listeners.add(listener)
    return () => this.listeners.delete(listener)
  }

  /** Reads the next page; if the list is stale, all that it shows instead. */
  private async load(): Promise<void> {
    const { generation, stale: again } = this
    this.forgetTimers()
    this.stale = false
    this.inFlight = true
    this.set({ loading: true })
    const answer = await this.read(again).catch(() => null)
    if (generation !== this.generation) return
    this.inFlight = false
    if (answer) {
      const before = again ? [] : (this.state.items ?? [])
      this.cursor = answer.nextCursor
      this.retryIn = FIRST_RETRY_MS
      this.set({
        items: this.once([...before, ...answer.items]),
        hasMore: answer.nextCursor !== null,
        loading: false,
        failing: false,
      })
      if (this.stale) this.refresh()
    } else {
      this.stale ||= again
      this.set({ loading: false, failing: true })
      this.retryTimer = setTimeout(() => this.load(), this.retryIn)
      this.retryIn = Math.min(this.retryIn * 2, LONGEST_RETRY_MS)
    }
  }

  private async read(again: boolean): Promise<Page<Item>> {
    const wanted = again ? (this.state.items?.length ?? 0) : 0
    const items: Item[] = []
    let nextCursor = again ? null : this.cursor
    do {
      const page = await this.rules.fetch(nextCursor)
      items.push(...page.items)
      nextCursor = page.nextCursor
    } while (nextCursor !== null && items.length < wanted)
    return { items, nextCursor }
  }

  /** A row that moved between two pages is in both. */
  private once(items: Item[]): Item[] {
    return [...new Map(items.map((it) => [this.rules.keyOf(it), it])).values()]
  }

  private setItems(change: (items: Item[]) => Item[]): void {
    if (this.state.items) this.set({ items: change(this.state.items) })
  }

  private forgetTimers(): void {
    clearTimeout(this.retryTimer)
    clearTimeout(this.refreshTimer)
    this.refreshTimer = undefined
  }

  private set(change: Partial<ListState<Item>>): void {
    this.state = { ...this.state, ...change }
    for (const listener of [...this.listeners]) listener()
  }
}

/** A list that starts again from nothing whenever `resetKey` changes. */
export function usePagedList<Item>(rules: ListRules<Item>, resetKey: string) {
  const fetch = useEffectEvent(rules.fetch)
  const list = useMemo(() => new PagedList<Item>({ ...rules, fetch: (cursor) => fetch(cursor) }), [resetKey])
  useEffect(() => {
    list.start()
    // Rows hold words, too: lengths, default titles.
    const end = onLocaleChange(() => list.start())
    return () => {
      end()
      list.stop()
    }
  }, [list])
  const state = useSyncExternalStore(list.subscribe, () => list.state)
  const { more, refresh, remove, update } = list
  return { ...state, more, refresh, remove, update }
}
