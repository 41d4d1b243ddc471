import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { missingPrograms, VirtualDesktop } from '../companions/helper/testing'
import { type RunningApp, startApp } from './control'

const RIGHT_ALT = '108'

const missing = missingPrograms(['ffmpeg'])
if (missing.length > 0) console.warn(`The first run is not tested: ${missing.join(', ')} not installed`)

describe.skipIf(missing.length > 0)('the first run', { timeout: 60_000 }, () => {
  let desktop: VirtualDesktop
  let app: RunningApp
  const find = (test: string) => `document.querySelector('[data-test="${test}"]')`
  const shows = (test: string) => app.waitFor('setup', `!!${find(test)}`)
  const click = async (test: string) => {
    await shows(test)
    await app.eval('setup', `${find(test)}.click()`)
  }
  const isAt = (step: number) => app.waitFor('setup', `!!document.querySelector('[data-step="${step}"]')`)

  beforeAll(async () => {
    desktop = await VirtualDesktop.start()
    app = await startApp({ desktop, settings: { setupDone: false } })
    await app.logged(/hotkey tap active/, 15_000)
  }, 60_000)
  afterAll(async () => {
    await app?.quit()
    await desktop?.close()
  })

  it('leads from the welcome to Home', async () => {
    await isAt(0)
    await click('next')
    await isAt(1)
    await isAt(3)
    await desktop.run('xdotool', 'keydown', RIGHT_ALT)
    await shows('key-detected')
    await desktop.speak('hello this is a test')
    await shows('next')
    await desktop.run('xdotool', 'keyup', RIGHT_ALT)
    expect(await app.history()).toEqual([])

    await click('next')
    await isAt(4)
    await app.dictate(desktop, 'Hi Dana, thanks for the notes.')
    await shows('more')
    await click('next')
    await isAt(6)
    await click('next')
    await click('next')
    await isAt(8)
    await click('next')
    await app.waitFor('app', `!!document.querySelector('[data-test^="home-"]')`)
    expect((await app.state()).windows).toEqual({ app: true, setup: false })
    expect((await app.settings()).setupDone).toBe(true)
  })
})
