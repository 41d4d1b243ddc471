import type { WebContents } from './contents'
import type { BrowserWindow } from './window'

/** What is open right now. */
export const openWindows = new Set<BrowserWindow>()
export const openContents = new Map<number, WebContents>()
