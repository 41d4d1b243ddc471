import { useEffect, useEffectEvent, useMemo, useSyncExternalStore } from 'react'
import { onLocaleChange } from '../../shared/i18n'

export interface Page<Item> {
  items: Item[]
  nextCursor: string | null
}

export interface ListRules<Item> {
  /** Answers the page after the cursor, or the first page without one. */
  fetch: (cursor: string | null) => Promise<Page<Item>>
  order: (a: Item, b: Item) => number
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

/** Loads a long list page by page, keeps it fresh, and goes on trying while pages fail. */
export class PagedList<Item> {
  state: ListState<Item> = NOTHING
  private cursor: string | null = null
  private inFlight = false
  /** The first page changed, but couldn't be read again. */
  private stale = false
  /** An answer that belongs to an earlier load is dropped. */
  private generation = 0
  private retryIn = FIRST_RETRY_MS
  private retryTimer: ReturnType<typeof setTimeout> | undefined
  private refreshTimer: ReturnType<typeof setTimeout> | undefined
  private readonly listeners = new Set<() => void>()

  constructor(private readonly rules: ListRules<Item>) {}

  start(): void {
    this.stop()
    this.cursor = null
    this.retryIn = FIRST_RETRY_MS
    this.set(NOTHING)
    this.load('fresh')
  }

  stop(): void {
    this.generation++
    this.inFlight = false
    clearTimeout(this.retryTimer)
    clearTimeout(this.refreshTimer)
    this.refreshTimer = undefined
  }

  more = (): void => {
    if (this.state.hasMore && !this.inFlight) this.load(this.stale ? 'fresh' : 'further')
  }

  /** Reads the first page again, once for a burst of calls. */
  refresh = (): void => {
    this.refreshTimer ??= setTimeout(() => {
      this.refreshTimer = undefined
      this.load('fresh')
    }, REFRESH_MS)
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

  private async load(kind: 'fresh' | 'further'): Promise<void> {
    if (kind === 'fresh') this.generation++
    const { generation } = this
    const current = () => generation === this.generation
    clearTimeout(this.retryTimer)
    this.inFlight = true
    this.set({ loading: true })
    try {
      const page = await this.rules.fetch(kind === 'fresh' ? null : this.cursor)
      if (!current()) return
      this.inFlight = false
      this.retryIn = FIRST_RETRY_MS
      this.stale = false
      this.take(kind, page)
    } catch {
      if (!current()) return
      this.inFlight = false
      this.stale = kind === 'fresh'
      this.set({ loading: false, failing: true })
      this.retryTimer = setTimeout(() => this.load(kind), this.retryIn)
      this.retryIn = Math.min(this.retryIn * 2, LONGEST_RETRY_MS)
    }
  }

  private take(kind: 'fresh' | 'further', page: Page<Item>): void {
    const old = this.state.items ?? []
    const kept = kind === 'fresh' ? keptTail(old, page, this.rules) : []
    const items = kind === 'fresh' ? [...page.items, ...kept] : [...old, ...this.missingFrom(old, page.items)]
    // With a kept tail, loading goes on after the old items.
    if (!kept.length) this.cursor = page.nextCursor
    this.set({ items, hasMore: this.cursor !== null, loading: false, failing: false })
  }

  private missingFrom(known: Item[], items: Item[]): Item[] {
    const keys = new Set(known.map(this.rules.keyOf))
    return items.filter((it) => !keys.has(this.rules.keyOf(it)))
  }

  private setItems(change: (items: Item[]) => Item[]): void {
    if (this.state.items) this.set({ items: change(this.state.items) })
  }

  private set(change: Partial<ListState<Item>>): void {
    this.state = { ...this.state, ...change }
    for (const listener of [...this.listeners]) listener()
  }
}

/** What stays of the loaded items when their first page is read again. */
function keptTail<Item>(
  old: Item[],
  page: Page<Item>,
  { order, keyOf }: Pick<ListRules<Item>, 'order' | 'keyOf'>,
): Item[] {
  const last = page.items.at(-1)
  if (!last || page.nextCursor === null) return []
  const fresh = new Set(page.items.map(keyOf))
  const place = old.findIndex((it) => keyOf(it) === keyOf(last))
  const after = place < 0 ? old.filter((it) => order(it, last) > 0) : old.slice(place + 1)
  return after.filter((it) => !fresh.has(keyOf(it)))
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
