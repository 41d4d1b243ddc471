import type { EventEmitter } from 'node:events'
import type * as host from './index'

/**
 * Fails to compile when a member of the host differs from Electron's of the same name. Excepted are members that
 * take or answer the host's own classes, and events, which each class lists itself: applications are compiled
 * against both, which checks those where they are used.
 *
 * Types say little about what a call does: docs/host.md tells where Electron does less than one would think.
 */
type Differing<Host, Real> = {
  [Name in Exclude<keyof Host & keyof Real, keyof EventEmitter>]: Host[Name] extends Real[Name] ? never : Name
}[Exclude<keyof Host & keyof Real, keyof EventEmitter>]

type Same<Excepted extends string, Host, Real> = Exclude<Differing<Host, Real>, Excepted>

type Nothing<Names extends never> = Names

export type Conformance = [
  Nothing<
    Same<
      'commandLine' | 'getFileIcon' | 'getAppMetrics' | 'getLoginItemSettings',
      typeof host.app,
      Electron.App
    >
  >,
  Nothing<Same<'webContents' | 'capturePage', host.BrowserWindow, Electron.BrowserWindow>>,
  Nothing<Same<'mainFrame' | 'capturePage' | 'setWindowOpenHandler', host.WebContents, Electron.WebContents>>,
  Nothing<Same<'', host.NativeImage, Electron.NativeImage>>,
  Nothing<Same<'setImage' | 'setContextMenu' | 'popUpContextMenu', host.Tray, Electron.Tray>>,
  Nothing<Same<'items' | 'append' | 'getMenuItemById', host.Menu, Electron.Menu>>,
  Nothing<Same<'request' | 'fetch', typeof host.net, Electron.Net>>,
  Nothing<Same<'', host.Notification, Electron.Notification>>,
  Nothing<Same<'read' | 'write', typeof host.clipboard, Electron.Clipboard>>,
  Nothing<Same<'showMessageBox' | 'showOpenDialog' | 'showSaveDialog', typeof host.dialog, Electron.Dialog>>,
  Nothing<Same<'handle', typeof host.ipcMain, Electron.IpcMain>>,
  Nothing<Same<'', typeof host.nativeTheme, Electron.NativeTheme>>,
  Nothing<Same<'', typeof host.powerMonitor, Electron.PowerMonitor>>,
  Nothing<Same<'', typeof host.protocol, Electron.Protocol>>,
  Nothing<Same<'', typeof host.safeStorage, Electron.SafeStorage>>,
  Nothing<
    Same<
      'getAllDisplays' | 'getPrimaryDisplay' | 'getDisplayMatching' | 'getDisplayNearestPoint',
      typeof host.screen,
      Electron.Screen
    >
  >,
  Nothing<Same<'', typeof host.shell, Electron.Shell>>,
]
