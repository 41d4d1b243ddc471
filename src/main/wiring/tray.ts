import { app, nativeTheme } from 'electron'
import { resolveTrayIconPath } from '../helper/paths'
import type { Launch } from '../launch'
import { messageOf } from '../service/failure'
import { createDesktopTray, createMacTray, type TrayIcon, type TrayOptions } from '../tray/tray'

const LINUX_REFRESH_MS = 3000

/** Null when the desktop has no place for it: the application runs without. */
export async function wireTray(
  launch: Launch,
  options: Omit<TrayOptions, 'platform'>,
): Promise<TrayIcon | null> {
  const { platform } = process
  const resourcesPath = process.resourcesPath ?? ''
  const appPath = app.getAppPath()
  try {
    if (platform === 'darwin') {
      const icon = { isPackaged: launch.packaged, resourcesPath, appPath }
      return createMacTray({ ...options, platform, icon, isDark: () => nativeTheme.shouldUseDarkColors })
    }
    const place = { platform, packaged: launch.packaged, resourcesDir: resourcesPath, appDir: appPath }
    const iconPath = resolveTrayIconPath(place)
    const tray = await createDesktopTray({ ...options, platform, iconPath })
    // What the person copies and reads aloud tells nobody that it has changed.
    if (platform === 'linux') setInterval(tray.refresh, LINUX_REFRESH_MS).unref()
    return tray
  } catch (error) {
    options.log(`tray initialization failed: ${messageOf(error)}`)
    return null
  }
}
