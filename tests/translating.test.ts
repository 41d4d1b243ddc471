/*
 * Dictates English into a window of another program and checks that the translation arrives there,
 * over each route that the sound can take. The tests share a desktop, a speaking service and a
 * data folder, and run in order: the language set in one of them still holds in the next. `typed`
 * does one whole dictation and returns what the window got, while the views of the bar are
 * collected in its page, so that short messages can be checked afterwards.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { missingPrograms, VirtualDesktop } from '../companions/helper/testing'
import { type RunningApp, startApp } from './control'
import { SpeakingService } from './service'

const THANKS = 'Thank you for your help.'
const PATIENCE = { timeout: 60_000 }

const missing = missingPrograms(['zenity'])
if (missing.length > 0) console.warn(`Translating is not tested: ${missing.join(', ')} not installed`)

describe.skipIf(missing.length > 0)('what is said in one language is typed in another', () => {
  // Outlives each copy of the application, so the account and the settings are still there after
  // `open` has started another one.
  const dataDir = mkdtempSync(join(tmpdir(), 'ravvel-translating-'))
  let desktop: VirtualDesktop
  let service: SpeakingService
  let app: RunningApp

  // The arguments travel as a JSON list that the page spreads into the call, so only values that
  // JSON can hold arrive unchanged.
  const ask = <T>(call: string, ...args: unknown[]) =>
    app.eval<T>('app', `ravvel.${call}(...${JSON.stringify(args)})`)
  const barIs = (view: object) =>
    expect.poll(async () => (await app.state()).bar, PATIENCE).toMatchObject(view)

  /** Waits until the bar has said something; it may be gone again. */
  const noticed = (text: string) =>
    app.waitFor('bar', `seen.some(({ toast }) => toast?.text === '${text}')`, PATIENCE.timeout)

  async function open(env = {}): Promise<void> {
    // Only the first start gets the address of the service; later ones find it in the data folder.
    // This has to be decided before `app` is assigned again.
    const settings = app ? undefined : { serviceUrl: service.address }
    await app?.quit()
    app = await startApp({ desktop, dataDir, fake: false, env, settings })
    await app.logged(/hotkey tap active/)
    // Keeps every view of the bar from now on. The list lives in the page and is gone with it, so
    // each start needs a new one.
    await app.eval('bar', 'window.seen = []; ravvel.bar.onView((view) => seen.push(view)); true')
  }

  /** What stands in another program's window after somebody has said something there, with the shortcut held. */
  async function typed(title: string, words: string, meanwhile = async () => {}): Promise<string> {
    const box = desktop.spawn('zenity', ['--entry', `--title=${title}`])
    let text = ''
    box.stdout!.on('data', (part) => {
      text += part
    })
    // Listens for the end before Return is pressed, or a quick exit could be missed and the wait
    // would never finish.
    const sent = new Promise((resolve) => box.on('exit', resolve))
    await desktop.windowInFront(title)
    await app.dictate(desktop, words, 't')
    // Room for a step between the speaking and the finished text, such as pressing the button that
    // tries again. The wait for `ready` comes after it.
    await meanwhile()
    await barIs({ phase: 'ready' })
    await desktop.run('xdotool', 'key', 'Return')
    await sent
    return text.trim()
  }

  beforeAll(async () => {
    ;[desktop, service] = await Promise.all([VirtualDesktop.start(), SpeakingService.start()])
    // The service is taught English to Spanish and nothing else, with "hola" as its word. That
    // gives the first test a language without a model.
    service.mozilla.teach('en', 'es', { word: 'hola' })
    await open()
    await app.openApp('home')
    const { devCode } = await ask<{ devCode: string }>('account.emailStart', 'ada@example.com')
    await ask('account.emailVerify', 'ada@example.com', devCode)
  })

  afterAll(async () => {
    await app?.quit()
    await service?.close()
    await desktop?.close()
    rmSync(dataDir, { recursive: true, force: true })
  })

  // The route of the latest log line that names one. Lines without a route add nothing, and
  // without any the answer is undefined.
  const lastRoute = () => app.log.flatMap((line) => /"route":"([\w-]+)"/.exec(line)?.[1] ?? []).at(-1)

  it('but only once there is a model for it; until then it stays as it was said, and the bar tells', async () => {
    await ask('settings.set', { translateInto: 'fr' })
    expect(await typed('French', THANKS)).toMatch(/^Thank you for your help\.$/i)
    await noticed('Typed as said: it couldn’t be translated')
  })

  it('live, as soon as the language is chosen and its model here', async () => {
    await ask('settings.set', { translateInto: 'es' })
    await service.hasModel('en-es')
    // `SPANISH` stands at the end of the file. That works because tests run only after the whole
    // module has been evaluated.
    expect(await typed('Live', THANKS)).toMatch(SPANISH)
    expect(lastRoute()).toBe('stream')
  })

  it('in one piece, also when that takes two tries', async () => {
    // The live stream breaks, so the recording has to go as a whole.
    await service.fault({ route: 'GET /v1/dictation/stream', drop: true })
    expect(await typed('Whole', THANKS)).toMatch(SPANISH)
    await service.fault({ route: 'GET /v1/dictation/stream', drop: true })
    // Now the second way fails too: its answer is cut after 20 bytes. Only then does the bar show
    // the message whose button `retry` presses.
    await service.fault({ route: 'POST /v1/dictations', cutAfterBytes: 20 })
    const retry = async () => {
      await noticed('Something went wrong')
      await app.eval('bar', `document.querySelector('.bar-toast button').click()`)
      // The old message has to be gone before `typed` looks for a bar that is ready.
      await barIs({ toast: null })
    }
    expect(await typed('Again', THANKS, retry)).toMatch(SPANISH)
  })

  it('in segments', async () => {
    // Its own window would come late, and take the focus.
    await open({ RAVVEL_STREAM: 'off', RAVVEL_SEGMENT_MAX_S: '2', RAVVEL_WINDOW: 'none' })
    // Two sentences, so that there is more speech than fits in one segment of this start.
    expect(await typed('Long', `${THANKS} I will be ten minutes late.`)).toMatch(SPANISH)
    expect(lastRoute()).toBe('session')
  })
})

/** What the test's model says. */
const SPANISH = /^hola( hola)*$/
