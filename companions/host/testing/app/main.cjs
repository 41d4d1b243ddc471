/**
 * A small application for the host's tests: it answers a few IPC channels, records how calls made
 * too early are refused, and opens one frameless window. It prints what happens, so that a test
 * can wait for lines such as `loaded`.
 */
const path = require('node:path')
const { app, BrowserWindow, ipcMain, Notification, protocol, session, Tray } = require('electron')

app.setPath('userData', process.env.TEST_DATA)
protocol.registerSchemesAsPrivileged([
  { scheme: 'song', privileges: { stream: true, supportFetchAPI: true } },
])

ipcMain.on('locale', (event) => {
  event.returnValue = 'de'
})
ipcMain.handle('double', (_event, bytes) => {
  if (!bytes.length) throw new Error('nothing to double')
  return bytes.map((byte) => byte * 2)
})
ipcMain.on('hello', (event, ...words) => event.sender.send('welcome', ...words))

// Runs while the script is first evaluated, ahead of whenReady, and keeps each error's message; as
// a global it can be read by code that a test runs in the main process.
globalThis.refused = [
  () => new BrowserWindow(),
  () => new Notification({ title: 'x' }),
  () => new Tray('x.png'),
  () => protocol.handle('song', () => new Response()),
  () => session.defaultSession,
].map((tooEarly) => {
  try {
    tooEarly()
    return 'allowed'
  } catch ({ message }) {
    return message
  }
})

app.on('window-all-closed', () => {})
app.on('second-instance', (_event, argv, folder, data) =>
  console.log('second', argv.at(-1), folder, data.from),
)
app.on('will-quit', () => console.log('will-quit'))

// A launch that doesn't get the lock leaves with code 7, which tells it from an ordinary end.
if (!app.requestSingleInstanceLock({ from: 'another launch' })) app.exit(7)

app.whenReady().then(async () => {
  const window = new BrowserWindow({
    width: 500,
    height: 300,
    show: false,
    frame: false,
    webPreferences: { preload: path.join(__dirname, 'preload.cjs') },
  })
  window.once('ready-to-show', () => window.show())
  await window.loadFile(path.join(__dirname, 'page.html'), { search: 'page=home' })
  console.log('loaded')
})
