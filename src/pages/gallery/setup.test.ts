/*
 * Drives the setup view in a browser page and checks both what it shows and what it asked of the
 * fake bridge. The tests share one browser, while each gets its own page from `open`, whose query
 * picks the step and the state of the made-up application. A test then presses elements, waits for
 * the next `data-step`, and reads the recorded arguments from `window.fake`. Waiting for the step
 * comes before reading calls, since a press returns before the page has acted on it.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import { type GalleryBrowser, openGalleryBrowser } from './browser'

let gallery: GalleryBrowser

beforeAll(async () => {
  gallery = await openGalleryBrowser()
})
afterAll(() => gallery?.close())

const open = async (query: string) => {
  const page = await gallery.open(`show=app&view=setup&platform=linux&${query}`, { width: 960, height: 640 })
  // The filter runs inside the page, where `window.fake` lives, so the key has to travel as an
  // argument: a closure over `key` would not reach there. One argument list comes back per call.
  const calls = (key: string) =>
    page.evaluate(
      (name) => window.fake.calls.filter((call) => call.key === name).map(({ args }) => args),
      key,
    )
  const press = (test: string) => page.click(`[data-test="${test}"]`)
  const isAt = (step: number) => page.waitForSelector(`[data-step="${step}"]`)
  return { page, calls, press, isAt }
}

it('brings another application’s data over once, while the person goes on', async () => {
  const { page, calls, press, isAt } = await open('found&microphone=notDetermined')
  await page.waitForSelector('[data-test="setup-competitor-import"]')
  await press('next')
  await isAt(1)
  await press('back')
  await press('next')
  await isAt(1)
  // The array has to match in length too, so a second import after going back and forth would fail
  // here.
  expect(await calls('competitorImportRun')).toMatchObject([
    [{ source: 'wispr_flow', includeDictionary: true, includeNotes: false, includeHistory: true }],
  ])
})

it('leaves the data where it is when the person says so', async () => {
  const { calls, press, isAt } = await open('found&microphone=notDetermined')
  await press('setup-competitor-import-toggle')
  await press('next')
  await isAt(1)
  expect(await calls('competitorImportRun')).toEqual([])
})

it('takes another dictation key, and keeps all others to itself until then', async () => {
  const { page, calls, press, isAt } = await open('step=3&state=stuck')
  await press('key-capture')
  // While a key is being captured, the arrow must count as a miss and not as a step back.
  await page.keyboard.press('ArrowLeft')
  await page.waitForSelector('[data-missed]')
  await isAt(3)
  await page.keyboard.press('ControlRight')
  await page.waitForSelector('[data-test="key-switch"]')
  expect(await calls('settingsSet')).toEqual([[{ hotkey: 'rightCtrl' }]])
  // More than one start is needed: the test of the key has to begin anew once the key has changed.
  expect((await calls('setupTestStart')).length).toBeGreaterThan(1)
  await page.keyboard.press('ArrowLeft')
  await isAt(0)
  expect((await calls('setupTestStop')).length).toBeGreaterThan(0)
})

it('asks for the keys of all other windows where it hears only its own', async () => {
  const { page, calls } = await open('step=3&input=notDetermined')
  await page.click('[data-test="perm-banner"] button')
  expect(await calls('permissionsRequest')).toEqual([['inputMonitoring']])
})

it('tells a screen reader what it says from its title on, and what became of one’s words', async () => {
  const { page } = await open('step=4&state=done')
  const told = () => page.locator('.setup-text [role="status"]').textContent()
  await expect.poll(told).toMatch(/^Ready to send\sHi Dana/)
})

it('goes on from the microphone’s step only when there is one', async () => {
  const { page, isAt } = await open('step=1&microphone=granted&microphones=none')
  await page.getByRole('heading', { name: 'No microphone found' }).waitFor()
  // Nothing is pushed, so the page can notice the new microphone only by asking for the devices
  // again.
  await page.evaluate(() => {
    window.fake.answers.settingsDevices = () => [{ uid: 'usb', name: 'USB', default: true }]
  })
  await isAt(3)
})

it('says when a microphone can’t be had, and leads on all the same', async () => {
  const { page, press, isAt } = await open('step=3&state=quiet')
  await page.evaluate(() => {
    window.fake.answers.settingsSet = () => Promise.reject(new Error('unplugged'))
  })
  await press('mic-name')
  await page.getByRole('menuitemradio', { name: 'Desk microphone' }).click()
  await page.waitForSelector('[role="alert"]')
  await press('choose-mic')
  await page.waitForSelector('[role="menu"]')
  // With the menu open, the arrow must not turn back a step, or skipping would not lead from 3 to
  // 4.
  await page.keyboard.press('ArrowLeft')
  await page.keyboard.press('Escape')
  await press('skip')
  await isAt(4)
})
