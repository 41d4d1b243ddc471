/*
 * Picks the way to open the application at login on this platform, and tells whether the present
 * run began so. Unless loginItemsManaged is set, the first gives unsupportedBackend and the second
 * goes by the arguments alone.
 */
import { app } from 'electron'
import type { Launch } from '../launch/launch'
import {
  isLoginLaunch,
  type LoginItemBackend,
  linuxBackend,
  macBackend,
  macOpenedAtLogin,
  unsupportedBackend,
  windowsBackend,
} from '../launch/login-item'

/** The system's way of opening the application at login, where this copy may use it. */
export function loginItemFor({ loginItemsManaged, appName }: Launch): LoginItemBackend {
  const { env, platform, execPath } = process
  if (!loginItemsManaged) return unsupportedBackend
  if (platform === 'darwin') return macBackend(app)
  if (platform === 'win32') return windowsBackend(app, execPath)
  if (platform !== 'linux') return unsupportedBackend
  const fileName = appName === 'Ravvel' ? 'ravvel.desktop' : 'ravvel-dev.desktop'
  // An AppImage runs from a temporary mount, so execPath would be gone by the next login; the
  // entry must name the image itself.
  return linuxBackend({ program: env.APPIMAGE?.trim() || execPath, name: appName, fileName })
}

export function wasLaunchedAtLogin({ loginItemsManaged }: Launch): boolean {
  const asksSystem = process.platform === 'darwin' && loginItemsManaged
  return isLoginLaunch(process.argv, asksSystem ? macOpenedAtLogin(app) : null)
}
