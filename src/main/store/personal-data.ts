import type { CoreHandle } from '@ravvel/contract/core-module'
import type { Settings } from '../../shared/records/settings'
import type { SessionInfo } from '../account/session-keeper'
import { messageOf } from '../message-of'
import type { SettingsFile } from '../settings'
import type { StoreHub } from './hub'
import { type ReconcileOptions, reconcilePersonalProfileFromStore } from './profile-sync'
import type { SyncManager } from './sync'

export interface PersonalDataDeps {
  store: StoreHub
  sync: SyncManager
  settings: SettingsFile
  /** False without a sync client, and while a stand-in takes the place of the service. */
  canSync(): boolean
  /** Carries out what the account changed in the settings. */
  followSettings(before: Settings): unknown
  /** The file now holds what the person has elsewhere. */
  onSettled(): unknown
  /** The windows read again what they show. */
  dataChanged(): void
  log(line: string): void
  now?(): number
}

/** The service takes no change from a clock that is further ahead. */
const CLOCKS_AGREE_MS = 5 * 60_000

/** What belongs to the signed-in person on this computer: their file, its sync, and their settings. */
export class PersonalData {
  /** Whose settings are known from a whole sync of this run, which may have changed them. */
  private settledFor: string | null = null

  constructor(private readonly deps: PersonalDataDeps) {}

  /** Opens the person's file and begins to sync it. Without sync, the file is theirs all the same. */
  startSync(info: SessionInfo): void {
    const { store, settings, canSync, dataChanged } = this.deps
    if (!canSync()) {
      dataChanged()
      return
    }
    this.settledFor = null
    const opened = this.attempt('the person’s file did not open', () => store.signIn(info.personId))
    if (!opened) return

    const syncs = this.beginSync(opened.handle, info)
    const { profileOf } = settings.get()
    // A second person on this computer doesn't inherit the choices of the first.
    const resetMissingToDefaults = profileOf !== undefined && profileOf !== info.personId
    this.applyCloudPersonalProfile({ resetMissingToDefaults })
    this.attempt('device profile not published', () => store.publishDeviceProfile())
    dataChanged()
    if (syncs && opened.returning) void this.adopt()
  }

  /** Copies the person's synced settings from their file into the settings of this computer. */
  applyCloudPersonalProfile(options: ReconcileOptions): void {
    const { store, settings, sync, followSettings, onSettled } = this.deps
    const { personId } = store
    if (personId === null) return
    const hasSynced = sync.status()?.serviceTime !== undefined
    this.attempt('the person’s settings were not applied', () => {
      const before = settings.get()
      const { patch, mutatedStore } = reconcilePersonalProfileFromStore(store, before, options)
      const isChanged = Object.keys(patch).length > 0
      if (isChanged || before.profileOf !== personId) settings.remember({ ...patch, profileOf: personId })
      if (isChanged) followSettings(before)
      if (mutatedStore) sync.poke()
      if (!hasSynced || this.settledFor === personId) return
      this.settledFor = personId
      onSettled()
    })
  }

  /**
   * The time by which old dictations may be deleted, or null while none may. It is the one deletion that nobody asks for
   * at that moment, and it reaches all computers of the person: a sync of this run must have told for how long they keep
   * them, and the clocks must agree. `isChosen`: the person asks for it, by a choice on this computer.
   */
  pruneTime(isChosen = false): number | null {
    const { store, sync, now = Date.now } = this.deps
    if (store.personId === null) return now()
    const { serviceTime, state } = sync.status() ?? {}
    if (serviceTime === undefined) return isChosen ? now() : null
    if (Math.abs(serviceTime - now()) > CLOCKS_AGREE_MS) return null
    const isInStep = store.personId === this.settledFor && (state === 'idle' || state === 'syncing')
    return isChosen || isInStep ? serviceTime : null
  }

  private beginSync(handle: CoreHandle, info: SessionInfo): boolean {
    const { store, sync, log } = this.deps
    try {
      sync.start(handle, info)
      return true
    } catch (error) {
      log(`sync did not start: ${messageOf(error)}`)
      if (!/conflict/i.test(messageOf(error))) return false
    }
    const began = this.attempt('sync did not start on a new database', () => {
      sync.start(store.freshFileFor(info.personId), info)
      return true
    })
    return began ?? false
  }

  /** Nothing here may leave a sign-in half done. */
  private attempt<T>(whatFailed: string, work: () => T): T | undefined {
    try {
      return work()
    } catch (error) {
      this.deps.log(`${whatFailed}: ${messageOf(error)}`)
      return undefined
    }
  }

  /** Rows that were made while nobody was signed in join the person who returns. */
  private async adopt(): Promise<void> {
    const { store, dataChanged, log } = this.deps
    try {
      if ((await store.adoptDeviceRows()) > 0) dataChanged()
    } catch (error) {
      log(`moving the rows recorded while signed out failed: ${messageOf(error)}`)
    }
  }
}
