import { syncFairUseSentence } from '../account/sentences'
import { log } from '../log'
import { messageOf } from '../message-of'
import { PersonalData } from '../store/personal-data'
import { SyncManager } from '../store/sync'
import { historyChanged, libraryChanged, type Parts, useFake } from './parts'
import { followSyncedSettings, prune } from './settings'

/** Keeps the person's file in step with their other computers. */
export const wireSync = (parts: Parts): SyncManager =>
  new SyncManager({
    create: (handle, config) =>
      parts.core!.SyncClient!.create(handle, { ...config, fetch: parts.network.fetch }),
    baseUrl: () => parts.settings.get().serviceUrl,
    onChanges: () => cloudChanged(parts),
    onSynced() {
      parts.personal.applyCloudPersonalProfile({ promoteLegacyDeviceRows: true })
      parts.refreshes.synced()
      void parts.dictation.resumePending()
    },
    refreshToken: () => parts.account.freshAccessToken(),
    onFailing: (isFailing) => parts.account.setSyncFailing(isFailing),
    fairUseSentence: (error, now) => syncFairUseSentence(error, now) ?? null,
    onFairUse: (notice) => parts.account.setSyncFairUseNotice(notice),
    log,
  })

/** Another device of the person, or a colleague, changed something. */
function cloudChanged(parts: Parts): void {
  const { personal, learning, store, windows, refreshes, notes } = parts
  personal.applyCloudPersonalProfile({ promoteLegacyDeviceRows: true })
  learning.removeUnwanted()
  void store.deleteLeftRecordings().catch((error) => log(`deleting recordings failed: ${messageOf(error)}`))
  dataChanged(parts)
  windows.broadcast('listenChanged')
  notes.store.takeIn()
  void notes.uploads.removeDeleted()
  windows.broadcast('notesChanged', '')
  refreshes.refreshMeSoon()
}

export const wirePersonalData = (parts: Parts): PersonalData =>
  new PersonalData({
    ...parts,
    canSync: () => !useFake(parts) && parts.core?.SyncClient !== undefined,
    followSettings: (before) => followSyncedSettings(parts, before),
    onSettled() {
      prune(parts)
      return parts.learning.cleanUp()
    },
    dataChanged: () => dataChanged(parts),
    log,
  })

function dataChanged(parts: Parts): void {
  historyChanged(parts)
  libraryChanged(parts)
}

export interface RefreshDeps {
  sync: Pick<SyncManager, 'running' | 'poke'>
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
  private laterPages: NodeJS.Timeout | undefined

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
    this.pokePages()
  }

  /** What a colleague did may come with a write of our own, or right after the last news: then the pages hear of it later. */
  private readonly pokePages = (): void => {
    clearTimeout(this.laterPages)
    const due = Math.max(this.lastWriteAt + RECENT_WRITE_MS, this.lastPagesAt + PAGES_GAP_MS)
    if (due > this.now()) {
      this.laterPages = setTimeout(this.pokePages, due - this.now()).unref()
      return
    }
    this.lastPagesAt = this.now()
    this.deps.pokeWorkspacePages()
  }

  private now(): number {
    return (this.deps.now ?? Date.now)()
  }
}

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
