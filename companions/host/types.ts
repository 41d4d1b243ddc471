import type { MainFrame, WebContents } from './contents'

/** The names that an application takes types by; the rest of them are added as it uses them. */
export type Rectangle = Electron.Rectangle
export type Point = Electron.Point
export type Size = Electron.Size
export type MenuItemConstructorOptions = Electron.MenuItemConstructorOptions
export type MessageBoxOptions = Electron.MessageBoxOptions
export type OpenDialogOptions = Electron.OpenDialogOptions
export type SaveDialogOptions = Electron.SaveDialogOptions
export type { MainFrame as WebFrameMain, WebContents } from './contents'
export type { NativeImage } from './image'

export interface IpcMainInvokeEvent {
  sender: WebContents
  senderFrame: MainFrame | null
}

export interface IpcMainEvent extends IpcMainInvokeEvent {
  returnValue: unknown
}

/** What the host does something about, or may leave alone without anybody seeing a difference on Linux. */
export type BrowserWindowConstructorOptions = Pick<
  Electron.BrowserWindowConstructorOptions,
  | 'x'
  | 'y'
  | 'width'
  | 'height'
  | 'minWidth'
  | 'minHeight'
  | 'title'
  | 'icon'
  | 'show'
  | 'frame'
  | 'transparent'
  | 'backgroundColor'
  | 'resizable'
  | 'movable'
  | 'minimizable'
  | 'maximizable'
  | 'fullscreenable'
  | 'focusable'
  | 'alwaysOnTop'
  | 'skipTaskbar'
  | 'type'
  | 'hasShadow'
  | 'roundedCorners'
  | 'hiddenInMissionControl'
  | 'titleBarStyle'
  | 'trafficLightPosition'
> & {
  webPreferences?: Pick<
    Electron.WebPreferences,
    | 'preload'
    | 'contextIsolation'
    | 'sandbox'
    | 'nodeIntegration'
    | 'javascript'
    | 'offscreen'
    | 'backgroundThrottling'
    | 'autoplayPolicy'
  >
}
