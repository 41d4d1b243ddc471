/*
 * Builds the helper's manager with its edition watch, permission keeper and keys, and ties them to
 * the rest of the application through callbacks. wireHelper needs launch, settings, target and
 * windows in parts at once, while members such as updates and microphoneTest are looked up when a
 * callback runs and may be set later. With its result in parts, followHelper connects the
 * manager's events, and startHelper starts the process with a limit on the wait.
 */
import { homedir } from 'node:os'
import { app, dialog, powerMonitor } from 'electron'
import type { AppStatus } from '../../shared/records/app'
import { EditionWatch } from '../helper/edition'
import { HelperKeys } from '../helper/keys'
import { HelperManager } from '../helper/manager'
import { resolveHelperBinary } from '../helper/paths'
import { PermissionKeeper } from '../helper/permissions'
import { helperStatus, keepHelperReady } from '../helper/readiness'
import { selectionHelper } from '../helper/selection'
import type { Launch } from '../launch/launch'
import { log } from '../log'
import { messageOf } from '../message-of'
import { push } from '../windows/push'
import { suspendDictation } from './dictation'
import { type Parts, useFake } from './parts'
import { shownSettings } from './settings'

/**
 * Looks up helper in parts at the time of the call, so the result of wireHelper must have been put
 * there before the first one.
 */
const pushPermissions = ({ windows, helper }: Parts) =>
  windows.broadcast('permissionsChanged', helper.permissions.current)

const UNASKED = {
  accessibility: 'notDetermined',
  microphone: 'notDetermined',
  inputMonitoring: 'notDetermined',
} as const

/**
 * In seconds, as getSystemIdleTime counts: after 9 idle seconds the person is still present, after
 * 10 away.
 */
const AWAY_S = 10

/** Everything that stands between the application and the native helper's process; it isn't started here. */
export function wireHelper(parts: Parts) {
  const { launch, settings, target, windows } = parts
  const { env, platform } = process
  const { storeEdition, testing } = launch
  const path = helperPath(launch)
  const isAway = () => powerMonitor.getSystemIdleTime() >= AWAY_S
  const manager = new HelperManager({ command: path, isAway, log })

  // The edition watch, the permission keeper and the keys need each other, so they meet through
  // functions. keys is a const declared last: a callback that ran inside one of the first two
  // constructors would throw.
  const edition = new EditionWatch({
    helper: manager,
    platform,
    storeEdition,
    testing,
    // True for the first button alone. Escape or closing the dialog answers with cancelId, which
    // is 1, and so counts as "not now".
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
    bundleChanged: (reason) => parts.updates.bundle.check(reason),
    openSettings: (address) => void parts.outside.open(address),
    // Each change tries the key tap again without waiting for it; a change that the tap reports
    // through onTapChanged broadcasts the permissions once more.
    onChanged(now) {
      parts.microphoneTest.updatePermission(now.microphone)
      pushPermissions(parts)
      void keys.startTap()
    },
    // Any answer is sent as an event, and a denial is reported as an error besides.
    onMicAnswered(result, surface) {
      const reporter = parts.reports.live()
      reporter.event({ event: 'mic_permission', result, surface })
      if (result === 'denied') {
        reporter.error('microphone', 'permission_denied', 'Microphone permission was denied')
      }
    },
    log,
  })

  const keys = new HelperKeys({
    helper: manager,
    settings,
    platform,
    permissions: () => permissions.current,
    checkEdition: () => edition.checkEdition(),
    keyboardType: env.RAVVEL_E2E ? env.RAVVEL_E2E_KEYBOARD_TYPE : undefined,
    onRecording: (on) => suspendDictation(parts, 'keys', on),
    onSettingsChanged() {
      windows.broadcast('settingsChanged', shownSettings(parts))
      parts.bar.send()
    },
    onTapChanged: () => pushPermissions(parts),
    log,
  })

  /** The helper as dictation and reading aloud see it. */
  const link = testing
    ? selectionHelper(manager, {
        // Functions, so that the app and page set on target at the time of a call are used, not
        // those at wiring.
        app: () => target.app,
        page: () => target.page,
        holdsSelection: env.RAVVEL_TEST_SELECTION === 'target',
      })
    : manager

  return { path, manager, link, edition, permissions, keys }
}

function helperPath({ packaged }: Launch): string {
  const { env, platform, resourcesPath: resourcesDir = '' } = process
  const place = { platform, packaged, resourcesDir, appDir: app.getAppPath(), homeDir: homedir() }
  return resolveHelperBinary({ ...place, override: env.RAVVEL_HELPER })
}

/** Gives each new helper what it needs, and hears what it says. */
export function followHelper(parts: Parts): void {
  const { helper, dictation, windows, notes } = parts
  keepHelperReady({
    helper: helper.manager,
    permissions: helper.permissions,
    keys: helper.keys,
    pushPermissions: () => pushPermissions(parts),
    onReady: () => void notes.offers.detector.refreshCalendar(),
    resumePending: () => dictation.resumePending(),
    // While dictation is listening, Escape leaves the reading alone; in any other state it stops
    // it.
    onEscape: () => dictation.current.kind !== 'listening' && parts.listen.reader.stop(),
    onRecordedKey: (key) => push(windows.app, 'shortcutsKey', key),
    // The helper ends along with the application, so its end during quitting isn't reported.
    onCrash(code) {
      if (parts.isQuitting) return
      parts.reports.live().error('helper', code, 'The native helper process ended unexpectedly')
    },
    log,
  })
}

const START_MS = 10_000

/** Keys and microphone are worth waiting for, but not for ever. */
export async function startHelper({ helper, launch }: Parts): Promise<void> {
  // The timer is unreferenced and can't keep the process alive by itself. If it fires after a
  // successful start, the rejection is harmless, since the race already handles it.
  const late = new Promise<never>((_resolve, reject) => {
    setTimeout(() => reject(new Error('it takes longer than expected')), START_MS).unref()
  })
  // A failed start and a late one both end in the log, so callers don't get a rejection. Giving up
  // the wait doesn't cancel the start, which may still succeed afterwards.
  await Promise.race([helper.manager.start(), late]).catch((error) => {
    const hint = launch.packaged ? '' : ' ("npm run build" makes it)'
    log(`the helper did not start: ${messageOf(error)}${hint}`)
  })
}

/**
 * hotkey carries the state of the key tap, not the shortcut that the person chose.
 */
export const statusOf = (parts: Parts): AppStatus => ({
  helper: helperStatus(parts.helper.manager, parts.helper.path),
  store: parts.store.kind,
  service: useFake(parts) ? 'fake' : 'real',
  hotkey: parts.helper.keys.tapState,
  version: app.getVersion(),
})
