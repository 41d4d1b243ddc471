/*
 * Starts a virtual desktop, a speech service and the application, then walks the home page through
 * a person's first use. What the page shows is checked with selectors, what it knows with calls to
 * `ravvel` inside it. The tests share one signed-in application and run in order: the first makes
 * the dictation that the second counts, and the later ones click on a page that is already open.
 */
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { missingPrograms, VirtualDesktop } from '../companions/helper/testing'
import type { HomeView, InsightsView } from '../src/shared/records/home'
import { type RunningApp, startApp } from './control'
import { SpeakingService } from './service'

const THANKS = 'Thank you for your help.'
const PATIENCE = { timeout: 60_000 }

const missing = missingPrograms(['xclip', 'ffmpeg'])
// Skipped tests look much like passed ones in a run, so the reason is printed.
if (missing.length > 0) console.warn(`Home is not tested: ${missing.join(', ')} not installed`)

describe.skipIf(missing.length > 0)('Home', () => {
  let desktop: VirtualDesktop
  let service: SpeakingService
  let app: RunningApp
  // Arguments travel as JSON text and are spread again in the page, so they have to be plain data:
  // a function or a Date wouldn't arrive as one.
  const ask = <T>(call: string, ...args: unknown[]) =>
    app.eval<T>('app', `ravvel.${call}(...${JSON.stringify(args)})`)
  const click = (test: string) => app.eval('app', `document.querySelector('[data-test="${test}"]').click()`)
  const shows = (test: string) => app.waitFor('app', `!!document.querySelector('[data-test="${test}"]')`)

  beforeAll(async () => {
    ;[desktop, service] = await Promise.all([VirtualDesktop.start(), SpeakingService.start()])
    app = await startApp({ desktop, fake: false, settings: { serviceUrl: service.address } })
    // Dictating before the log reports the hotkey tap could lose the key press.
    await app.logged(/hotkey tap active/)
    await app.openApp('home')
    // The answer to `emailStart` carries the code itself, so signing in needs no mailbox.
    const { devCode } = await ask<{ devCode: string }>('account.emailStart', 'ada@example.com')
    await ask('account.emailVerify', 'ada@example.com', devCode)
  })
  afterAll(async () => {
    // The question marks are for a `beforeAll` that failed halfway. The application goes first,
    // since it uses the other two.
    await app?.quit()
    await service?.close()
    await desktop?.close()
  })

  it('takes the first dictation in its own field, and leads on', async () => {
    await shows('home-step-field')
    await app.inMain(
      `const [window] = electron.BrowserWindow.getAllWindows().filter((it) => it.webContents.getURL().includes('app/index')); window.show(); window.focus()`,
    )
    await app.eval('app', `document.querySelector('[data-test="home-step-field"]').focus()`)
    await app.dictate(desktop, THANKS)
    await app.dictated()
    // The text is put between single quotes in the page's code, so THANKS can't contain an
    // apostrophe.
    await app.waitFor(
      'app',
      `document.querySelector('[data-test="home-step-field"]')?.value.trim() === '${THANKS}'`,
    )
    // It stays where it is until the person leaves it.
    await app.eval('app', 'document.activeElement.blur()')
    await shows('home-step-listen')
    await shows('home-bento-practice')
  })

  it('counts as the service does, and on the person’s other computer the same range is picked', async () => {
    expect(await ask('home.setTimeRange', 'month')).toBe('month')
    const home = await ask<HomeView>('home.get')
    // "Thank you for your help." has five words, and it is the one dictation so far: hence `words:
    // 5` here and `totalWords: 5` with `dictationCount: 1` below.
    expect(home).toMatchObject({ words: 5, preferredRange: 'month', step: 'listen', dictated: true })
    const insights = await ask<InsightsView>('insights.get')
    expect(insights).toMatchObject({ totalWords: 5, dictationCount: 1, streakDays: 1 })

    const other = await startApp({ fake: false, settings: { serviceUrl: service.address } })
    try {
      const there = <T>(call: string) => other.eval<T>('app', `ravvel.${call}`)
      await other.openApp('home')
      const { devCode } = await there<{ devCode: string }>(`account.emailStart('ada@example.com')`)
      await there(`account.emailVerify('ada@example.com', '${devCode}')`)
      // Compares just the three values that have to agree on both computers; the other fields of
      // the view aren't looked at.
      const seen = async () => {
        const { timeSaved, stats, preferredRange } = await there<HomeView>('home.get()')
        return { timeSaved, stats, preferredRange }
      }
      const { timeSaved, stats, preferredRange } = home
      // The second computer learns the figures some time after signing in, so it is asked again
      // for up to a minute.
      await expect.poll(seen, PATIENCE).toEqual({ timeSaved, stats, preferredRange })
    } finally {
      await other.quit()
    }
  })

  it('puts a picture of the figures on the clipboard for other programs', async () => {
    await app.openApp('home', { open: 'share' })
    await shows('share-copy')
    await click('share-copy')
    await app.waitFor(
      'app',
      `document.querySelector('[data-test="share-notice"]').textContent.startsWith('Copied')`,
    )
    // TARGETS asks the clipboard's owner which formats it offers. Another program asks here, so a
    // picture known just to the application wouldn't pass.
    const targets = await desktop.run('xclip', '-o', '-selection', 'clipboard', '-t', 'TARGETS')
    expect(targets).toContain('image/png')
    await click('share-close')
  })

  it('mails the way to the phone, and remembers that', async () => {
    await click('home-mobile-open')
    await shows('get-mobile-qr')
    await click('get-mobile-email-btn')
    await shows('get-mobile-sent-banner')
    // Whoever runs the service finds the mail in its terminal.
    const mail = `Mail to ada@example.com: get Ravvel at ${service.address}/download/mobile`
    await expect.poll(() => service.printed).toContain(mail)
    await click('get-mobile-close')
    await shows('home-mobile-sent-strip')
    await click('home-mobile-dismiss')
    await shows('nav-mobile')
    expect((await app.settings()).dismissedMobilePromo).toBe(true)
  })
})
