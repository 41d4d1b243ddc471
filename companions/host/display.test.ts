/*
 * Runs the host on a virtual X display and judges it by the pixels on the screen and by real
 * pointer and key input. One application serves the tests in turn: each sends a piece of code into
 * its main process with `app.run` and compares the answer. The first test puts the application's
 * window at 100, 100 with 500 × 300, and later ones rely on that place, so their order matters.
 * The last test starts a second host on the same display.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { anyDisplay } from '../helper/testing'
import { has } from './programs'
import { buildHost, cleanUp, type Running, start } from './testing/run'

/** A display of its own, with a window manager where there is one. */
let display: ChildProcess
let displayName: string
let manager: ChildProcess | undefined
let folder: string
let app: Running

// The display and the build are begun together, as neither needs the other; the application needs
// both. The window manager has to be up before the first window, and since it sends no sign of
// that, it is given half a second.
beforeAll(async () => {
  const opening = openDisplay()
  folder = await buildHost()
  displayName = await opening
  const env = { DISPLAY: displayName, RAVVEL_HOST_HEADLESS: '', RAVVEL_COMPOSITED: '1' }
  if (has('openbox')) {
    manager = spawn('openbox', [], { env: { ...process.env, ...env }, stdio: 'ignore' })
    await new Promise((resolve) => setTimeout(resolve, 500))
  }
  app = await start(folder, { env })
  await app.line('loaded')
  // Each `app.run` is a function of its own, so the helpers hang on `globalThis` for later runs to
  // find. Their last line waits for the window to have the focus, so no test begins before that.
  await app.run(helpers)
})

// The application goes first and is waited for, while its display still stands; killing the
// display earlier would take the connection away in the middle of its quit. The folders are
// removed once nothing uses them.
afterAll(async () => {
  app.process.kill('SIGTERM')
  await app.ended
  manager?.kill()
  display.kill()
  cleanUp(folder, app.data)
})

async function openDisplay(): Promise<string> {
  const name = anyDisplay()
  const args = [name, '-displayfd', '3', '-screen', '0', '1000x700x24', '-nolisten', 'tcp', '-noreset']
  display = spawn('Xvfb', args, { stdio: ['ignore', 'ignore', 'ignore', 'pipe'] })
  // `Xvfb` writes to this fourth pipe, named by `-displayfd 3`, once it accepts connections. What
  // it writes isn't needed, since the name was chosen beforehand; the arrival alone says that
  // clients may connect.
  await once(display.stdio[3]!, 'data')
  return name
}

/** The test looks at the screen and uses the mouse as a person would. */
const helpers = `
  const x11 = require('x11')
  const { client, screen } = await new Promise((resolve) => x11.createClient((_error, display) => resolve(display)))
  const pointer = await new Promise((resolve) => client.require('xtest', (_error, extension) => resolve(extension)))
  const root = screen[0].root
  globalThis.pause = (ms) => new Promise((resolve) => setTimeout(resolve, ms))
  globalThis.until = async (done) => { while (!(await done())) await pause(20) }
  globalThis.colour = (x, y) => new Promise((resolve) =>
    client.GetImage(2, root, x, y, 1, 1, 0xffffffff, (_error, { data }) => resolve(data.subarray(0, 3).toString('hex'))))
  globalThis.move = (x, y) => pointer.FakeInput(pointer.MotionNotify, 0, 0, root, x, y)
  globalThis.strike = (...keys) => {
    for (const key of keys) pointer.FakeInput(pointer.KeyPress, key, 0, root, 0, 0)
    for (const key of keys.reverse()) pointer.FakeInput(pointer.KeyRelease, key, 0, root, 0, 0)
  }
  globalThis.press = () => pointer.FakeInput(pointer.ButtonPress, 1, 0, root, 0, 0)
  globalThis.release = () => pointer.FakeInput(pointer.ButtonRelease, 1, 0, root, 0, 0)
  globalThis.lendKeyboard = () => client.SetInputFocus(1, 1)
  globalThis.window = electron.BrowserWindow.getAllWindows()[0]
  const asked = (request, id) => new Promise((resolve) => client[request](id, (_error, answer) => resolve(answer ?? {})))
  /** How many windows of a person's size stand on the display. */
  globalThis.shown = async () => {
    let count = 0
    for (const id of (await asked('QueryTree', root)).children) {
      const { width, height } = await asked('GetGeometry', id)
      if (width > 20 && height > 20 && (await asked('GetWindowAttributes', id)).mapState === 2) count++
    }
    return count
  }
  /** Stops the process that makes the next window for as long as it takes others to give up waiting. */
  globalThis.delayNext = (findMaker) => {
    client.ChangeWindowAttributes(root, { eventMask: x11.eventMask.SubstructureNotify })
    client.on('event', function made({ name, width }) {
      if (name !== 'CreateNotify' || width <= 20) return
      client.off('event', made)
      const maker = findMaker()
      process.kill(maker, 'SIGSTOP')
      setTimeout(() => process.kill(maker, 'SIGCONT'), 1000)
    })
  }
  await until(() => window.isFocused())`

// `colour` gives the bytes as X stores them, blue first: the page's #f00 reads as '0000ff' and
// #00f as 'ff0000', while green is '008000' either way. The button covers the left 100 of the
// bar's 200 pixels, so 250 lies on it and 350 on the transparent rest. That the click turns the
// button blue after `window.moveTop()` shows that the bar has stayed on top.
test('a floating window shows only what it draws, above all others, and a click in it leaves the focus alone', async () => {
  const answer = await app.run<unknown>(`
    window.setBounds({ x: 100, y: 100, width: 500, height: 300 })
    await until(async () => await colour(150, 350) === '008000')
    const bar = new electron.BrowserWindow({ x: 200, y: 200, width: 200, height: 100, show: false, frame: false,
      transparent: true, focusable: false })
    for (const busyUntil = Date.now() + 200; Date.now() < busyUntil; );
    await bar.loadURL('data:text/html,' + encodeURIComponent(
      '<body style="margin:0"><button style="width:100px;height:100px;border:0;background:#f00" onclick="this.style.background=\\'#00f\\'">'))
    bar.showInactive()
    await until(async () => await colour(250, 280) === '0000ff')
    const beside = await colour(350, 280)
    window.moveTop()
    move(250, 280)
    press()
    release()
    await until(async () => await colour(250, 280) === 'ff0000')
    const focused = window.isFocused()
    bar.setShape([])
    await until(async () => await colour(250, 280) === '008000')
    bar.setShape([{ x: 0, y: 0, width: 1000, height: 1000 }])
    await until(async () => await colour(250, 280) === 'ff0000')
    bar.setIgnoreMouseEvents(true)
    bar.destroy()
    await until(async () => await colour(250, 280) === '008000')
    return { beside, focused }`)
  // `beside` is the green of the window below, seen through the transparent half, and `focused` is
  // read after the click has had its effect in the bar.
  expect(answer).toEqual({ beside: '008000', focused: true })
})

// The bar lies under the pointer when the keyboard is given away, which is where X then sends the
// keys. The pause after `blur` leaves time for a wrong `focus` event to arrive and be counted. The
// end gives the focus back, as later tests use the keyboard.
test('a window under the pointer isn’t in front, though X lends it the keyboard while no other has that', async () => {
  const focused = await app.run<number>(`
    const bar = new electron.BrowserWindow({ x: 200, y: 200, width: 200, height: 100, frame: false, focusable: false })
    let focused = 0
    bar.on('focus', () => focused++)
    await until(async () => await colour(250, 280) === 'ffffff')
    move(250, 280)
    const left = new Promise((resolve) => window.once('blur', resolve))
    lendKeyboard()
    await left
    await pause(200)
    bar.destroy()
    window.focus()
    await until(() => window.isFocused())
    return focused`)
  expect(focused).toBe(0)
})

// The move is repeated until the window has followed, because a single motion could come before
// the drag has begun.
test('a person moves a window without a frame by its title area', async () => {
  const bounds = await app.run<Electron.Rectangle>(`
    move(300, 120)
    press()
    await until(() => { move(340, 150); return window.getBounds().x !== 100 })
    release()
    return window.getBounds()`)
  // The pointer went from 300, 120 to 340, 150, so the window goes from 100, 100 to 140, 130 and
  // keeps its size.
  expect(bounds).toEqual({ x: 140, y: 130, width: 500, height: 300 })
})

// Both buttons are 50 wide and start at 100 and 200, so 125 and 225 are their middles, and y + 20
// is the middle of their height. Their places are taken from `getBounds`, as the test before has
// moved the window.
test('its title area takes the clicks of what lies above, until that says no', async () => {
  const pressed = await app.run<string[]>(`
    const page = window.webContents
    await page.executeJavaScript(\`globalThis.pressed = []
      for (const [name, region] of [['silent', ''], ['no-drag', 'no-drag']]) {
        const button = document.createElement('button')
        button.style = 'position: fixed; top: 10px; width: 50px; height: 20px; left: ' + (region ? 200 : 100) + 'px; app-region: ' + region
        button.onclick = () => pressed.push(name)
        document.body.append(button)
      }\`)
    const { x, y } = window.getBounds()
    for (const left of [125, 225]) {
      move(x + left, y + 20)
      press()
      release()
    }
    await until(() => page.executeJavaScript('pressed.length > 0'))
    return page.executeJavaScript('pressed')`)
  // The silent button is clicked first. Had its click come through, it would stand before
  // 'no-drag' in the list by the time that one arrives.
  expect(pressed).toEqual(['no-drag'])
})

// The sampled point lies 80 pixels below the top of the bar: outside the strip while that is 20
// high, inside once it is 90. The script that makes it grow isn't awaited, so that the screen is
// read while the change is under way.
test('a floating window grows without a flash', async () => {
  const seen = await app.run<string[]>(`
    const bar = new electron.BrowserWindow({ x: 200, y: 200, width: 200, height: 100, show: false, frame: false,
      transparent: true, focusable: false })
    await bar.loadURL('data:text/html,' + encodeURIComponent(
      '<body style="margin:0"><div style="width:100px;height:20px;background:#f00">'))
    bar.showInactive()
    await until(async () => await colour(250, 210) === '0000ff')
    const seen = new Set()
    for (let time = 0; time < 10; time++) {
      bar.webContents.executeJavaScript('document.querySelector("div").style.height = "90px"')
      for (let now; now !== '0000ff'; seen.add(now)) now = await colour(250, 280)
      bar.webContents.executeJavaScript('document.querySelector("div").style.height = "20px"')
      await until(async () => await colour(250, 280) === '008000')
    }
    bar.destroy()
    return [...seen]`)
  // A set keeps the order of first sight. Over ten rounds it may hold the green from below and
  // then red; a white or black frame in between would add a third entry.
  expect(seen).toEqual(['008000', '0000ff'])
})

// A reload would wipe `globalThis.keys` and the added input, so hearing the keys in the same
// document shows that none took place. `strike` releases keys in reverse, which makes Alt the last
// one up and its arrival the sign that all strokes are through.
test('a window takes no commands that are meant for a browser', async () => {
  const answer = await app.run<unknown>(`
    const [CONTROL, ALT, LEFT, R, F5] = [37, 64, 113, 27, 71]
    const page = window.webContents
    window.focus()
    await until(() => window.isFocused())
    await page.executeJavaScript('document.body.append(document.createElement("input")); globalThis.keys = []; ' +
      'addEventListener("keyup", ({ key }) => keys.push(key)); 0')
    for (const keys of [[CONTROL, R], [F5], [ALT, LEFT]]) strike(...keys)
    await until(() => page.executeJavaScript('keys.includes("Alt")'))
    return page.executeJavaScript(\`["body", "input"].map((where) => document.querySelector(where).dispatchEvent(
      new MouseEvent("contextmenu", { bubbles: true, cancelable: true })))\`)`)
  // `dispatchEvent` gives false when a listener has prevented the default: the context menu is
  // refused on the body but left to the text field.
  expect(answer).toEqual([false, true])
})

test('no window but the application’s own appears, however long Chromium takes for its first one', async () => {
  const data = mkdtempSync(join(tmpdir(), 'host-data-'))
  // The first application acts as the observer. Its listener outlives this run and waits for the
  // next window wider than 20 pixels, then finds the process by the data folder on its command
  // line and stops it for a second. The windows are counted before the second host starts.
  const before = await app.run<number>(`
    const findMaker = () => Number(require('node:child_process').execFileSync('pgrep',
      ['-o', '-f', 'remote-debugging-pipe.*user-data-dir=${data}']))
    delayNext(findMaker)
    return shown()`)
  const slow = await start(folder, { data, env: { DISPLAY: displayName, RAVVEL_HOST_HEADLESS: '' } })
  await slow.line('loaded')
  // Leaves time for a window that shouldn't be there to appear before the count.
  await slow.run('await new Promise((resolve) => setTimeout(resolve, 300))')
  expect(await app.run<number>('return shown()')).toBe(before + 1)
  slow.process.kill('SIGTERM')
  await slow.ended
  cleanUp(data)
})
