/*
 * Drives the settings window of a running app from outside, by keys, mouse, speech and scripts,
 * and compares what it shows with the app's own state. The first suite needs a virtual desktop and
 * is skipped where programs are missing; the second signs in to a test service and has no desktop
 * of its own. In both, one app is started before the tests and shared by them, so the order
 * matters: a test begins with the shortcuts, imported data or account that the one before it left.
 * AppPage finds elements by test id, and most checks poll, because changes reach the page and the
 * state with a delay.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { missingPrograms, VirtualDesktop } from '../companions/helper/testing'
import { TestService } from '../companions/service/accounts/testing'
import { type RunningApp, startApp } from './control'

// Called by their names, the right keys bring the left ones along.
const RIGHT_ALT = '108'
const RIGHT_SHIFT = '62'
/** The machine may be busy with other tests. */
const PATIENCE = { timeout: 60_000 }

/** The app window, used by the test ids of what it shows. */
class AppPage {
  constructor(private readonly app: RunningApp) {}

  /**
   * The arguments travel as a JSON array that is spread into the call, so strings arrive quoted
   * and escaped: ask('me.openWeb', '/account') runs ravvel.me.openWeb(...["/account"]).
   */
  ask = <T>(call: string, ...args: unknown[]) =>
    this.app.eval<T>('app', `ravvel.${call}(...${JSON.stringify(args)})`)
  /**
   * Null means that no such element is there, which differs from an empty one; waiting for a
   * recorder to vanish relies on that.
   */
  text = (test: string) =>
    this.app.eval<string | null>(
      'app',
      `document.querySelector('[data-test="${test}"]')?.textContent ?? null`,
    )
  says = (test: string, text: string) => expect.poll(() => this.text(test), PATIENCE).toContain(text)

  async click(test: string): Promise<void> {
    // Calling click() on a disabled button does nothing and reports nothing, so it waits until the
    // button is enabled.
    await this.app.waitFor('app', `!!document.querySelector('[data-test="${test}"]:not(:disabled)')`)
    await this.app.eval('app', `document.querySelector('[data-test="${test}"]').click()`)
  }

  async fill(test: string, text: string): Promise<void> {
    await this.app.waitFor('app', `!!document.querySelector('[data-test="${test}"]')`)
    // The typing names no element and goes wherever the focus is, so the field must have it first.
    await this.app.eval('app', `document.querySelector('[data-test="${test}"]').focus()`)
    await this.app.type(text)
  }
}

const missing = missingPrograms(['xclip', 'setxkbmap'])
if (missing.length > 0) console.warn(`Settings are not tested: ${missing.join(', ')} not installed`)

describe.skipIf(missing.length > 0)('Settings', () => {
  let desktop: VirtualDesktop
  let app: RunningApp
  let page: AppPage

  // Keys joined by a plus are pressed together, while a space separates strokes that follow one
  // another.
  const press = (keys: string) => desktop.run('xdotool', 'key', '--delay', '40', ...keys.split(' '))
  const click = (test: string) => page.click(test)
  const text = (test: string) => page.text(test)
  // Keyed by name, the shortcuts can be compared whatever their order: an entry { name: 'edit',
  // keyCode: 69 } becomes edit: { keyCode: 69 }.
  const watched = async () =>
    Object.fromEntries((await app.state()).shortcuts.map(({ name, ...spec }) => [name, spec]))
  const barIs = (phase: string) =>
    expect.poll(async () => (await app.state()).bar.phase, PATIENCE).toBe(phase)

  /** Waits until a dictation has begun, and ends it. */
  async function cancelled(): Promise<void> {
    // Cancelling makes sense only once listening has begun, and waiting for ready afterwards keeps
    // the next key press from meeting a dictation that is still ending.
    await barIs('listening')
    await app.eval('bar', `ravvel.bar.act('cancel')`)
    await barIs('ready')
  }

  // The code runs in Electron's main process, where window is the BrowserWindow found here and not
  // the page's global. It must be open already, or window is undefined and the code throws.
  const inWindow = (code: string) =>
    app.inMain(`
      const window = electron.BrowserWindow.getAllWindows().find((it) => it.webContents.getURL().includes('/app/'))
      ${code}
    `)

  async function open(name: string): Promise<void> {
    await app.openApp('settings', { sub: name })
    await app.waitFor('app', `!!document.querySelector('[data-test="page-${name}"] section')`)
    // Keys from xdotool go to the window that has the focus, so the page must report it before a
    // test presses any. Showing the window also brings it back after a test has hidden it.
    await inWindow('window.show(); window.focus()')
    await app.waitFor('app', 'document.hasFocus()')
  }

  beforeAll(async () => {
    desktop = await VirtualDesktop.start()
    app = await startApp({ desktop })
    page = new AppPage(app)
    // Keys pressed before the hotkeys are being watched would go unnoticed.
    await app.logged(/hotkey tap active/)
  })
  afterAll(async () => {
    // If the setup failed halfway, either may be unset, hence the question marks. The app goes
    // first because it runs on the desktop.
    await app?.quit()
    await desktop?.close()
  })

  it('gives the helper the keys that were pressed for each row, and says why some can’t be had', async () => {
    await open('shortcuts')
    const record = async (row: string, keys: string) => {
      await click(`shortcut-change-${row}`)
      await app.waitFor('app', `!!document.querySelector('[data-test="shortcut-rec"]')`)
      await press(keys)
    }
    // The recorder disappears when keys are accepted or Escape is pressed, and text then answers
    // null.
    const done = () => expect.poll(() => text('shortcut-rec'), PATIENCE).toBeNull()

    await record('edit', 'ctrl+c')
    await expect.poll(() => text('shortcut-problem')).toBe('Ctrl C already copies on Linux. Pick other keys.')
    // Refused keys leave the row recording, so the next ones are pressed without another click,
    // until ctrl+shift+e is accepted.
    await press('ctrl+Delete')
    await expect.poll(() => text('shortcut-problem')).toContain('can’t watch Ctrl Del')
    await press(`${RIGHT_ALT}+l`)
    await expect.poll(() => text('shortcut-problem')).toContain('already starts Listen')
    await press('ctrl+shift+e')
    await done()
    for (const [row, keys] of Object.entries({
      translate: 'ctrl+alt',
      listen: `${RIGHT_ALT}+k`,
      ask: 'alt+shift+j',
    })) {
      await record(row, keys)
      await done()
    }
    // Modifiers alone make a shortcut too: ctrl+alt for translate has no keyCode.
    await expect.poll(watched, PATIENCE).toEqual({
      edit: { keyCode: 69, modifiers: ['control', 'shift'] },
      translate: { modifiers: ['control', 'alt'] },
      listen: { keyCode: 75, modifiers: ['rightAlt'] },
      ask: { keyCode: 74, modifiers: ['alt', 'shift'] },
    })

    await record('handsfree', 'x')
    await expect.poll(() => text('shortcut-problem')).toContain('Press Ctrl + Super, Right Alt')
    await press(RIGHT_SHIFT)
    await done()
    // The rows handsfree and dictate write the same setting, so ctrlSuper replaces rightShift
    // further down.
    expect((await app.settings()).hotkey).toBe('rightShift')
    await record('dictate', 'ctrl+super')
    await done()
    expect((await app.settings()).hotkey).toBe('ctrlSuper')
    await record('dictate', 'Escape')
    await done()

    await click('shortcut-defaults')
    await expect
      .poll(async () => (await watched()).edit, PATIENCE)
      .toEqual({ keyCode: 69, modifiers: ['rightAlt'] })
    // The hotkey was ctrlSuper until now, so a dictation that begins with Right Alt shows that the
    // defaults restored it as well. The next test needs the default keys for edit.
    await press(RIGHT_ALT)
    await cancelled()
  })

  it('follows the keyboard’s layout, and moves a shortcut off a letter that AltGr types', async () => {
    await open('shortcuts')
    await desktop.run('setxkbmap', 'de')
    await expect.poll(() => text('shortcut-moved-edit'), PATIENCE).toContain('AltGr + E types €')
    // The key beside T has a Z there.
    await click('shortcut-change-ask')
    // The number names the key by its place, since the letter that it types depends on the layout.
    await press('ctrl+shift+29')
    await expect
      .poll(async () => (await watched()).ask, PATIENCE)
      .toEqual({ keyCode: 90, modifiers: ['control', 'shift'] })
    // The tests after this one use the same desktop.
    await desktop.run('setxkbmap', 'us')
  })

  it('dictates with the mouse button that was chosen', async () => {
    await open('shortcuts')
    await click('mouse-button-back')
    await app.waitFor(
      'app',
      `!!document.querySelector('[data-test="mouse-button-back"][aria-checked="true"]')`,
    )
    await desktop.run('xdotool', 'click', '8')
    await cancelled()
  })

  it('shows whether the microphone hears a voice, and gives it back when it is unplugged or the page left', async () => {
    await open('microphone')
    // A meter without a value counts as 0, because Number(null) is 0.
    const level = () =>
      app.eval<number>(
        'app',
        `Number(document.querySelector('[role="meter"]').getAttribute('aria-valuenow'))`,
      )
    await click('mic-test-action')
    await expect.poll(() => text('mic-test-hint'), PATIENCE).toContain('Speak normally')
    // Right Alt would otherwise start a dictation, but the bar is expected at ready while the
    // microphone is being tested.
    await press(RIGHT_ALT)
    await barIs('ready')
    // Not awaited yet, because the level has to be read while the words are being spoken. Once
    // they are over it must fall back to 0.
    const said = desktop.speak('One two three four five six seven eight nine ten.')
    await expect.poll(level, { ...PATIENCE, interval: 50 }).toBeGreaterThan(30)
    await said
    await expect.poll(level, PATIENCE).toBe(0)
    await desktop.unplugMicrophone()
    await expect.poll(() => text('mic-test-hint'), PATIENCE).toContain('This microphone is unavailable')
    await desktop.plugInMicrophone()

    for (const leave of [`window.hide()`, `window.minimize()`]) {
      await click('mic-test-action')
      await expect.poll(() => text('mic-test-hint'), PATIENCE).toContain('Speak normally')
      await inWindow(leave)
      await expect.poll(() => text('mic-test-hint'), PATIENCE).toContain('Start the test')
      // This undoes minimizing; a window that was hidden is shown again by open.
      await inWindow('window.restore()')
      await open('microphone')
    }

    await click('mic-test-action')
    await expect.poll(() => text('mic-test-hint'), PATIENCE).toContain('Speak normally')
    await app.openApp('history')
    // Another test can begin once this one is over.
    const another = `'${'0'.repeat(36)}'`
    // With the page gone there is no hint left to read. That a test with another id may start,
    // answered by null, shows that the microphone was given back.
    const begin = () => app.eval('app', `ravvel.settings.micTestStart(${another})`)
    await expect.poll(begin, PATIENCE).toBeNull()
    // The test just begun must end as well, or it would hold the microphone when Right Alt is
    // pressed.
    await app.eval('app', `ravvel.settings.micTestStop(${another})`)
    await press(RIGHT_ALT)
    await cancelled()
  })
})

describe('the pages about a person’s account', () => {
  let service: TestService
  let app: RunningApp
  let page: AppPage
  const folder = mkdtempSync(join(tmpdir(), 'ravvel-other-app-'))

  beforeAll(async () => {
    // Two words and one dictation are what the import's receipt has to count later, and the one
    // dictation is what deleting the history reports.
    mkdirSync(join(folder, 'wispr_flow'))
    writeFileSync(join(folder, 'wispr_flow/dictionary.json'), '["Ravvel", "pgvector"]')
    writeFileSync(join(folder, 'wispr_flow/history.json'), '["An older dictation"]')
    service = await TestService.start()
    const env = { RAVVEL_COMPETITOR_DIR: folder }
    app = await startApp({ fake: false, settings: { serviceUrl: service.address }, env })
    page = new AppPage(app)
    await app.openApp('home')
    // The answer itself carries the code, so signing in needs no mail.
    const { devCode } = await page.ask<{ devCode: string }>('account.emailStart', 'ada@example.com')
    await page.ask('account.emailVerify', 'ada@example.com', devCode)
  })
  afterAll(async () => {
    await app?.quit()
    await service?.close()
    rmSync(folder, { recursive: true, force: true })
  })

  const open = (name: string) => app.openApp('settings', { sub: name })

  it('follow an AI tool that is connected in the browser, until it is disconnected', async () => {
    await open('aiTools')
    await page.click('ai-connect-claude')
    await page.says('ai-claude', 'Finish connecting in Claude')
    await page.ask('me.openWeb', '/account')
    // The address that the app opened last signs a browser in: fetching it yields the cookie with
    // which the form below allows the tool, as the person would do there.
    const web = (await app.opened()).at(-1)!
    const cookie = (await fetch(web)).headers.get('set-cookie')!
    const body = new URLSearchParams({ client: 'Claude', scope: 'dictations:read' })
    await fetch(`${service.address}/mcp`, { method: 'POST', body, headers: { cookie } })
    await page.says('ai-claude', 'Connected as ada@example.com · can read dictations')

    await open('data')
    await page.says('page-data', 'Allowed for Claude.')
    await page.click('ai-history')
    await page.click('ai-history-confirm-off')
    await page.says('page-data', 'Granted per tool')
  })

  it('bring data from another application, follow a change made elsewhere, and delete the history', async () => {
    await open('data')
    await page.click('competitor-import-run-wispr_flow')
    await page.says('competitor-receipt-wispr_flow', 'Imported 2 words, 1 dictation.')
    await page.click('competitor-import-run-wispr_flow')
    await page.says('competitor-receipt-wispr_flow', 'is already in Ravvel')

    // A second session of the same account, which sees only what has reached the service and not
    // what the app alone knows.
    const phone = await service.signIn('ada@example.com')
    await page.ask('settings.set', { keepHistory: 'year' })
    await page.says('keep-history', '1 year')
    await page.click('training')
    await expect
      .poll(() => phone.call('GET /v1/me/data-sharing'), PATIENCE)
      .toMatchObject({ helpImprove: false })

    await page.click('delete-history')
    await page.fill('delete-field', 'Delete')
    await page.click('delete-go')
    await page.says('data-line', 'Deleted 1 dictation.')
    expect(await app.history()).toEqual([])
  })

  it('let the account go after 48 hours, unless its owner keeps it', async () => {
    await open('account')
    await page.click('account-delete')
    // The account is written in small letters, so this also shows that capitals don't matter when
    // confirming.
    await page.fill('account-delete-field', 'ADA@example.com')
    await page.click('account-delete-go')
    await page.says('account-deleting', 'Your account will be deleted on')
    // The first attempt to keep the account is refused and must leave a message; the second one
    // succeeds without the fault being lifted.
    await service.fail({ route: 'DELETE /v1/me/deletion', refuse: { code: 'internal' } })
    await page.click('account-keep')
    await expect.poll(() => page.text('account-line'), PATIENCE).toBeTruthy()
    await page.click('account-keep')
    // This button can be clicked again only if the account is no longer about to be deleted.
    // Nothing is confirmed after it, so the account stays.
    await page.click('account-delete')
  })
})
