/*
 * Decides what a page's top document sets up by whether `hostSetup` carries a preload function.
 * With one, the bridge script runs first and the window's behaviours follow as the flags ask;
 * without one, `fetch` learns the application's schemes. Documents in inner frames get nothing
 * from here.
 */
import { ignoreBrowserCommands } from './commands'
import { exposeInMainWorld } from './crossing'
import { reportDrawing } from './drawing'
import { actAsFrame } from './frame'
import { ipcRenderer } from './ipc'
import { fetchOwnSchemes } from './schemes'
import './setup'

// This script runs once in the page's own world and once in that of its bridge script, before any other.
if (window === window.top) {
  if (hostSetup.preload) {
    startBridge(hostSetup.preload)
    ignoreBrowserCommands()
    if (hostSetup.frameless) actAsFrame()
    if (hostSetup.transparent) reportDrawing()
    if (hostSetup.closable) window.addEventListener('beforeunload', (event) => event.preventDefault())
  } else {
    fetchOwnSchemes()
  }
}

function startBridge(preload: NonNullable<typeof hostSetup.preload>): void {
  const electron = { ipcRenderer, contextBridge: { exposeInMainWorld } }
  const require = (id: string) => {
    if (id === 'electron' || id === 'electron/renderer') return electron
    throw new Error(`module not found: ${id}`)
  }
  const module = { exports: {} }
  // Called in the manner of a CommonJS module, though nothing reads `module.exports` afterwards.
  preload(require, hostSetup.process, module, module.exports)
}
