import { EventEmitter } from 'node:events'

/** Electron's own updater works on macOS and Windows; here others only listen to it. */
export const autoUpdater = new EventEmitter<{ 'before-quit-for-update': [] }>()
