import { join } from 'node:path'
import { app, nativeTheme } from 'electron'
import { resolveTrayIconPath } from '../helper/paths'
import { log } from '../log'
import { messageOf } from '../message-of'
import type { TrayActions } from '../tray/menu'
import { createDesktopTray, createMacTray, type TrayIcon } from '../tray/tray'
import { trayListenItems } from './listen'
import { isSignedIn, type Parts } from './parts'

const LINUX_REFRESH_MS = 3000

/** Null when the desktop has no place for it: the application runs without. */
export async function openTray(parts: Parts): Promise<TrayIcon | null> {
  const { launch, updates } = parts
  if (launch.testing || launch.headless) return null
  const { platform } = process
  const resourcesDir = process.resourcesPath ?? ''
  const appDir = app.getAppPath()
  const options = {
    platform,
    actions: actionsOf(parts),
    listenItems: () => trayListenItems(parts),
    updateLine: updates.trayLine,
    log,
  }
  try {
    if (platform === 'darwin') {
      const icon = { isPackaged: launch.packaged, resourcesPath: resourcesDir, appPath: appDir }
      return createMacTray({ ...options, icon, isDark: () => nativeTheme.shouldUseDarkColors })
    }
    const packagedIcon = resolveTrayIconPath({ platform, packaged: launch.packaged, resourcesDir, appDir })
    const iconPath = packagedIcon ?? join(appDir, 'assets/icons/32x32.png')
    const tray = await createDesktopTray({ ...options, iconPath })
    // What the person copies and reads aloud tells nobody that it has changed.
    if (platform === 'linux') setInterval(tray.refresh, LINUX_REFRESH_MS).unref()
    return tray
  } catch (error) {
    log(`tray initialization failed: ${messageOf(error)}`)
    return null
  }
}

/** Without a person, an action brings the application forward, where they can sign in. */
function actionsOf(parts: Parts): TrayActions {
  const { windows, dictation, updates } = parts
  const ifSignedIn = (act: () => void) => () => (isSignedIn(parts) ? act() : windows.activate())
  return {
    openRavvel: windows.activate,
    startDictation: ifSignedIn(() => dictation.act('dictate')),
    recordMeeting: ifSignedIn(() => windows.openApp('notes', 'focus', 'new-meeting')),
    newQuickNote: ifSignedIn(() => windows.openApp('notes', 'focus', newQuickNote(parts))),
    checkForUpdates() {
      void updates.updater.check(true)
      if (isSignedIn(parts)) windows.openApp('settings', 'focus', 'about')
    },
    quitRavvel: () => app.quit(),
  }
}

/** Keeps an empty note and answers its id; nothing while nobody’s notes are open. */
function newQuickNote({ account, notes }: Parts): string | undefined {
  const personId = account.person()?.personId
  const workspaceId = account.activeWorkspaceId()
  if (!personId || !workspaceId || !notes.store.available) return undefined
  return notes.quickNotes.add({ personId, workspaceId }, {}).id
}
