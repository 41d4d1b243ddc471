import type { CoreModule } from '@ravvel/contract/core-module'
import type { AccountManager } from '../account/manager'
import type { Secrets } from '../account/secrets'
import type { TrainingPreference } from '../account/training-preference'
import type { WorkspaceClient } from '../account/workspace-client'
import type { DictationController } from '../dictation/controller'
import type { Home } from '../home/home'
import type { Launch } from '../launch/launch'
import type { Links } from '../launch/links'
import type { LoginItemBackend } from '../launch/login-item'
import type { Outside } from '../launch/outside'
import type { SmokeRun } from '../launch/smoke'
import type { LearnedNotice } from '../library/learned-notice'
import type { Learning } from '../library/learning'
import type { LibraryFilesDeps } from '../library/library-files'
import type { StoredSets } from '../library/stored-sets'
import type { Notes } from '../notes/notes'
import type { ServiceAccess } from '../service/client'
import type { Network } from '../service/network'
import type { SettingsFile } from '../settings'
import type { SetupHost } from '../setup/host'
import type { MicrophoneTestHost } from '../setup/microphone-test'
import type { StoreHub } from '../store/hub'
import type { PersonalData } from '../store/personal-data'
import type { SyncManager } from '../store/sync'
import type { TestTarget } from '../test-control/target'
import type { TrayIcon } from '../tray/tray'
import type { Bar } from '../windows/bar'
import type { OpenWindows } from '../windows/open-windows'
import type { wireHelper } from './helper'
import type { Listen } from './listen'
import type { wireReports } from './reports'
import type { speechClients } from './speech'
import type { Refreshes } from './sync'
import type { wireUpdates } from './updates'

/**
 * The long-lived objects of the application. The spine builds them one after the other, in this order: a part may use
 * those above it at once, and those below it only when something happens.
 */
export interface Parts {
  launch: Launch
  isQuitting: boolean
  network: Network
  settings: SettingsFile
  /** Shows the interface in the language that the person chose. */
  applyUiLanguage(preference: string): void
  smoke: SmokeRun
  secrets: Secrets
  account: AccountManager
  workspaces: WorkspaceClient
  training: TrainingPreference
  /** For every client of the service. */
  service: ServiceAccess
  reports: ReturnType<typeof wireReports>
  loginItem: LoginItemBackend
  launchedAtLogin: boolean
  outside: Outside
  windows: OpenWindows

  core: CoreModule | null
  store: StoreHub
  sync: SyncManager
  personal: PersonalData
  refreshes: Refreshes
  storedSets: StoredSets
  files: LibraryFilesDeps

  /** Stands for another application in test runs. */
  target: TestTarget
  helper: ReturnType<typeof wireHelper>
  notes: Notes
  microphoneTest: MicrophoneTestHost
  setupSteps: SetupHost
  listen: Listen
  home: Home
  learned: LearnedNotice
  learning: Learning
  bar: Bar
  barAct(action: string): unknown
  speech: ReturnType<typeof speechClients>
  dictation: DictationController

  updates: ReturnType<typeof wireUpdates>
  links: Links
  /** Null when there is no place for it. */
  tray: TrayIcon | null
}

/** The record that the spine fills. A part that is read before it is built says which, so that no two lines swap unseen. */
export const emptyParts = (): Parts =>
  new Proxy({ isQuitting: false, tray: null } as Parts, {
    get(parts, name) {
      if (typeof name === 'symbol' || name in parts) return Reflect.get(parts, name)
      throw new Error(`The part "${name}" was read before it was built`)
    },
  })

/** Whether a stand-in takes the place of the service; asked at every use, since a setting decides. */
export const useFake = ({ launch, settings }: Parts): boolean =>
  !launch.releaseBuild && (process.env.RAVVEL_FAKE_SERVICE === '1' || settings.get().fakeService)

export const isSignedIn = ({ launch, account }: Parts): boolean =>
  launch.testPerson || account.person() !== null

/** The windows read again what they show of the person's data. */
export const historyChanged = ({ windows }: Parts) => windows.broadcast('historyChanged')
export const libraryChanged = ({ windows }: Parts) => windows.broadcast('libraryChanged')
