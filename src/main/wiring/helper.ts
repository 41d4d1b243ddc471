import { homedir } from 'node:os'
import { join } from 'node:path'
import { app, dialog } from 'electron'
import type { Permissions } from '../../shared/records/permissions'
import { EditionWatch } from '../helper/edition'
import { HelperKeys } from '../helper/keys'
import { HelperManager } from '../helper/manager'
import { resolveHelperBinary } from '../helper/paths'
import { PermissionKeeper } from '../helper/permissions'
import { selectionHelper } from '../helper/selection'
import type { Launch } from '../launch'
import type { SettingsFile } from '../settings'
import type { TestTarget } from '../test-control/target'

export interface HelperWiring {
  launch: Launch
  settings: SettingsFile
  target: TestTarget
  bundleChanged(reason: string): boolean
  openSettings(address: string): void
  onPermissions(now: Permissions): void
  onMicAnswered(answer: 'granted' | 'denied', surface: 'app' | 'bar'): void
  /** Dictation pauses while new shortcut keys are being recorded. */
  onRecordingKeys(on: boolean): void
  onSettingsChanged(): void
  /** The windows read the permissions and the state of the keys again. */
  pushPermissions(): void
  log(line: string): void
}

/** Everything that stands between the application and the native helper's process. */
export function wireHelper(wiring: HelperWiring) {
  const { launch, settings, target, log } = wiring
  const { env, platform } = process
  const { storeEdition, testing } = launch

  const path = resolveHelperBinary({
    platform,
    packaged: launch.packaged,
    resourcesDir: process.resourcesPath ?? '',
    appDir: app.getAppPath(),
    homeDir: homedir(),
    override: env.RAVVEL_HELPER || developmentHelper(launch),
  })
  const manager = new HelperManager({ command: path, log })

  const edition = new EditionWatch({
    helper: manager,
    platform,
    storeEdition,
    testing,
    askToQuit: async (message, quit, notNow) => {
      const buttons = [quit, notNow]
      const { response } = await dialog.showMessageBox({ message, buttons, defaultId: 0, cancelId: 1 })
      return response === 0
    },
    startTap: () => keys.startTap(),
    log,
  })

  const permissions = new PermissionKeeper({
    helper: manager,
    platform,
    storeEdition,
    simulated: testing && env.RAVVEL_SIMULATE_PERMISSIONS === '1' ? UNASKED : undefined,
    bundleChanged: wiring.bundleChanged,
    openSettings: wiring.openSettings,
    onChanged(now) {
      wiring.onPermissions(now)
      wiring.pushPermissions()
      void keys.startTap()
    },
    onMicAnswered: wiring.onMicAnswered,
    log,
  })

  const keys = new HelperKeys({
    helper: manager,
    settings,
    platform,
    permissions: () => permissions.current,
    checkEdition: () => edition.checkEdition(),
    keyboardType: env.RAVVEL_E2E ? env.RAVVEL_E2E_KEYBOARD_TYPE : undefined,
    onRecording: wiring.onRecordingKeys,
    onSettingsChanged: wiring.onSettingsChanged,
    onTapChanged: wiring.pushPermissions,
    log,
  })

  /** The helper as dictation and reading aloud see it. */
  const link = testing
    ? selectionHelper(manager, {
        app: () => target.app,
        page: () => target.page,
        holdsSelection: env.RAVVEL_TEST_SELECTION === 'target',
      })
    : manager

  return { path, manager, link, edition, permissions, keys }
}

const UNASKED = {
  accessibility: 'notDetermined',
  microphone: 'notDetermined',
  inputMonitoring: 'notDetermined',
} as const

/** On Linux, a run from the source tree uses the helper that its build has made. */
const developmentHelper = ({ packaged }: Launch): string | undefined =>
  process.platform === 'linux' && !packaged ? join(app.getAppPath(), 'out/helper/ravvel-helper') : undefined
