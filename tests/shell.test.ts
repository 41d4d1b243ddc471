/*
 * Starts the built application as its own process and checks it from outside, by code run in its
 * pages and its main process, by test commands, by its log and by its exit code. The first group
 * shares one running application, so its tests build on each other: the dictation seeded at the
 * start is counted again later. The group about dictations shares a virtual desktop too, and is
 * skipped where a program for it isn't installed. The other tests start their own copy, since how
 * it starts and ends is what they look at.
 */
import { once } from 'node:events'
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { text } from 'node:stream/consumers'
import { afterAll, afterEach, beforeAll, describe, expect, it } from 'vitest'
import { missingPrograms, until, VirtualDesktop } from '../companions/helper/testing'
import { isAlive, ROOT, type RunningApp, startApp } from './control'

/**
 * Worked out while the module loads, because `describe.skipIf` needs the answer before any hook or
 * test has run.
 */
const missing = missingPrograms()

describe('the test control', () => {
  let app: RunningApp

  beforeAll(async () => {
    app = await startApp()
  })
  // The hook runs even if `startApp` has thrown. Then `app` is still undefined, and `?.` keeps a
  // second error from covering the first.
  afterAll(() => app?.quit())

  it('seeds a dictation, reads it from a page and takes a picture', async () => {
    await app.seed([{ formatted: 'Book the room.', raw: 'book the room', durationMs: 1200 }])
    await app.openApp('history')
    const page = await app.eval<{ items: Array<{ formatted: string }> }>('app', 'ravvel.history.page({})')
    expect(page.items.map((it) => it.formatted)).toEqual(['Book the room.'])

    // The picture goes into the data folder of this run. The two bounds below are loose on purpose
    // of comparison: they tell an empty or tiny picture from one of a whole window, and don't
    // depend on fonts or colours.
    const picture = join(app.dataDir, 'history.png')
    expect((await app.capture('app', picture)).width).toBeGreaterThan(800)
    expect(statSync(picture).size).toBeGreaterThan(1000)
  })

  it('keeps pages in their place, and hands their links to the browser', async () => {
    // Kept to be compared at the end: `location.assign` below must leave the page at exactly this
    // address.
    const address = await app.eval('app', 'location.href')
    // `void` turns the result into undefined, so that what `window.open` returns doesn't have to
    // travel out of the page.
    await app.eval('app', `void [window.open('https://example.com/a'), window.open('file:///etc/passwd')]`)
    await app.eval('app', `location.assign('https://example.com/b')`)
    const links = ['https://example.com/a', 'https://example.com/b']
    // The comparison is with the whole list, so a `file:` address that got through would fail it.
    // That one is asked for before the second https link, which makes the wait for the second link
    // a wait for it as well.
    await until('the links', async () => expect(await app.opened()).toEqual(links))
    expect(await app.eval('app', 'location.href')).toBe(address)
    // The two are the window of the application and the bar. A third would mean that `window.open`
    // had made a window of its own.
    expect(await app.inMain('return electron.BrowserWindow.getAllWindows().length')).toBe(2)
  })

  it('keeps the lists of its files from other people of the computer', () => {
    // The mask keeps the rights of the group and of others and drops those of the owner: 0o700
    // gives 0, while 0o755 would give 0o055 and fail.
    const others = [app.dataDir, join(app.dataDir, 'recordings')].map((path) => statSync(path).mode & 0o077)
    expect(others).toEqual([0, 0])
  })

  it('lets no page read the person’s files', async () => {
    // The promise takes whatever comes first, the directive that refused the reading or the text
    // that was read, so a reading that succeeds shows up as a wrong answer. The rejection of
    // `fetch` is swallowed because it says nothing about the directive. With `once`, the listener
    // of one call is gone before the next call begins.
    const refused = (reading: string) =>
      app.eval(
        'app',
        `new Promise((resolve) => {
          addEventListener('securitypolicyviolation', (event) => resolve(event.effectiveDirective), { once: true })
          ${reading}
        })`,
      )
    const file = "'file:///etc/passwd'"
    expect(await refused(`fetch(${file}).then((it) => it.text()).then(resolve, () => {})`)).toBe(
      'connect-src',
    )
    // The errors of a script tell what stands in it.
    expect(await refused(`new Worker(${file}).onerror = ({ message }) => resolve(message)`)).toBe(
      'worker-src',
    )
  })

  it('has no menu for developers, but one for texts, with better spellings', async () => {
    // All of this runs in the main process. `roles` goes down into submenus and drops items
    // without a role. The replaced `popup` opens nothing; it notes the roles and clicks the item
    // "their" if there is one. The replacements stay for as long as this application runs, so a
    // later test in this group would meet them too.
    const [menus, chosen] = await app.inMain<[string[][], string[]]>(`
      const roles = ({ items }) => items.flatMap(({ role, submenu }) => (submenu ? roles(submenu) : role ?? []))
      const menus = [roles(electron.Menu.getApplicationMenu())]
      electron.Menu.prototype.popup = function () {
        menus.push(roles(this))
        this.items.find(({ label }) => label === 'their')?.click()
      }
      const [{ webContents }] = electron.BrowserWindow.getAllWindows()
      const chosen = []
      webContents.replaceMisspelling = (word) => chosen.push(word)
      for (const [isEditable, selectionText, ...dictionarySuggestions] of
        [[true, 'thier', 'thief', 'their'], [true, ''], [false, 'word'], [false, '']])
        webContents.emit('context-menu', {}, { isEditable, selectionText, dictionarySuggestions })
      return [menus, chosen]`)
    // "thief" is offered before "their". An item that always passed on the first suggestion would
    // fail here.
    expect(chosen).toEqual(['their'])
    // The application menu comes first, then the menus for the texts. Four right clicks lead to
    // three menus: where nothing is selected and nothing can be edited, none opens.
    expect(menus).toEqual([
      ['togglefullscreen', 'minimize', 'close'],
      ['undo', 'redo', 'cut', 'copy', 'paste', 'selectAll'],
      ['undo', 'redo', 'cut', 'copy', 'paste', 'selectAll'],
      ['copy'],
    ])
  })

  it('still hears a page that said something nobody can take', async () => {
    // An object whose `toString` is null throws a TypeError as soon as something turns it into a
    // string.
    await app.eval('app', 'ravvel.bar.act({ toString: null })')
    // The one item is the dictation seeded in the first test. The answer shows that the main
    // process still serves the page after the bad message.
    expect(await app.eval('app', 'ravvel.history.page({}).then(({ items }) => items.length)')).toBe(1)
    await app.logged(/bar:action/)
  })

  it('brings a page back whose process has ended, and believes nothing more that it had said', async () => {
    // Looks an entry of the tray menu up by its id. Entries without an id simply don't match.
    const isOffered = async (id: string) =>
      (await app.command<Array<{ id?: string }>>('trayMenu')).some((it) => it.id === id)
    await app.command('updateShow', { state: { state: 'ready', version: '9.9.9' } })
    // The page reports a playing talk and an unsaved note, and then marks its own `window`. A page
    // loaded anew has a new `window` without that mark, which is how the old and the new one are
    // told apart below.
    await app.eval(
      'app',
      `ravvel.listen.playback({ id: 'a', title: 'A talk', status: 'playing' })
      ravvel.update.report({ listenPlaying: true, noteUnsaved: true })
      window.isFormer = true`,
    )
    // The entry has to be there first. Otherwise its absence after the crash would prove nothing.
    await until('the player in the tray', async () => expect(await isOffered('listen-pause')).toBe(true))
    await app.inMain(`electron.BrowserWindow.getAllWindows()
      .find((it) => it.webContents.getURL().includes('/app/')).webContents.forcefullyCrashRenderer()`)
    await app.logged(/renderer gone \(app\)/)
    // Both halves are needed: the missing mark says that this is another page, and a child of the
    // root element that it has drawn something.
    await app.waitFor('app', `!window.isFormer && document.querySelector('#root').childElementCount > 0`)
    expect(await isOffered('listen-pause')).toBe(false)
    // The simulated part speaks for a quiet moment. What could still speak against it are the
    // playing talk and the unsaved note of the former page, so a quiet verdict means that both
    // have been forgotten.
    const simulate = { appIdleSec: 601, locked: true }
    expect(await app.command('updateQuiet', { simulate })).toMatchObject({ verdict: { quiet: true } })
  })

  it('answers later commands before slow ones, and refuses unknown ones', async () => {
    // Each command adds its name when its answer arrives. `dockClick` is sent first and `pid`
    // second, so the expected order holds only if an answer doesn't wait for the one before it.
    // `slow` is awaited before the comparison, or the list might still lack its second name.
    const order: string[] = []
    const slow = app.command('dockClick').then(() => order.push('dockClick'))
    await app.command('pid').then(() => order.push('pid'))
    await slow
    expect(order).toEqual(['pid', 'dockClick'])
    await expect(app.command('makeTea')).rejects.toThrow('unknown test command makeTea')
  })
})

describe.skipIf(missing.length > 0)('a dictation', () => {
  let desktop: VirtualDesktop
  let app: RunningApp

  beforeAll(async () => {
    desktop = await VirtualDesktop.start()
    // As a desktop without a compositing manager shows it.
    app = await startApp({ desktop, env: { RAVVEL_COMPOSITED: '' } })
    // The shortcut has to be listened to before a test holds it; a key pressed earlier would go
    // unheard and the dictation would never begin.
    await app.logged(/hotkey tap active/)
    // It takes the keyboard when it opens, however late that is.
    await desktop.windowInFront('Ravvel')
  })
  // The application goes before the desktop, because its windows live on the display that the
  // desktop provides.
  afterAll(async () => {
    await app?.quit()
    await desktop?.close()
  })

  it('goes from the held key to the text in the posed application and History', async () => {
    await app.command('fakeAnswer', { formatted: 'See you at nine.' })
    // `start` is where the cursor stands: "Hi! " has four characters, so 4 is its end, and the
    // dictated sentence has to follow it without a second space.
    await app.command('target', { app: { name: 'Mail' }, text: 'Hi! ', start: 4 })
    await app.dictate(desktop, 'see you at nine')
    const history = await app.dictated()
    expect(await app.command('targetRead')).toMatchObject({ value: 'Hi! See you at nine.' })
    expect(history).toMatchObject([{ formatted: 'See you at nine.', appName: 'Mail' }])
  })

  it('can be begun at the bar, which opens under the pointer', async () => {
    // Asked for anew at each use, since the window of the bar changes its size when it opens or
    // closes.
    const place = () =>
      app.inMain<Electron.Rectangle>(`return electron.BrowserWindow.getAllWindows()
        .find((it) => it.webContents.getURL().includes('/bar/')).getBounds()`)
    // Adds the middle of the element, measured in the page, to the corner of the window on the
    // screen. With a window at x = 500 and a button at x = 20 that is 30 wide, the pointer goes to
    // 500 + 20 + 15 = 535.
    const pointAt = async (part: string) => {
      const [x, y] = await app.eval<[number, number]>(
        'bar',
        `(() => {
          const { x, y, width, height } = document.querySelector('${part}').getBoundingClientRect()
          return [x + width / 2, y + height / 2]
        })()`,
      )
      const bar = await place()
      await desktop.run('xdotool', 'mousemove', String(Math.round(bar.x + x)), String(Math.round(bar.y + y)))
    }
    // While it grows, its buttons stand where it doesn't reach yet: a pointer there has left it.
    const isOpen = `document.querySelector('.pill[data-state="launcher"]')?.getAnimations().length === 0`
    // Takes more than one try by design: the first ones aim at the pill, which makes the bar open,
    // and once its animations are over the next one aims at the button. A try counts only when the
    // page itself marks the part under the pointer.
    await until('the button', async () => {
      const part = (await app.eval('bar', isOpen)) ? '[data-button="dictate"]' : '.pill'
      await pointAt(part)
      expect(await app.eval('bar', `!!document.querySelector('${part}[data-on]')`)).toBe(true)
    })
    // Above the bar, where its window would be black, the white page shows: as one grey pixel, no letter of ASCII.
    const { x, y, width } = await place()
    // A strip 40 pixels high from the upper left corner of the window, as wide as the window, and
    // one frame of it.
    const area = ['-video_size', `${width}x40`, '-i', `${desktop.env.DISPLAY}+${x},${y}`, '-frames:v', '1']
    const pixel = ['-vf', 'scale=1:1,format=gray', '-f', 'rawvideo', '-']
    // The output comes back as text. A dark pixel is a byte up to 127 and stays that character. A
    // bright one, read as UTF-8, is no valid character by itself and becomes U+FFFD, which is
    // 65533 and so above 127 as well.
    const shade = await desktop.run('ffmpeg', '-loglevel', 'error', '-f', 'x11grab', ...area, ...pixel)
    expect(shade.charCodeAt(0)).toBeGreaterThan(127)
    // Clicks where the pointer was left by the last try above, on the button.
    await desktop.run('xdotool', 'click', '1')
    await until('the microphone', async () => expect((await app.state()).bar.phase).toBe('listening'))
    // Ends the recording, so that the next test begins with a bar that isn't listening.
    await app.eval('bar', `document.querySelector('[data-button="cancel"]').click()`)
  })

  it('is pasted into a rich editor, which makes its own of it', async () => {
    // The posed application of the first test has been the target until now. It has to go before
    // the rich editor can be the one that gets the text.
    await app.command('targetClose')
    await app.command('richTarget')
    await desktop.windowInFront('Ravvel rich test')
    await app.command('fakeAnswer', { formatted: '• one\n• "two"\nIt\'s a < b' })
    await app.dictate(desktop, 'one two')
    // The bullets have become a real list, the straight quotes curly ones, and `<` is escaped, so
    // the text has come as content and not as raw markup. `pastes: 1` rules out that it was put in
    // twice.
    await until('the paste', async () =>
      expect(await app.command('richRead')).toMatchObject({
        html: '<ul><li>one</li><li>“two”</li></ul><p>It’s a &lt; b</p>',
        pastes: 1,
      }),
    )
  })
})

describe('a start as people make it', () => {
  let app: RunningApp
  // Only visible windows count. The pattern cuts everything up to "pages" and the character after
  // it, which leaves "bar/index.html". Sorting makes the order of the windows irrelevant.
  const pages = () =>
    app.inMain<string[]>(`return electron.BrowserWindow.getAllWindows()
      .filter((window) => window.isVisible())
      .map((window) => window.webContents.getURL().replace(/.*pages./, ''))
      .sort()`)

  // Each test here starts its own copy. This also runs when the test has already seen that copy
  // exit.
  afterEach(async () => {
    await app?.quit()
  })

  it('opens the setup when there is no data yet', async () => {
    app = await startApp({ testing: false, settings: { setupDone: false } })
    await until('the setup', async () => expect(await pages()).toContain('app/index.html?view=setup'))
  })

  it('at login stays in the tray, until that isn’t wanted; a second launch hands its link and its PDF over', async () => {
    app = await startApp({ testing: false, args: ['--hidden'] })
    await until('the bar', async () => expect(await pages()).toEqual(['bar/index.html']))
    await app.logged(/helper .* ready/)
    // Asked a second time on purpose: the first look may come before a window that opens late,
    // this one comes after the helper is ready.
    expect(await pages()).toEqual(['bar/index.html'])
    expect(await app.inMain('return trays.length')).toBe(1)

    // The second launch ends with 0 while the first copy runs on and shows the page.
    expect(await app.launchAgain(['ravvel://note/12345678'])).toBe(0)
    await until('the note', async () => expect(await pages()).toContain('app/index.html?page=notes'))
    const folder = mkdtempSync(join(tmpdir(), 'ravvel-pdf-'))
    writeFileSync(join(folder, 'a.pdf'), '%PDF')
    // The name is relative and means something only together with the folder given beside it. Just
    // the exit code is checked here, so four characters are enough as a PDF.
    expect(await app.launchAgain(['a.pdf'], folder)).toBe(0)
    rmSync(folder, { recursive: true })

    const appWindow = `electron.BrowserWindow.getAllWindows().find((it) => it.webContents.getURL().includes('/app/'))`
    // Closing only hides this window: it is missing from the visible ones, but the step below
    // still finds it and shows it again.
    await app.inMain(`${appWindow}.close()`)
    expect(await pages()).toEqual(['bar/index.html'])

    // Listed while the application runs, as it can't be asked afterwards. More than two are
    // expected, so that the empty list at the end really says something.
    const processes = app.processes()
    expect(processes.length).toBeGreaterThan(2)
    // Code for the page inside code for the main process: `JSON.stringify` makes a quoted literal
    // of it, so its own quotes and braces do no harm.
    const dontStay = JSON.stringify('ravvel.settings.set({ minimizeToTray: false })')
    await app.inMain(
      `const it = ${appWindow}; it.show(); await it.webContents.executeJavaScript(${dontStay})`,
    )
    // The timer lets `inMain` get its answer first. Closing the window directly could end the
    // process while the call is still waiting.
    await app.inMain(`setTimeout(() => ${appWindow}.close())`)
    expect(await app.exited()).toBe(0)
    expect(processes.filter(isAlive)).toEqual([])
  })
})

it.each(['program', 'AppImage'])(
  'a %s opens again when somebody asks for it while it quits',
  async (kind) => {
    // A shell script stands in for the AppImage. `exec` replaces the shell by the program, so no
    // extra process stays between them, and the mode makes the file executable. For the kind
    // "program" the script is written too, but `APPIMAGE` stays unset.
    const folder = mkdtempSync(join(tmpdir(), 'ravvel-image-'))
    const image = join(folder, 'Ravvel.AppImage')
    const start = `exec "${process.execPath}" "${join(ROOT, 'out/host/launch.cjs')}" "$@"`
    writeFileSync(image, `#!/bin/sh\n${start}\n`, { mode: 0o755 })
    const app = await startApp({ testing: false, env: { APPIMAGE: kind === 'AppImage' ? image : undefined } })
    await app.logged(/helper .* ready/)
    // A helper that doesn't answer takes two seconds to end.
    process.kill(app.helperPid(), 'SIGSTOP')
    app.process.kill()
    // On a busy machine the next launch may come when the old copy has gone: then it is itself the one that stays.
    const launched = app.launchAgain([])
    // `keep` leaves what the next copy needs: the calls after this line already reach that copy,
    // as the different process id shows.
    expect(await app.exited({ keep: true })).toBe(0)
    const next = await app.inMain<number>('return process.pid')
    expect(next).not.toBe(app.process.pid)
    await app.inMain('setTimeout(() => electron.app.quit())')
    await until('the end', () => expect(isAlive(next)).toBe(false))
    // Awaited only after the next copy has ended. If the launch has become the copy that stays,
    // waiting for it any earlier would never finish.
    expect(await launched).toBe(0)
    app.forget()
    rmSync(folder, { recursive: true })
  },
)

it('passes the launch smoke run', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'ravvel-smoke-'))
  const report = join(folder, 'report.json')
  // The path is handed over in the environment. The run ends by itself, and the report is read
  // only after that, when its last stage has been written.
  const env = { RAVVEL_E2E: '1', RAVVEL_SMOKE: report }
  const app = await startApp({ testing: false, env })
  expect(await app.exited()).toBe(0)
  expect(JSON.parse(readFileSync(report, 'utf8'))).toMatchObject({ ok: true, stage: 'quit', warnings: [] })
  rmSync(folder, { recursive: true })
})

it('reports a crash of a run without a network at the next start, without anything of the person’s', async () => {
  // One folder for both starts: what the first one couldn't send has to wait there for the second.
  const dataDir = mkdtempSync(join(tmpdir(), 'ravvel-crash-'))
  const reported: string[] = []
  // Created now but not listening before the first run is over, so nothing can arrive too early.
  const service = createServer(async (request, response) => {
    if (request.url === '/v1/reports') reported.push(await text(request))
    response.end('{"kept":true}')
  })
  const options = { dataDir, fake: false }

  const first = await startApp({ ...options, settings: { serviceUrl: 'http://127.0.0.1:9' } })
  // The message holds a quoted name and a home folder. In the report, "diary" has become <q> and
  // the name in the path ~, while the rest of the sentence stays readable.
  await first.command('throwInMain', { message: 'no file "diary" in /home/amy/texts' })
  await first.logged(/uncaught exception/)
  // The application still answers after the uncaught exception, so it can be quit in the ordinary
  // way.
  expect((await first.state()).app.version).toMatch(/^\d/)
  await first.quit()

  service.listen(0, '127.0.0.1')
  // Port 0 lets the system choose a free one, which is known only once the server listens.
  await once(service, 'listening')
  const { port } = service.address() as AddressInfo
  const next = await startApp({ ...options, settings: { serviceUrl: `http://127.0.0.1:${port}` } })
  await until('the report', () => expect(reported).toHaveLength(1), 15_000)
  expect(JSON.parse(reported[0]!)).toMatchObject({
    kind: 'crash',
    message: 'main: uncaught_exception: Uncaught exception in main (Error: no file <q> in /home/~/texts)',
  })
  await next.quit()
  service.close()
  rmSync(dataDir, { recursive: true })
})
