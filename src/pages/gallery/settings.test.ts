import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { MicTestState } from '../../shared/records/settings'
import { type GalleryBrowser, openGalleryBrowser } from './browser'

let gallery: GalleryBrowser
beforeAll(async () => {
  gallery = await openGalleryBrowser()
}, 60_000)
afterAll(() => gallery?.close())

const by = (page: Page, name: string) => page.locator(`[data-test="${name}"]`)
const focused = (page: Page) => page.evaluate(() => document.activeElement?.getAttribute('data-test'))

async function openSettings(name: string | null, { platform = 'darwin', settings = {} } = {}): Promise<Page> {
  const set = encodeURIComponent(JSON.stringify(settings))
  const page = await gallery.open(`show=app&page=settings&platform=${platform}&settings=${set}`)
  if (name) await by(page, `set-${name}`).click()
  return page
}

/** What the page asked to save last. */
const saved = (page: Page) =>
  page.evaluate(() => window.fake.calls.filter(({ key }) => key === 'settingsSet').at(-1)?.args[0])

test('the list is used by keyboard alone, and shows what another window changes', async () => {
  const page = await openSettings(null)
  await by(page, 'appearance-system').focus()
  await page.keyboard.press('ArrowRight')
  expect(await focused(page)).toBe('appearance-light')
  await expect.poll(() => saved(page)).toEqual({ appearance: 'light' })

  await by(page, 'settings-accent-sky').click()
  expect(await page.evaluate(() => document.documentElement.dataset.accent)).toBe('sky')
  await page.evaluate(() => {
    window.fake.answers.settingsSet = () => Promise.reject(new Error('The disk is full'))
  })
  await by(page, 'settings-accent-solar').click()
  await expect.poll(() => page.evaluate(() => document.documentElement.dataset.accent)).toBe('sky')

  await by(page, 'set-languages').press('Enter')
  await by(page, 'page-languages').waitFor()
  await by(page, 'back').press('Enter')
  await expect.poll(() => focused(page)).toBe('set-languages')
  await page.evaluate(async () => {
    const now = await window.ravvel.settings.get()
    window.fake.push('settingsChanged', { ...now, language: 'fr' })
  })
  await by(page, 'set-languages').getByText('Français').waitFor()
  await page.close()
})

test('a Mac takes fn from the helper, offers keys without it, and says when they can’t be saved', async () => {
  const page = await openSettings('shortcuts')
  const helperKey = (name: string, down: boolean) =>
    page.evaluate((key) => window.fake.push('shortcutsKey', key), { name, down })
  const asked = () =>
    page.evaluate(() =>
      window.fake.calls.filter(({ key }) => key === 'shortcutsRecording').map(({ args }) => args[0]),
    )
  expect(await by(page, 'shortcut-no-fn').count()).toBe(0)

  await by(page, 'shortcut-change-translate').click()
  await helperKey('fn', true)
  await by(page, 'shortcut-rec').getByText('fn').waitFor()
  await page.keyboard.press('t')
  await expect.poll(() => saved(page)).toMatchObject({ shortcuts: { translate: ['fn', 'T'] } })
  expect(await asked()).toEqual([true, false])

  await by(page, 'shortcut-change-dictate').click()
  await page.keyboard.press('Meta')
  await by(page, 'shortcut-problem').getByText('Press fn, right ⌥, left ⌥, right ⌘').waitFor()
  await helperKey('rightCommand', true)
  await by(page, 'shortcut-rec').waitFor({ state: 'detached' })
  expect(await saved(page)).toEqual({ hotkey: 'rightCommand' })

  await by(page, 'shortcut-no-fn').click()
  await expect.poll(() => saved(page)).toMatchObject({ shortcuts: { translate: ['⌃', '⌥', 'T'] } })
  await by(page, 'shortcut-no-fn').waitFor({ state: 'detached' })

  await page.evaluate(() => {
    window.fake.answers.settingsSet = () => Promise.reject(new Error('The disk is full'))
  })
  await by(page, 'shortcut-change-ask').click()
  await page.keyboard.press('Meta+k')
  await by(page, 'shortcut-problem').getByText('Couldn’t save this shortcut').waitFor()
  // Another window has the keyboard now.
  await by(page, 'shortcut-change-ask').click()
  await page.evaluate(() => window.fake.push('shortcutsCancelled'))
  await by(page, 'shortcut-rec').waitFor({ state: 'detached' })
  await page.close()
})

test('keys show where they lie, on the keyboard at hand and on others', async () => {
  const page = await openSettings('shortcuts')
  await by(page, 'shortcut-edit').locator('.key-hint').focus()
  await page.keyboard.press('Shift+Tab')
  await page.keyboard.press('Tab')
  const hint = page.locator('.key-hint-popover')
  await hint.getByText('Hold right ⌥ Option, then press E.').waitFor()
  await page.keyboard.press('ArrowLeft')
  await hint.getByText('Hold right Alt, then press E.').waitFor()
  await page.keyboard.press('Escape')
  await hint.waitFor({ state: 'detached' })
  await by(page, 'mouse-button-forward').hover()
  await hint.getByText('nearer the front').waitFor()
  await page.close()
})

test('the microphone test asks for what it lacks, and no late level brings it back', async () => {
  const page = await openSettings('microphone', { platform: 'win32' })
  const hint = by(page, 'mic-test-hint')
  const action = by(page, 'mic-test-action')
  const tell = (state: MicTestState) =>
    page.evaluate((told) => {
      const { args } = window.fake.calls.filter(({ key }) => key === 'micTestStart').at(-1)!
      window.fake.push('micTestState', { probeId: String(args[0]), state: told })
    }, state)
  await page.evaluate(() => {
    Object.assign(window.fake.answers, { micTestStart: () => null, micTestStop: () => new Promise(() => {}) })
  })

  await action.click()
  await tell({ phase: 'testing', level: 0.5, quiet: false })
  await expect.poll(() => page.locator('.mic-meter [data-lit]').count()).toBe(12)
  expect(await by(page, 'microphone-desk').getAttribute('aria-disabled')).toBe('true')
  await action.click()
  await tell({ phase: 'testing', level: 1, quiet: false })
  await hint.getByText('Stopping the test').waitFor()
  expect(await page.locator('.mic-meter [data-lit]').count()).toBe(0)
  await tell({ phase: 'error', problem: 'permissionDenied' })
  await action.getByText('Open Windows Settings').waitFor()
  await page.evaluate(async () => {
    window.fake.push('permissionsChanged', await window.ravvel.permissions.get())
  })
  await action.getByText('Start test').waitFor()

  // The helper refuses a microphone that has just gone.
  await page.evaluate(() => {
    window.fake.answers.settingsSet = () => window.ravvel.settings.get()
  })
  await by(page, 'microphone-desk').click()
  await by(page, 'microphone-refused').getByText('couldn’t be selected').waitFor()
  expect(await by(page, 'microphone-system').getAttribute('aria-checked')).toBe('true')
  await page.close()
})

test('with all notifications off, turning one kind on leaves the other off', async () => {
  const page = await openSettings('notifications', { settings: { meetingNotifications: false } })
  await by(page, 'notif-scheduled-toggle').click()
  const on = { meetingNotifications: true, scheduledMeetingNotifications: true }
  await expect.poll(() => saved(page)).toEqual({ ...on, autoDetectedMeetingNotifications: false })

  await by(page, 'notif-autodetect-toggle').click()
  await by(page, 'notif-app-picker-input').fill('us.zoom')
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
  await by(page, 'silenced-app-us.zoom.xos').waitFor()
  await page.keyboard.press('Escape')
  await by(page, 'notif-app-picker-menu').waitFor({ state: 'detached' })
  await by(page, 'unsilence-us.zoom.xos').click()
  await expect.poll(() => saved(page)).toEqual({ silencedMeetingApps: [] })
  expect(await by(page, 'notif-app-picker-menu').count()).toBe(0)
  await page.close()
})

test('another computer is signed out only after a second press, and a refusal is said', async () => {
  const page = await openSettings(null)
  await page.evaluate(async () => {
    const account = await window.ravvel.account.get()
    const device = {
      id: 'd1',
      name: 'Mira’s iPhone',
      platform: 'ios',
      current: false,
      lastSeenAt: 0,
    } as const
    window.fake.answers.wsRemoveDevice = () => ({ ok: false, message: 'You are offline.' })
    window.fake.push('accountChanged', { ...account, deviceList: [device] })
  })
  await by(page, 'set-devices').click()
  await by(page, 'device-remove-d1').click()
  expect(await focused(page)).toBe('device-remove-go')
  await page.keyboard.press('Enter')
  await by(page, 'devices-problem').getByText('You are offline.').waitFor()
  await by(page, 'device-remove-d1').waitFor()
  await page.close()
})
