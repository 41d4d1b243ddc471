import { app, dialog } from 'electron'
import { t } from '../../shared/i18n'
import type { Launch } from '../launch/launch'
import { startupWindowMode } from '../launch/launch-arguments'
import { applyLoginItemDefault } from '../launch/login-item'
import { log } from '../log'
import { messageOf } from '../message-of'
import type { Parts } from './parts'

/** What the Dock shows of the application on a Mac. */
export function setDockPresence({ launch, settings, launchedAtLogin }: Parts): void {
  if (process.platform !== 'darwin') return
  const isUnseen = (launchedAtLogin && settings.get().setupDone) || launch.ghostWindows
  app.setActivationPolicy(launch.smokeReport ? 'prohibited' : isUnseen ? 'accessory' : 'regular')
}

const isOutsideApplications = (launch: Launch): boolean =>
  process.platform === 'darwin' && launch.packaged && !app.isInApplicationsFolder()

/** Opening at login is on from the first start, unless the person or the system says otherwise. */
export function keepLoginItem({ launch, settings, loginItem, launchedAtLogin }: Parts): void {
  try {
    if (!isOutsideApplications(launch)) {
      const patch = applyLoginItemDefault(settings.get(), loginItem, !launch.storeEdition)
      if (patch) settings.set(patch)
    }
    if (launch.loginItemsManaged) {
      log(`open at login: ${loginItem.read().status}${launchedAtLogin ? ' (login launch)' : ''}`)
    }
  } catch (error) {
    log(`open at login check failed: ${messageOf(error)}`)
  }
}

/** Offers to move to the Applications folder; true when the application opens again from there. */
export async function moveToApplications({ launch }: Parts): Promise<boolean> {
  if (launch.storeEdition || launch.testing || launch.headless || !isOutsideApplications(launch)) return false
  const { response } = await dialog.showMessageBox({
    type: 'info',
    message: t('main.moveToApps.message'),
    detail: t('main.moveToApps.detail'),
    buttons: [t('main.moveToApps.confirm'), t('main.dialog.notNow')],
    defaultId: 0,
    cancelId: 1,
  })
  if (response !== 0) return false
  try {
    return app.moveToApplicationsFolder({ conflictHandler: () => true })
  } catch (error) {
    log(`moving to Applications failed: ${messageOf(error)}`)
    await dialog.showMessageBox({
      type: 'warning',
      message: t('main.moveToApps.failedMessage'),
      detail: t('main.moveToApps.failedDetail'),
    })
    return false
  }
}

const AFTER_RESTART_MS = 5000

/** After an update, the person is back where they were; else Home opens, or the setup. */
export function openFirstWindow({ windows, settings, updates, launchedAtLogin }: Parts): void {
  const resume = updates.host.takeResume()
  const { setupDone } = settings.get()
  const mode = startupWindowMode(process.env.RAVVEL_WINDOW, launchedAtLogin, setupDone)
  const show = mode === 'inactive' ? 'inactive' : 'focus'
  if (resume) {
    const { fromVersion, toVersion, at } = resume
    log(`updates: restarted from ${fromVersion} into ${toVersion} in ${Date.now() - at} ms`)
    // The platform activates what it has just opened.
    if (!resume.windowVisible) windows.ignoreActivation(AFTER_RESTART_MS)
  }
  if (resume && setupDone) {
    if (resume.windowVisible) windows.openApp(resume.page, 'focus', resume.sub ?? undefined)
  } else if (mode !== 'none') {
    if (setupDone) windows.openApp('home', show)
    else windows.openSetup(show)
  }
}
