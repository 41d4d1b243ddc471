import { app, dialog } from 'electron'
import { t } from '../../shared/i18n'
import type { Launch } from '../launch'
import { applyLoginItemDefault, type LoginItemBackend } from '../login-item'
import { messageOf } from '../service/failure'
import type { SettingsFile } from '../settings'

/** What the Dock shows of the application on a Mac. */
export function setDockPresence(launch: Launch, startHidden: boolean): void {
  if (process.platform !== 'darwin') return
  const isUnseen = startHidden || launch.ghostWindows
  app.setActivationPolicy(launch.smokeReport ? 'prohibited' : isUnseen ? 'accessory' : 'regular')
}

const isOutsideApplications = (launch: Launch): boolean =>
  process.platform === 'darwin' && launch.packaged && !app.isInApplicationsFolder()

export interface LoginDefaultWiring {
  launch: Launch
  settings: SettingsFile
  loginItem: LoginItemBackend
  launchedAtLogin: boolean
  log(line: string): void
}

/** Opening at login is on from the first start, unless the person or the system says otherwise. */
export function keepLoginItem(wiring: LoginDefaultWiring): void {
  const { launch, settings, loginItem, launchedAtLogin, log } = wiring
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
export async function moveToApplications(launch: Launch, log: (line: string) => void): Promise<boolean> {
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
