/*
 * Leads a newcomer through the setup window and checks that dictation works during and after it.
 * The first suite goes from signing in to Home with a service that understands speech, and each of
 * its tests starts at the step where the one before stopped. The second jumps to single steps and
 * disturbs them by closing, crashing, killing the helper or unplugging the microphone; two of its
 * tests start an app of their own. Both act through inSetup, which runs small scripts in the
 * setup's page, and wait for a step's number before they go on.
 */
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { missingPrograms, until, VirtualDesktop } from '../companions/helper/testing'
import { type RunningApp, startApp } from './control'
import { SpeakingService } from './service'

const RIGHT_ALT = '108'
const EMAIL =
  'Hi Dana, thanks for the notes. Two things before Friday: book the room, and send the agenda. Thanks, Alex.'
const LIST =
  'To do before the freeze: update the pricing page, send Dana the launch checklist, and book the retro.'

const missing = missingPrograms(['ffmpeg'])
if (missing.length > 0) console.warn(`The first run is not tested: ${missing.join(', ')} not installed`)

/**
 * Yields the source of an expression and not an element, to be put into scripts that run in the
 * page: find('next') followed by .click() clicks there.
 */
const find = (test: string) => `document.querySelector('[data-test="${test}"]')`

/** What a newcomer does in the setup's window. */
const inSetup = (app: () => RunningApp) => {
  // The app is asked for at each call, because inSetup runs while the suite is being described,
  // before beforeAll has started any app.
  const shows = (test: string) => app().waitFor('setup', `!!${find(test)}`)
  return {
    shows,
    isAt: (step: number) => app().waitFor('setup', `!!document.querySelector('[data-step="${step}"]')`),
    // Jumps straight to a step without passing those between, so the page must have loaded;
    // callers wait for step 0 first.
    goTo: (step: number) => app().eval('setup', `__ravvelSetupGo(${step})`),
    async click(test: string) {
      await shows(test)
      await app().eval('setup', `${find(test)}.click()`)
    },
  }
}

describe.skipIf(missing.length > 0)('the first run', () => {
  let desktop: VirtualDesktop
  let service: SpeakingService
  let app: RunningApp
  const { shows, isAt, click } = inSetup(() => app)
  const press = (...keys: string[]) => desktop.run('xdotool', 'key', '--delay', '50', ...keys)
  const say = async (words: string) => {
    // Two taps in a row mean something of their own.
    await new Promise((resolve) => setTimeout(resolve, 600))
    await press(RIGHT_ALT)
    // Words spoken before it listens would be lost. The second press of the key then ends the
    // dictation.
    await expect.poll(async () => (await app.state()).bar.phase).toBe('listening')
    await desktop.speak(words, 'awb')
    await press(RIGHT_ALT)
  }

  beforeAll(async () => {
    ;[desktop, service] = await Promise.all([VirtualDesktop.start(), SpeakingService.start()])
    const settings = { serviceUrl: service.address, setupDone: false }
    app = await startApp({ desktop, fake: false, settings })
    await app.logged(/hotkey tap active/)
  })
  afterAll(async () => {
    await app?.quit()
    await service?.close()
    await desktop?.close()
  })

  it('signs in, and hears the key and the voice', async () => {
    await shows('gate')
    const { devCode } = await app.eval<{ devCode: string }>(
      'setup',
      `ravvel.account.emailStart('ada@example.com')`,
    )
    await app.eval('setup', `ravvel.account.emailVerify('ada@example.com', '${devCode}')`)
    await isAt(0)
    // Some try the key before they are asked to, and that counts.
    await press(RIGHT_ALT)
    await expect.poll(async () => (await app.state()).bar.phase).toBe('listening')
    await click('next')
    // Steps 1 and 2 don't come up here: next leads from 0 to 3. The test with a simulated Mac
    // passes through them.
    await isAt(3)
    await shows('key-detected')
    // Whoever isn't heard says it again.
    await until('the voice', async () => {
      await desktop.speak('hello this is a test')
      expect(await app.eval('setup', `!!${find('next')}`)).toBe(true)
    })
    // Listening began with the press at step 0, and this second press ends it before the step is
    // left.
    await press(RIGHT_ALT)
    await click('next')
  })

  it('writes the letter and the list that are read out', async () => {
    await isAt(4)
    await say(EMAIL)
    await shows('more')
    await click('more')
    await isAt(5)
    await say(LIST)
    await shows('again')
    await click('next')
    // From the list, next leads back to the letter at step 4, and from there to step 6, where the
    // following test begins.
    await isAt(4)
    await click('next')
  })

  it('reads aloud what is selected', async () => {
    await isAt(6)
    // Selects a paragraph of the page itself, so that the shortcut finds something to read.
    await app.eval('setup', `getSelection().selectAllChildren(${find('listen-card')}.querySelector('p'))`)
    await press(`${RIGHT_ALT}+46`)
    await shows('listen-word')
    await shows('listen-done')
    await click('next')
  })

  it('ends at Home, now and at the next start', async () => {
    await click('next')
    await isAt(8)
    await click('next')
    await app.waitFor('app', `!!document.querySelector('[data-test^="home-"]')`)
    await expect.poll(async () => (await app.state()).windows).toEqual({ app: true, setup: false })
    // The app was started with false here, which is what brought up the setup.
    expect((await app.settings()).setupDone).toBe(true)
  })
})

describe.skipIf(missing.length > 0)('a first run that is disturbed', () => {
  let desktop: VirtualDesktop
  let app: RunningApp
  const { shows, isAt, goTo } = inSetup(() => app)

  beforeAll(async () => {
    desktop = await VirtualDesktop.start()
    app = await startApp({ desktop, settings: { setupDone: false } })
    await app.logged(/hotkey tap active/)
  })
  afterAll(async () => {
    await app?.quit()
    await desktop?.close()
  })

  const close = async () => {
    await app.inMain(`electron.BrowserWindow.getAllWindows()
      .find((it) => it.webContents.getURL().includes('view=setup')).close()`)
    // Closing takes a moment, and what follows must not run while the app still counts the window
    // as open.
    await expect.poll(async () => (await app.state()).windows.setup).toBe(false)
  }
  // Only the page's process dies; unlike close, this doesn't wait for the window to go.
  const crash = () =>
    app.inMain(`electron.BrowserWindow.getAllWindows()
      .find((it) => it.webContents.getURL().includes('view=setup')).webContents.forcefullyCrashRenderer()`)

  // The first two entries of a row only complete the title; the step and the harm are what the
  // test uses.
  it.each([
    ['the key is tested', 'its window closes', 3, close],
    ['the key is tested', 'its page breaks', 3, crash],
    ['a letter is practised', 'its window closes', 4, close],
    ['a letter is practised', 'its page breaks', 4, crash],
  ])('leaves dictation as it was when, while %s, %s', async (_step, _harm, step, harm) => {
    await app.openSetup()
    await isAt(0)
    await goTo(step)
    await isAt(step)
    await harm()
    // The answer differs from the spoken words by its capital and full stop, so finding it in
    // Mail's empty field shows that the dictation was formatted and went there, not into the
    // setup's practice.
    await app.command('fakeAnswer', { formatted: 'See you at nine.' })
    await app.command('target', { app: { name: 'Mail' }, text: '', start: 0 })
    await app.dictate(desktop, 'see you at nine')
    await expect.poll(() => app.command('targetRead')).toMatchObject({ value: 'See you at nine.' })
  })

  it('takes the Listen shortcut no longer for its own text once its window has closed', async () => {
    await app.openSetup()
    await isAt(0)
    await goTo(6)
    await isAt(6)
    // By the time it is answered, the step has taken the shortcut.
    await app.eval('setup', 'ravvel.settings.get().then(() => true)')
    await close()
    // The setup is open again but at step 0, so only a claim left over from the closed window
    // could still catch the shortcut.
    await app.openSetup()
    await isAt(0)
    await desktop.run('xdotool', 'key', '--delay', '50', `${RIGHT_ALT}+46`)
    // It looks into the application in front, where there is nothing.
    await app.logged(/reading the selection to read aloud failed/)
  })

  it('goes on hearing when the helper is killed and when the microphone comes back', async () => {
    await app.openSetup()
    await isAt(0)
    await goTo(3)
    await shows('key-where')
    // The log keeps earlier lines, so a restarted helper shows only as a higher count: with one
    // line before, a second must come.
    const taps = () => app.log.filter((line) => line === 'hotkey tap active').length
    const before = taps()
    process.kill(app.helperPid(), 'SIGKILL')
    await expect.poll(taps).toBeGreaterThan(before)
    await desktop.unplugMicrophone()
    // The key is held down instead of tapped, and let go before the microphone returns, so that
    // the second try begins with a fresh press.
    await desktop.run('xdotool', 'keydown', RIGHT_ALT)
    await shows('mic-silent')
    await desktop.run('xdotool', 'keyup', RIGHT_ALT)
    await desktop.plugInMicrophone()
    await desktop.run('xdotool', 'keydown', RIGHT_ALT)
    await desktop.speak('hello this is a test')
    await shows('next')
    // The desktop outlives this test, and a key left down would spoil later presses.
    await desktop.run('xdotool', 'keyup', RIGHT_ALT)
  })

  it('asks for the microphone, then for Accessibility on a Mac, which may want a new start; the left arrow goes back past both', async () => {
    // The microphone alone: the helper hears no keys here, as on a Mac that lets it only after a new start.
    const { HOME, XDG_RUNTIME_DIR } = desktop.env
    const mac = { RAVVEL_E2E: '1', RAVVEL_E2E_RENDER_PLATFORM: 'darwin', RAVVEL_SIMULATE_PERMISSIONS: '1' }
    // This app hides the suite's own inside the test, and so do the actions made for it below. It
    // has to quit even when a step fails.
    const app = await startApp({ env: { ...mac, HOME, XDG_RUNTIME_DIR }, settings: { setupDone: false } })
    const { shows, isAt, goTo, click } = inSetup(() => app)
    try {
      await isAt(0)
      await shows('dot-2')
      await click('next')
      await isAt(1)
      await click('next')
      await isAt(2)
      await click('next')
      await shows('open-access-again')
      await app.waitFor('setup', `document.querySelector('h1').textContent === 'Reopen to finish'`)
      await goTo(3)
      await isAt(3)
      await app.eval('setup', `window.dispatchEvent(new KeyboardEvent('keydown', { key: 'ArrowLeft' }))`)
      // From step 3 the arrow skips 2 and 1, whose permissions were dealt with above.
      await isAt(0)
    } finally {
      await app.quit()
    }
  })

  it('leads to Home where the helper doesn’t start', async () => {
    const env = { RAVVEL_E2E: '1', RAVVEL_E2E_RENDER_PLATFORM: 'darwin', RAVVEL_HELPER: '/nowhere' }
    const app = await startApp({ env, settings: { setupDone: false } })
    const { isAt, click } = inSetup(() => app)
    // The buttons to press at each step, in order. Step 1 needs two, and 5 is missing because
    // skipping the practice at 4 leads directly to 6.
    const buttons = {
      0: ['next'],
      1: ['next', 'skip'],
      2: ['skip'],
      3: ['skip'],
      4: ['skip-practice'],
      6: ['next'],
      7: ['next'],
      8: ['next'],
    }
    try {
      // Object.entries lists whole-number keys in ascending order, which is the order of the
      // steps, but as strings, hence Number.
      for (const [step, pressed] of Object.entries(buttons)) {
        await isAt(Number(step))
        for (const button of pressed) await click(button)
      }
      await expect.poll(async () => (await app.state()).windows).toEqual({ app: true, setup: false })
    } finally {
      await app.quit()
    }
  })
})
