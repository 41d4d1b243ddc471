/*
 * Gives pages `window.ravvel`; `process.mas` is set only in Mac App Store builds.
 */
import { contextBridge, ipcRenderer } from 'electron'
import { buildBridge } from './expose'

contextBridge.exposeInMainWorld(
  'ravvel',
  buildBridge(ipcRenderer, process.env, process.platform, process.mas === true),
)
