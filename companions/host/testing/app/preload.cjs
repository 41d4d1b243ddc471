const { contextBridge, ipcRenderer } = require('electron')

contextBridge.exposeInMainWorld('bridge', {
  locale: ipcRenderer.sendSync('locale'),
  double: (bytes) => ipcRenderer.invoke('double', bytes),
  hello: (...words) => ipcRenderer.send('hello', ...words),
  onWelcome(callback) {
    const listener = (_event, ...words) => callback(...words)
    ipcRenderer.on('welcome', listener)
    return () => ipcRenderer.removeListener('welcome', listener)
  },
})
