/*
 * Drives the meeting prompt and the recording pill in a real browser and checks what they show and
 * what they ask of the app. One browser serves the three tests, and each opens its own page in it.
 * A test pushes a meeting or a state through window.fake, acts with mouse or keyboard, then looks
 * at the page and at the calls that window.fake has noted down. Steps within a test build on each
 * other, since the pointer's place and the list of calls carry over.
 */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { DetectedMeeting, NubState } from '../../shared/records/meeting'
import { type GalleryBrowser, openGalleryBrowser } from './browser'

let gallery: GalleryBrowser
beforeAll(async () => {
  gallery = await openGalleryBrowser()
})
afterAll(() => gallery?.close())

/**
 * Keeps just the first argument of a call, so a check on a later argument would need more than
 * this.
 */
const calls = (page: Page, key: string) =>
  page.evaluate((wanted) => window.fake.calls.filter((it) => it.key === wanted).map((it) => it.args[0]), key)
/**
 * Polls, because a click returns before the page's call has necessarily been noted. It passes if
 * the wanted call stands anywhere in the list, so an earlier equal call satisfies it too.
 */
const asked = (page: Page, key: string, wanted: unknown) =>
  expect.poll(() => calls(page, key)).toContainEqual(wanted)

const CALL: DetectedMeeting = {
  key: 'app:zoom',
  title: 'Zoom meeting',
  appName: 'Zoom',
  platform: 'zoom',
  source: 'app',
  detectedAt: 0,
  presence: 'in_call',
  bundleId: 'zoom',
  meetingUrl: null,
  meetingId: null,
  isImpromptu: true,
}

test('the meeting prompt joins, opens up under the pointer, and is waved away', async () => {
  const page = await gallery.open('show=prompt', { width: 448, height: 380 })
  const offer = (meeting: object) =>
    page.evaluate((it) => window.fake.push('promptMeeting', it as DetectedMeeting), { ...CALL, ...meeting })
  const card = page.locator('.prompt-card')

  await card.getByText('Jonas brings the paper samples').waitFor({ state: 'detached' })
  await card.locator('strong').hover()
  await card.getByText('Jonas brings the paper samples').waitFor()
  await asked(page, 'promptInteractive', true)
  // Before the first resize, at(-1) gives undefined and Number makes it NaN, which is not greater
  // than 108, so the poll goes on.
  await expect.poll(async () => Number((await calls(page, 'promptResize')).at(-1))).toBeGreaterThan(108)
  await card.getByRole('button', { name: 'Join Zoom & open Ravvel' }).click()
  await asked(page, 'promptAct', expect.objectContaining({ kind: 'join-and-open' }))

  await offer({})
  await card.getByText('Zoom · Active call').waitFor()
  await card.getByRole('button', { name: 'More options' }).click()
  await page.keyboard.press('Escape')
  await card.getByText('Don’t notify for Zoom').waitFor({ state: 'detached' })
  await card.getByRole('button', { name: 'More options' }).click()
  await card.getByText('Don’t notify for Zoom').click()
  await asked(page, 'promptAct', { kind: 'silence-app', key: CALL.key, bundleId: 'zoom' })

  const drag = async (distance: number) => {
    await page.mouse.move(60, 30)
    await page.mouse.down()
    await page.mouse.move(60 + distance, 30, { steps: 4 })
    await page.mouse.up()
  }
  // The two keys tell the drags apart: 70 pixels must leave the offer alone, 90 must dismiss it.
  // Waiting for the later dismissal first gives the absence of the earlier one some meaning.
  await offer({ key: 'app:short' })
  await drag(70)
  await offer({ key: 'app:far' })
  await drag(90)
  await asked(page, 'promptAct', { kind: 'dismiss', key: 'app:far' })
  expect(await calls(page, 'promptAct')).not.toContainEqual({ kind: 'dismiss', key: 'app:short' })
})

test('an offer for a call goes by itself, but not while the person looks at it', async () => {
  const page = await gallery.open('show=prompt', { width: 448, height: 380 })
  // The clock has to be replaced before the offer is pushed, or the timers started for that offer
  // could not be run forward.
  await page.clock.install()
  await page.evaluate((it) => window.fake.push('promptMeeting', it), CALL)
  await page.locator('.prompt-card strong').hover()
  await page.clock.runFor(25_000)
  expect(await calls(page, 'promptAct')).toEqual([])
  await page.mouse.move(10, 370)
  await page.clock.runFor(100)
  await page.locator('.prompt-card:not([data-open])').waitFor()
  // With the 100 ms before it this makes 19.1 seconds since the pointer left, still without a
  // dismissal; 2 more seconds must bring exactly one.
  await page.clock.runFor(19_000)
  expect(await calls(page, 'promptAct')).toEqual([])
  await page.clock.runFor(2000)
  expect(await calls(page, 'promptAct')).toEqual([{ kind: 'dismiss', key: CALL.key }])
})

test('the recording pill shows the call under the pointer, warns, and closes for the next one', async () => {
  const page = await gallery.open('show=nub&notes=recording', { width: 432, height: 452 })
  // Takes the first state that is not null as a full template, so show needs to name only what
  // differs. Later states call resolve again, which does nothing.
  const last = await page.evaluate(
    () =>
      new Promise<NubState>((resolve) => {
        window.ravvel.nub.onState((state) => state && resolve(state))
      }),
  )
  // From here on, the test says what is recorded.
  await page.evaluate(() => window.ravvel.notes.stop())
  const show = (change: Partial<NubState>) =>
    page.evaluate((state) => window.fake.push('nubState', state), { ...last, ...change })
  const popover = page.locator('.nub-popover')
  const list = popover.getByRole('log')

  await show({ secs: 3700 })
  await page.locator('.nub-pill').hover()
  // 3700 seconds are 1 hour, 1 minute and 40 seconds.
  await popover.getByText('1:01:40').waitFor()
  await asked(page, 'nubInteractive', true)

  // Whoever reads further up is left in peace until they are back at the end.
  const line = (text: string, minute = 60) => {
    const startMs = minute * 60_000
    return { ...last.transcript.at(-1)!, text, startMs, endMs: startMs }
  }
  const said = Array.from({ length: 12 }, (_, place) => line(`Sentence ${place}`, place))
  await show({ transcript: said })
  await popover.getByText('Sentence 11').waitFor()
  // Pixels left below the visible part: about 0 at the very end, more the further up one reads.
  const gap = () => list.evaluate((it) => it.scrollHeight - it.scrollTop - it.clientHeight)
  await expect.poll(gap).toBeLessThan(2)
  // Waits for the scroll event itself, so the page has had the chance to notice the move before
  // the next line arrives.
  await list.evaluate(
    (it) =>
      new Promise((resolve) => {
        it.addEventListener('scroll', resolve, { once: true })
        it.scrollTo(0, 0)
      }),
  )
  await show({ transcript: [...said, line('One more thing.')] })
  await popover.getByText('One more thing.').waitFor()
  expect(await gap()).toBeGreaterThan(28)

  await show({ quiet: 40, inactivityWarning: { remainingSecs: 90, autoStopAt: 0 } })
  await popover.getByRole('img', { name: 'Are you still there?' }).waitFor()
  await popover.getByRole('button', { name: 'I’m still here' }).click()
  await asked(page, 'nubAct', 'stillHere')
  await show({ quiet: 40, autoStopCountdownSecs: 7 })
  await popover.getByText('Stopping in 7s').waitFor()
  expect(await popover.getByRole('button').allTextContents()).toEqual(['Keep going', 'Stop'])

  // The pointer has not moved off the pill, so it is the new id alone that must close the popover.
  await show({ id: 'another' })
  await popover.waitFor({ state: 'detached' })
})
