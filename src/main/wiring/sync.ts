import type { SessionInfo } from '../account/session-keeper'
import { type Parts, useFake } from './parts'

/** The sync of the person's data as the shell uses it. */
export interface Sync {
  readonly running: boolean
  /** Asks for a sync soon. */
  poke(): void
  /** One whole cycle; false when it didn't come to an end in time. */
  syncNow(timeoutMs?: number): Promise<boolean>
  /** `flush`: what waits is sent first. */
  stop(flush?: boolean): Promise<void>
  setAccessToken(token: string): void
}

/** Without a core module, nothing leaves this computer. */
export const noSync: Sync = {
  running: false,
  poke() {},
  syncNow: async () => false,
  stop: async () => {},
  setAccessToken() {},
}

export interface RefreshDeps {
  sync: Sync
  useFake(): boolean
  refreshMe(): Promise<unknown> | undefined
  /** Open workspace pages read again. */
  pokeWorkspacePages(): void
  now?(): number
}

const REFRESH_SOON_MS = 5000
const PAGES_GAP_MS = 2000
const RECENT_WRITE_MS = 4000

/** Keeps the person's record and the workspace pages fresh, without asking the service at every turn. */
export class Refreshes {
  private lastWriteAt = 0
  private lastRefreshAt = 0
  private lastPokeAt = 0
  private lastPagesAt = 0
  private soon: NodeJS.Timeout | undefined

  constructor(private readonly deps: RefreshDeps) {}

  /** Every write to the store. */
  readonly wrote = (): void => {
    this.lastWriteAt = this.now()
    this.deps.sync.poke()
  }

  pokeSyncSoon(gapMs = 3000): void {
    const { sync } = this.deps
    if (!sync.running || this.now() - this.lastPokeAt < gapMs) return
    this.lastPokeAt = this.now()
    sync.poke()
  }

  refreshMeIfStale(gapMs: number): void {
    if (this.deps.useFake() || this.now() - this.lastRefreshAt < gapMs) return
    this.lastRefreshAt = this.now()
    void this.deps.refreshMe()
  }

  /** At most one refresh waits, however many changes ask for it. */
  refreshMeSoon(): void {
    this.soon ??= setTimeout(() => {
      this.soon = undefined
      this.refreshMeIfStale(0)
    }, REFRESH_SOON_MS).unref()
  }

  /** The person came back to the application. */
  readonly focused = (): void => {
    this.pokeSyncSoon()
    this.refreshMeIfStale(5000)
  }

  /** A sync has ended; one that only sent our own writes is no reason to read everything again. */
  synced(): void {
    const isOwnWrite = this.now() - this.lastWriteAt < RECENT_WRITE_MS
    this.refreshMeIfStale(isOwnWrite ? 30_000 : 2000)
    if (isOwnWrite || this.now() - this.lastPagesAt < PAGES_GAP_MS) return
    this.lastPagesAt = this.now()
    this.deps.pokeWorkspacePages()
  }

  private now(): number {
    return (this.deps.now ?? Date.now)()
  }
}

/** Opens the person's own file and begins to sync it. */
export async function startSync(_info: SessionInfo): Promise<void> {}

export function wireRefreshes(parts: Parts): Refreshes {
  const refreshes = new Refreshes({
    sync: parts.sync,
    useFake: () => useFake(parts),
    refreshMe: () => parts.account.refreshMe(),
    pokeWorkspacePages: () => parts.windows.broadcast('wsPoke'),
  })
  parts.store.setOnWrite(refreshes.wrote)
  return refreshes
}
