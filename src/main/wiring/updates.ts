import { app, autoUpdater, powerMonitor, shell } from 'electron'
import { WEB_DOMAIN } from '../../shared/build'
import { t } from '../../shared/i18n'
import { appBundlePath, BundleGuard } from '../helper/bundle-guard'
import { lastingArguments } from '../launch/launch-arguments'
import { openAgain } from '../launch/open-again'
import { log } from '../log'
import type { UpdateLine } from '../tray/menu'
import { UpdateHost } from '../updates/host'
import { toAppUpdateState, type Update } from '../updates/policy'
import { installModeFor, type UpdateEngine, Updater } from '../updates/updater'
import type { Parts } from './parts'
import { keepLastWords } from './quitting'

/** Where an update waits that this copy can't install by itself. */
export const openDownloadPage = () => shell.openExternal(`https://${WEB_DOMAIN}/download`)

/** Updates from the feed, and copies that were replaced on disk while they ran. */
export function wireUpdates(parts: Parts) {
  const { launch, settings, windows, dictation } = parts
  const feedUrl = () => process.env.RAVVEL_UPDATE_FEED || settings.get().updateFeedUrl || null

  const updater = new Updater({
    appStore: launch.storeEdition,
    feedUrl,
    packaged: launch.packaged,
    installOnQuit: launch.updatesInstall,
    mode: installModeFor(process.platform, process.env),
    // Loaded when it is first needed: it is large, and many runs never ask for it.
    engine: () => require('electron-updater').autoUpdater as UpdateEngine,
    system: autoUpdater,
    onState(update) {
      const { state } = update
      if (state !== 'downloading')
        log(`update state: ${state}${'version' in update ? ` ${update.version}` : ''}`)
      tellWindows()
      host.onState(update)
      parts.tray?.refresh()
    },
    onReady: (ready) => host.onReady(ready),
    async beforeInstall() {
      await keepLastWords(parts)
      // The person may have quit meanwhile: then nothing opens again.
      return !parts.isQuitting
    },
    onInstallFailed() {
      parts.isQuitting = false
      host.installFailed()
    },
    onInstallable: () => host.installable(),
    log,
  })

  const host = new UpdateHost({
    dataDir: launch.dataDir,
    appVersion: app.getVersion(),
    updater,
    dictating: () => dictation.isUnderWay,
    recordingMeeting: () => parts.notes.meeting.current !== null,
    readingAloud: () => parts.listen.reader.active,
    systemIdleSec: () => powerMonitor.getSystemIdleTime(),
    windowVisible: () => windows.app?.isVisible() ?? false,
    otherActivityAt: () => dictation.lastStopAt ?? 0,
    moved: () => parts.notes.offers.nub.update(),
    log,
  })

  // On macOS, the windows close before anything else tells of this quit.
  autoUpdater.on('before-quit-for-update', () => {
    parts.isQuitting = true
  })

  const bundle = new BundleGuard({
    appPath:
      process.platform === 'darwin' && launch.packaged && !launch.storeEdition
        ? appBundlePath(process.execPath)
        : null,
    onStale() {
      tellWindows()
      parts.tray?.refresh()
    },
    inputs: () => host.activity(),
    relaunch: (version) => relaunchIntoBundle(version, 'bundle replaced'),
    log,
  })

  /** A copy that was replaced on disk is an update that is ready. */
  function effective(): Update {
    const { current } = updater
    if (!bundle.stale) return current
    const version = bundle.onDiskVersion ?? ('version' in current ? current.version : '')
    return { state: 'ready', version }
  }

  const shown = () => toAppUpdateState(effective())
  const tellWindows = () => windows.broadcast('updateChanged', shown())

  function skipped(what: string, reason: string): boolean {
    if (!launch.updatesInstall) log(`updates: ${what} (${reason}) skipped: this test run does not install`)
    return !launch.updatesInstall
  }

  function restartToUpdate(reason: string): void {
    if (skipped('restart', reason)) return
    if (bundle.stale) relaunchIntoBundle(bundle.onDiskVersion, reason)
    else if (updater.current.state === 'ready') {
      log(`updates: restarting to update (${reason})`)
      host.restart()
    }
  }

  function relaunchIntoBundle(version: string | null, reason: string): void {
    if (skipped('relaunch', reason)) return
    log(`updates: reopening into ${version ?? 'the app on disk'} (${reason})`)
    host.saveResume(version ?? app.getVersion())
    relaunch()
  }

  /** Quits the whole way, and opens the application again. */
  function relaunch(): void {
    parts.isQuitting = true
    openAgain(lastingArguments(process.argv))
    app.quit()
  }

  function trayLine(): UpdateLine | null {
    const update = effective()
    if (update.state === 'ready') {
      const label = t('main.tray.installUpdate', { version: update.version })
      return { label, onClick: () => restartToUpdate('tray') }
    }
    if (update.state !== 'available') return null
    const label = t('main.tray.downloadVersion', { version: update.version })
    return { label, onClick: () => void openDownloadPage() }
  }

  return { feedUrl, updater, host, bundle, shown, restartToUpdate, relaunch, trayLine }
}
