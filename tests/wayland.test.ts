/*
 * Dictates into a native Wayland window while the application itself runs as a program of X. The
 * tests share one Sway desktop, one service and one signed-in application, and go in order: the
 * last one starts from a banner that nobody has answered yet. Keys and the pointer are moved
 * through the compositor, so they reach native windows and those of X alike. The application
 * replaces its first process at the start, so the running copy is tracked by an id of its own.
 */
import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { PROGRAM } from '../companions/helper/linux/wayland/devices'
import { SwayDesktop } from '../companions/helper/linux/wayland/testing'
import { missingPrograms, until } from '../companions/helper/testing'
import { isAlive, type RunningApp, startApp } from './control'
import { SpeakingService } from './service'

const RIGHT_ALT = 100
const RETURN = 28
const THANKS = 'Thank you for your help.'
/**
 * Source text that is put into the code for the main process. The bar is found by its title.
 */
const BAR = `electron.BrowserWindow.getAllWindows().find((it) => it.getTitle() === 'Ravvel bar')`
const BANNER = '[data-test="perm-banner"]'

const missing = missingPrograms(['sway', 'Xwayland', 'zenity', 'ffmpeg', 'wireplumber'])
if (missing.length > 0) console.warn(`Wayland is not tested: ${missing.join(', ')} not installed`)

describe.skipIf(missing.length > 0)('a dictation on a Wayland desktop', () => {
  let sway: SwayDesktop
  let service: SpeakingService
  let app: RunningApp
  /** It has started itself anew. */
  let copy = 0

  beforeAll(async () => {
    ;[sway, service] = await Promise.all([SwayDesktop.start(), SpeakingService.start()])
    const settings = { serviceUrl: service.address }
    app = await startApp({ desktop: sway.desktop, fake: false, settings })
    // Asked from inside, since the process that the test started isn't the one that runs now.
    copy = await app.inMain('return process.pid')
    await app.logged(/hotkey tap/)
    const start = `ravvel.account.emailStart('ada@example.com')`
    await app.openApp('home')
    const { devCode } = await app.eval<{ devCode: string }>('app', start)
    await app.eval('app', `ravvel.account.emailVerify('ada@example.com', '${devCode}')`)
  })

  afterAll(async () => {
    // The check matters: with 0, `process.kill` would signal the whole process group, and so the
    // test run itself.
    if (copy) process.kill(copy)
    await until('the end', () => expect(isAlive(copy)).toBe(false))
    await app?.quit()
    await service?.close()
    await sway?.close()
  })

  it('has windows of X, which can stay on top, however the application was started', async () => {
    expect(await app.inMain('return process.argv')).toContain('--ozone-platform=x11')
    // The height is a measure of what the bar covers: a window that stayed at its open size would
    // catch clicks meant for others.
    const height = () => app.inMain(`return ${BAR}.getBounds().height`)
    // What the bar doesn't show takes no clicks.
    await until('the bar at rest', async () => expect(await height()).toBeLessThan(60))
  })

  it('closes the bar as soon as the pointer is in a native window', async () => {
    const face = () => app.eval('bar', `document.querySelector('.pill').dataset.state`)
    const { x, y, width, height } = await app.inMain<Electron.Rectangle>(`return ${BAR}.getBounds()`)
    const text = sway.desktop.spawn('zenity', ['--text-info', '--title=Text'])
    await sway.windowInFront('Text')
    // A hand goes on moving. The first movement that X hears of may take its pointer to another place for a moment.
    let moves = 0
    await until('the open bar', async () => {
      // Moves one pixel to and fro, since going to the same place again would be no movement. With
      // a middle at 600 the tries go to 600, 601, 600.
      await sway.point(Math.round(x + width / 2) + (moves++ % 2), Math.round(y + height / 2))
      expect(await face()).toBe('launcher')
    })
    // At rest, its window is cut to what it shows.
    await pause(700)
    await sway.point(1200, 100)
    await until('the closed bar', async () => expect(await face()).toBe('idle'))
    // A second look after a while: the bar must not only close but stay closed with the pointer
    // still outside.
    await pause(900)
    expect(await face()).toBe('idle')
    text.kill()
  })

  it('lands in a native window, once the person has allowed it', async () => {
    // Presses the button of the banner, which has to be there already; each call below comes after
    // a wait for it.
    const allow = () => app.eval('app', `document.querySelector('${BANNER} button').click()`)
    await app.waitFor('app', `!!document.querySelector('${BANNER}')`)
    // Nobody is there to ask the person for a password.
    sway.devices.answer(127)
    await allow()
    await app.waitFor('app', `document.querySelector('${BANNER}').textContent.includes('Please try again')`)
    sway.devices.answer(null)
    await allow()
    await app.waitFor('app', `!document.querySelector('${BANNER}')`)

    // A new version brings its own program, which takes the place of the one that runs.
    const installed = join(sway.devices.folder, PROGRAM)
    // One more line at the end makes the installed program differ from the one that the
    // application brings. Afterwards the file must equal `current` again, to the letter.
    const current = readFileSync(installed, 'utf8')
    writeFileSync(installed, `${current}# older\n`)
    // Tells each window that it has the focus without moving it, which makes the application look
    // at the installed program again.
    await app.inMain(`electron.BrowserWindow.getAllWindows().forEach((it) => it.emit('focus'))`)
    await app.waitFor('app', `!!document.querySelector('${BANNER}')`)
    await allow()
    await app.waitFor('app', `!document.querySelector('${BANNER}')`)
    expect(readFileSync(installed, 'utf8')).toBe(current)

    const clipboard = (await sway.clipboard())!
    // The person's own copy. The dictation may use the clipboard on its way, but this text has to
    // be back at the end.
    await clipboard.offer(clipboard.contentsOf('my own copy'))
    const box = sway.desktop.spawn('zenity', ['--entry', '--title=Letter'])
    let text = ''
    box.stdout!.on('data', (part) => {
      text += part
    })
    await sway.windowInFront('Letter')
    // The window being in front isn't enough: its text field must have the focus before the key
    // goes down.
    await until('the field', async () => expect(await app.helper('focus')).toMatchObject({ textField: true }))
    // Pressed here and let go only after the speaking, as the dictation lasts for as long as the
    // key is held.
    await sway.move([[RIGHT_ALT, true]])
    await until('the microphone', async () => expect((await app.state()).bar.phase).toBe('listening'))
    await sway.desktop.speak(THANKS)
    await sway.move([[RIGHT_ALT, false]])
    await app.dictated()
    await until('the own copy', async () => expect(await clipboard.readText()).toBe('my own copy'))
    // `zenity` prints its entry when it is confirmed, so `text` stays empty until Return. The
    // clipboard has been checked by then, while the window was still open.
    await sway.press(RETURN)
    await until('the text', () => expect(text.trim()).toBe(THANKS))
  })
})
