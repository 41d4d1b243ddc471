/*
 * Drives a built host without a display from end to end: the page's bridge, schemes, navigation,
 * window state, second launches and the end of its processes. Code goes into the main process with
 * `app.run`, and from there into the page with `inPage`. The tests share one application and its
 * first page, so each must leave that page usable for the next. The last one ends the application
 * and has to stay last.
 */
import { execFileSync } from 'node:child_process'
import { existsSync, mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { SingleInstance } from './single-instance'
import { buildHost, cleanUp, type Running, start } from './testing/run'

/** One application without a display, which the tests use one after the other. */
let folder: string
let app: Running
const env = { RAVVEL_HOST_HEADLESS: '1', WAYLAND_DISPLAY: '', XDG_CURRENT_DESKTOP: 'sway' }

beforeAll(async () => {
  folder = await buildHost()
  app = await start(folder, { env })
  await app.line('loaded')
  // Kept as a global because each `app.run` is a function of its own; the tests and `inPage` refer
  // to it as `page`.
  await app.run('globalThis.page = electron.BrowserWindow.getAllWindows()[0].webContents')
})

// The last test has already ended the application; the kill counts when a failure before that left
// it running. It has to be gone before its folders are removed.
afterAll(async () => {
  app.process.kill('SIGKILL')
  await app.ended
  cleanUp(folder, app.data)
})

/**
 * The code crosses two borders: it is sent as text to the main process, which hands it as a string
 * to the page. JSON.stringify makes it a valid literal whatever quotes or line breaks it has, and
 * the async wrapper lets it use `await` and `return`.
 */
const inPage = <Answer>(code: string) =>
  app.run<Answer>(`return page.executeJavaScript(${JSON.stringify(`(async () => { ${code} })()`)})`)

/**
 * Counts processes by the data folder on their command line, so that browsers of other runs on the
 * same machine don't matter.
 */
const chromiums = () => {
  const all = execFileSync('ps', ['-eo', 'args'], { encoding: 'utf8' })
  return all.split('\n').filter((args) => args.includes(`--user-data-dir=${app.data}`)).length
}

/**
 * The answer returns to the test as JSON, which knows no undefined, dates or byte arrays. These
 * are therefore examined in the page: `=== undefined`, `getTime()`, the constructor's name and a
 * spread into a plain array. `stop` is read inside the callback, so the welcome must come after
 * `onWelcome` has returned.
 */
const conversation = `
  const heard = await new Promise((resolve) => {
    const stop = bridge.onWelcome((...words) => resolve([typeof stop, ...words]))
    bridge.hello('you', undefined, new Date(5))
  })
  const doubled = await bridge.double(new Uint8Array([1, 2, 3]))
  const refused = await bridge.double(new Uint8Array()).catch((error) => error.message)
  return [document.title, typeof require, heard[0], heard[1], heard[2] === undefined, heard[3].getTime(),
    doubled.constructor.name, [...doubled], refused, ...(await bridge.early())]`

test('a page talks to the main process through its bridge script alone, also after a reload', async () => {
  const answers = [
    'de ?page=home',
    'undefined',
    'function',
    'you',
    true,
    5,
    'Uint8Array',
    [2, 4, 6],
    "Error invoking remote method 'double': Error: nothing to double",
    42,
  ]
  expect(await inPage(conversation)).toEqual(answers)
  // The same conversation is held again to show that the bridge is set up for each document and
  // not just for the first.
  await app.run(`page.reload(); await new Promise((resolve) => page.once('did-finish-load', resolve))`)
  expect(await inPage(conversation)).toEqual(answers)
})

// The first note reaches a document that the reload throws away, and the second is sent before the
// new one has loaded. Just the third finds a listener.
test('what is sent to a page that still loads is lost', async () => {
  await app.run(`
    page.send('note', 'to the former page')
    page.reload()
    page.send('note', 'too early')
    await new Promise((resolve) => page.once('did-finish-load', resolve))
    page.send('note', 'in time')`)
  // `send` gives no sign of arrival, so the page is asked again until the note is there.
  await vi.waitFor(async () => expect(await inPage('return bridge.notes()')).toEqual(['in time']))
})

test('Chromium has settled the kind of windows, and takes no key ring on a desktop that it doesn’t know', async () => {
  const answer = await app.run(`
    const { app, safeStorage } = electron
    const refused = (() => { try { safeStorage.encryptString('x') } catch ({ message }) { return message } })()
    return [app.commandLine.hasSwitch('ozone-platform'), app.commandLine.getSwitchValue('ozone-platform'),
      safeStorage.getSelectedStorageBackend(), safeStorage.isEncryptionAvailable(), refused]`)
  // The desktop named in `env` is what leads to 'basic_text'. Encryption then counts as
  // unavailable, and `encryptString` throws instead of storing something readable.
  expect(answer).toEqual([true, 'x11', 'basic_text', false, 'Encryption is not available.'])
})

test('refuses what Electron does: until the platform is ready, of a tray icon that is gone, in a menu', async () => {
  // `refused` isn't declared in the code that is run, so it is a global which the application
  // under test has filled on its way up. The messages are compared word for word.
  expect(await app.run('return refused')).toEqual([
    'Cannot create BrowserWindow before app is ready',
    'Cannot create Notification before app is ready',
    'Cannot create Tray before app is ready',
    'protocol.handle is not a function',
    'Session can only be received when app is ready',
  ])
  const gone = `const tray = new electron.Tray('x.png'); tray.destroy(); tray.destroy(); tray.setToolTip('x')`
  await expect(app.run(gone)).rejects.toThrow('Tray is destroyed')
  // The item has a `click` but neither label, role nor type, so there is nothing to show for it.
  await expect(app.run('electron.Menu.buildFromTemplate([{ click() {} }])')).rejects.toThrow(
    'Invalid template',
  )
})

test('a page loads from a scheme of the application: parts, streams, pictures, under its own content policy', async () => {
  // The picture is 3 × 2 pixels of 4 bytes, hence 4 * 6 bytes, all 255. The handler doesn't cut
  // the body for a range; answering 'part' with 206 just proves that the page's `range` header has
  // reached it.
  await app.run(`
    const picture = electron.nativeImage.createFromBitmap(Buffer.alloc(4 * 6, 255), { width: 3, height: 2 }).toPNG()
    electron.protocol.handle('song', (request) => {
      if (request.url === 'song://cover') return new Response(picture, { headers: { 'content-type': 'image/png' } })
      const range = request.headers.get('range')
      return new Response(range ? 'part' : 'whole', { status: range ? 206 : 200, headers: { 'x-range': range ?? '' } })
    })`)
  const answer = await inPage(`
    const whole = await fetch('song://a/1?next=2')
    const part = await fetch('song://a/1', { headers: { range: 'bytes=2-' } })
    const cover = new Image()
    cover.src = 'song://cover'
    await cover.decode()
    const elsewhere = await fetch('http://127.0.0.1:9/').catch(() => 'refused')
    return [whole.url, await whole.text(), part.status, await part.text(), cover.naturalWidth, elsewhere]`)
  // A `naturalWidth` of 3 shows that the picture written by `createFromBitmap` can be decoded by
  // Chromium. The address keeps its query.
  expect(answer).toEqual(['song://a/1?next=2', 'whole', 206, 'part', 3, 'refused'])
})

test('a page neither leaves its document nor opens windows when the application refuses', async () => {
  // The last argument of `executeJavaScript` makes the call count as a person's act, which opening
  // a window may need. The two handlers can be asked in either order, so the addresses are sorted.
  // The `will-navigate` listener is taken off again so that it doesn't refuse navigation in later
  // tests.
  const answer = await app.run<unknown[]>(`
    const asked = []
    page.setWindowOpenHandler(({ url }) => { asked.push(url); return { action: 'deny' } })
    page.on('will-navigate', (event) => { asked.push(event.url); event.preventDefault() })
    await page.executeJavaScript("window.open('https://example.org/new'); location.href = 'https://example.org/'", true)
    while (asked.length < 2) await new Promise((resolve) => setTimeout(resolve, 20))
    page.removeAllListeners('will-navigate')
    return [asked.sort(), await page.executeJavaScript('document.title'), electron.BrowserWindow.getAllWindows().length]`)
  expect(answer).toEqual([['https://example.org/', 'https://example.org/new'], 'de ?page=home', 1])
})

test('windows keep their stance as data, take input, and give a picture of what they show', async () => {
  // The loop on `innerWidth` waits until the page itself has the new width of 200; a picture taken
  // earlier could still have the old size.
  const answer = await app.run<Record<string, unknown>>(`
    const window = electron.BrowserWindow.fromWebContents(page)
    const news = []
    for (const name of ['hide', 'blur', 'show', 'focus', 'resize', 'maximize', 'unmaximize']) window.on(name, () => news.push(name))
    window.hide()
    window.show()
    window.maximize()
    const full = window.getBounds()
    window.unmaximize()
    window.setBounds({ x: 10, y: 40, width: 200, height: 100 })
    const floating = new electron.BrowserWindow({ focusable: false, width: 100, height: 50 })
    const stillFocused = window.isFocused()
    floating.destroy()
    const gone = [floating.isDestroyed()]
    try { floating.getBounds() } catch ({ message }) { gone.push(message) }
    await page.executeJavaScript("document.querySelector('textarea').focus()")
    page.sendInputEvent({ type: 'char', keyCode: 'o' })
    await page.insertText('k ✓')
    while ((await page.executeJavaScript('innerWidth')) !== 200) await new Promise((resolve) => setTimeout(resolve, 20))
    const picture = await window.capturePage()
    const pixel = picture.toBitmap().subarray(0, 4)
    return { news, full, stillFocused, gone, size: picture.getSize(), pixel: [...pixel],
      text: await page.executeJavaScript("document.querySelector('textarea').value") }`)
  // Maximizing and unmaximizing each report `resize` before their own event, and the last `resize`
  // comes from `setBounds`. The floating window adds no `blur`, as it can't take the focus. The
  // text is 'o' from the key event followed by 'k ✓' from `insertText`.
  expect(answer).toEqual({
    news: ['hide', 'blur', 'show', 'focus', 'resize', 'maximize', 'resize', 'unmaximize', 'resize'],
    full: { x: 0, y: 25, width: 1440, height: 875 },
    stillFocused: true,
    gone: [true, 'Object has been destroyed'],
    size: { width: 200, height: 100 },
    pixel: [0, 128, 0, 255],
    text: 'ok ✓',
  })
})

test('a second launch hands its arguments over and ends', async () => {
  // Sharing the data folder is what makes this a second launch of the same application and not a
  // separate one.
  const second = await start(folder, { data: app.data, env, args: ['song.pdf'] })
  expect(await second.ended).toBe(7)
  // The first application prints this line, so the argument, the working directory and the
  // additional data must have crossed over from the second.
  expect(await app.line('second')).toBe(`second song.pdf ${process.cwd()} another launch`)
})

// Two instances in one process stand for two launches on the same folder. `late` is turned away
// while `leaving` still holds the claim, and nothing is awaited in between, so `release` itself
// must deliver the waiting launch before it returns. After that the claim is free, and `late` gets
// it.
test('a launch in the last moment of a quit is heard', () => {
  const data = mkdtempSync(join(tmpdir(), 'host-launches-'))
  const heard = vi.fn()
  const [leaving, late] = [new SingleInstance(data, heard), new SingleInstance(data, heard)]
  expect([leaving.claim('first'), late.claim('late')]).toEqual([true, false])
  leaving.release()
  expect(heard).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ additionalData: 'late' }))
  expect(late.claim('later')).toBe(true)
  late.release()
  rmSync(data, { recursive: true })
})

test('the application outlives a page and Chromium itself, and leaves nothing behind when it quits', async () => {
  // Each promise from `next` is made before the blow, so that its event can't be missed. First the
  // page's own process crashes and a reload brings it back; then Chromium is killed as a whole,
  // which the page reports as 'killed'. The new window can load only if Chromium has been started
  // again.
  const gone = await app.run<string[]>(`
    const gone = []
    electron.app.on('render-process-gone', (_event, _page, { reason }) => gone.push(reason))
    const next = () => new Promise((resolve) => electron.app.once('render-process-gone', resolve))
    const crashed = next()
    page.forcefullyCrashRenderer()
    await crashed
    page.reload()
    await new Promise((resolve) => page.once('did-finish-load', resolve))
    const killed = next()
    const [chromium] = electron.app.getAppMetrics().filter(({ type }) => type === 'Utility')
    process.kill(chromium.pid, 'SIGKILL')
    await killed
    const window = new electron.BrowserWindow()
    await window.loadURL('data:text/html,<title>again</title>')
    return [...gone, window.getTitle()]`)
  expect(gone).toEqual(['crashed', 'killed', 'again'])
  // Makes sure that the count finds processes at all; otherwise the 0 after the quit would prove
  // nothing.
  expect(chromiums()).toBeGreaterThan(0)

  app.process.kill('SIGTERM')
  // An exit code of 0 after SIGTERM, along with the 'will-quit' line, means that the signal led to
  // an orderly quit.
  expect(await app.ended).toBe(0)
  expect(app.lines).toContain('will-quit')
  expect(chromiums()).toBe(0)
  expect(existsSync(`${app.data}/instance.lock`)).toBe(false)
  expect(readdirSync(app.data)).toEqual(['launches', 'pages'])
})
