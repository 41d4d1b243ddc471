/*
 * Starts the application for real and checks its windows from outside, by running code in their
 * pages or in the main process. The first group starts a fresh application in each test, while the
 * second shares one virtual desktop and one application, whose main script is bundled on the spot.
 * State carries over in that second group: the prompt is measured at its first height before the
 * last test makes it grow. Windows and pages settle in their own time, so the tests wait for an
 * outcome instead of reading once.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { build } from 'esbuild'
import { afterAll, afterEach, beforeAll, describe, expect, it } from 'vitest'
import { missingPrograms, until, VirtualDesktop } from '../companions/helper/testing'
import { EN } from '../src/shared/i18n/catalog'
import { ROOT, type RunningApp, startApp, type WindowName } from './control'

const WINDOWS = ['app', 'setup', 'bar'] as const satisfies WindowName[]

describe('the interface language', () => {
  let app: RunningApp
  afterEach(() => app?.quit())

  const inEveryWindow = <T>(code: string) => Promise.all(WINDOWS.map((window) => app.eval<T>(window, code)))

  it('reaches every open window at once, and stays after a restart beside a field that broke', async () => {
    const dataDir = mkdtempSync(join(ROOT, 'out/language-'))
    app = await startApp({ dataDir, settings: { readRate: 2 } })
    await app.seed([{ formatted: 'See you at the old harbour.' }])
    await app.openApp('history')
    await app.waitFor('app', `!!document.querySelector('[data-testid="history-row"]')`)
    // The word stands in the page's focused field and nowhere in the settings. Finding it there
    // after the switch shows that the language changed without a reload of the page.
    await app.key('f', ['control'])
    await app.type('harbour')
    await app.openSetup()
    await app.eval('app', `ravvel.settings.set({ uiLanguage: 'de' })`)
    for (const window of WINDOWS) await app.waitFor(window, `document.documentElement.lang === 'de'`)
    await app.waitFor('app', `document.body.innerText.includes('${inGerman('shell.nav.history')}')`)
    expect(await app.eval('app', 'document.activeElement.value')).toBe('harbour')
    await app.quit()

    const file = join(dataDir, 'settings.json')
    const saved = JSON.parse(readFileSync(file, 'utf8'))
    // Written between two runs, so the bad value is met at start. It costs its own field only:
    // accent comes back as mono, while language and reading rate stay.
    writeFileSync(file, JSON.stringify({ ...saved, accent: 'plaid' }))
    app = await startApp({ dataDir })
    await app.openApp('home')
    expect(await app.eval('app', 'ravvel.locale')).toBe('de')
    expect(await app.settings()).toMatchObject({ uiLanguage: 'de', readRate: 2, accent: 'mono' })
    // The application still runs and may hold files in here, so a removal that finds the folder
    // busy is tried again.
    rmSync(dataDir, { recursive: true, maxRetries: 10 })
  })

  it('shows the pseudo-locale in all windows, whatever the settings say', async () => {
    app = await startApp({ settings: { uiLanguage: 'de' }, env: { RAVVEL_LOCALE: 'en-XA' } })
    await app.openApp('home')
    await app.openSetup()
    await app.waitFor('app', `document.body.innerText.includes('[Ĥóɱé ~]')`)
    await app.waitFor('setup', `document.body.innerText.includes('~]')`)
    expect(await inEveryWindow('[ravvel.locale, document.documentElement.lang]')).toEqual(
      WINDOWS.map(() => ['en-XA', 'en']),
    )
  })
})

/** English stands in as long as the build has no German. */
function inGerman(key: string): string {
  const file = join(ROOT, 'out/pages/languages/de.js')
  const script = existsSync(file) ? readFileSync(file, 'utf8') : '{}'
  // The JSON starts at the first brace, and whatever stands before it is cut off. Nothing but
  // white space may follow the object, or parsing throws. Without the file, '{}' has no such key
  // and the English text is returned.
  return JSON.parse(script.slice(script.indexOf('{')))[key] ?? EN[key]
}

describe.skipIf(missingPrograms().length > 0)('on a display of 1280 × 800, the window of', () => {
  let desktop: VirtualDesktop
  let app: RunningApp
  let folder: string

  beforeAll(async () => {
    desktop = await VirtualDesktop.start()
    folder = mkdtempSync(join(ROOT, 'out/windows-'))
    const main = join(folder, 'index.cjs')
    const entryPoints = [join(ROOT, 'tests/five-windows.ts')]
    // Electron provides its own module at run time, so it stays out of the bundle.
    await build({ entryPoints, outfile: main, bundle: true, platform: 'node', external: ['electron'] })
    app = await startApp({ desktop, main, testing: false })
    await until('all pages', async () => {
      const loading = 'return Object.values(windows).some((it) => it.webContents.isLoading())'
      expect(await app.inMain(loading)).toBe(false)
    })
  })
  afterAll(async () => {
    // If the setup failed halfway, one or both may be unset. The application goes before the
    // desktop it is shown on.
    await app?.quit()
    await desktop?.close()
    rmSync(folder, { recursive: true, force: true })
  })

  const look = (window: string) =>
    app.inMain(`const it = windows.${window}
      return { ...it.getBounds(), shown: it.isVisible(), above: it.isAlwaysOnTop(), canFocus: it.isFocusable(),
        page: it.webContents.getURL().split('/pages/').at(-1) }`)

  // Only the fields named here are compared, so the place of app and setup is left open. The bar
  // is centred: (1280 − 440) / 2 = 420. The prompt ends 4 short of the right edge, 828 + 448 =
  // 1276, and the nub touches it, 848 + 432 = 1280.
  it.each([
    [
      'app',
      { width: 1200, height: 760, above: false, canFocus: true, page: 'app/index.html?page=dictionary' },
    ],
    ['setup', { width: 960, height: 640, above: false, canFocus: true, page: 'app/index.html?view=setup' }],
    ['bar', { x: 420, y: 640, width: 440, height: 168, shown: true, above: true, canFocus: false }],
    ['prompt', { x: 828, y: 4, width: 448, height: 108, shown: false, above: true, canFocus: false }],
    ['nub', { x: 848, y: 286, width: 432, height: 452, shown: false, above: true, canFocus: false }],
  ])('the %s', async (window, expected) => {
    await until('its place', async () => expect(await look(window)).toMatchObject(expected))
  })

  it.each(['app', 'setup', 'bar', 'prompt', 'nub'])(
    '%s runs no script that a text brings along',
    async (window) => {
      // The empty image fails to load, which fires its error event. The inline handler was there
      // before the listener, so it would run first and set the mark that the listener reads. When
      // the page's policy blocks it, the mark is missing and the answer is 'nothing ran'.
      const code = `new Promise((resolve) => {
      document.body.insertAdjacentHTML('beforeend', '<img src="data:," onerror="window.isOpen = true">')
      document.body.lastElementChild.addEventListener('error', () => resolve(window.isOpen ?? 'nothing ran'))
    })`
      const run = `return windows.${window}.webContents.executeJavaScript(${JSON.stringify(code)})`
      expect(await app.inMain(run)).toBe('nothing ran')
    },
  )

  it('the prompt grows as its page asks', async () => {
    // Half a pixel becomes a whole one, 200.5 to 201, and y stays 4, so the window grows
    // downwards.
    await app.inMain('growPrompt(200.5)')
    await until('its height', async () => expect(await look('prompt')).toMatchObject({ y: 4, height: 201 }))
  })
})
