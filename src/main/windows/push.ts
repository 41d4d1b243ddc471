import type { BrowserWindow } from 'electron'
import { CH, type Pushes, type PushKey } from '../../shared/ipc'

/** Tells one window; a window that is gone hears nothing. */
export function push<K extends PushKey>(
  window: BrowserWindow | null | undefined,
  key: K,
  ...payload: Pushes[K]
): void {
  if (window && !window.isDestroyed()) window.webContents.send(CH[key], ...payload)
}
