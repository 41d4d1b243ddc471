/**
 * Exposes IPC calls to the page as `bridge`, among them an `invoke` and a `sendSync` made while
 * the preload script itself still runs.
 */
const { contextBridge, ipcRenderer } = require('electron')

// Asked before the page can have its socket.
const early = ipcRenderer.invoke('double', new Uint8Array([21]))

const notes = []
ipcRenderer.on('note', (_event, text) => notes.push(text))

contextBridge.exposeInMainWorld('bridge', {
  locale: ipcRenderer.sendSync('locale'),
  early: () => early,
  notes: () => notes,
  double: (bytes) => ipcRenderer.invoke('double', bytes),
  hello: (...words) => ipcRenderer.send('hello', ...words),
  onWelcome(callback) {
    // Kept by name so that the returned function can remove this very listener.
    const listener = (_event, ...words) => callback(...words)
    ipcRenderer.on('welcome', listener)
    return () => ipcRenderer.removeListener('welcome', listener)
  },
})
