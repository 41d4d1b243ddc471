import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type GalleryBrowser, openGalleryBrowser } from './browser'

let gallery: GalleryBrowser
beforeAll(async () => {
  gallery = await openGalleryBrowser()
}, 60_000)
afterAll(() => gallery?.close())

const calls = (page: Page, key: string) =>
  page.evaluate((wanted) => window.fake.calls.filter((it) => it.key === wanted).map((it) => it.args), key)
const asked = (page: Page, key: string, ...args: unknown[]) =>
  expect.poll(() => calls(page, key)).toContainEqual(args)
const focused = (page: Page) => page.evaluate(() => document.activeElement?.getAttribute('data-test'))
const paste = (page: Page, text: string) => page.keyboard.insertText(text)
const step = (page: Page, name: string) => page.waitForSelector(`[data-mode="${name}"]`)

test('a mailed code signs in as soon as its last digit is there', async () => {
  const page = await gallery.open('show=app&signedIn=0')
  await page.evaluate(() => {
    const { answers } = window.fake
    answers.accountEmailStart = () => ({ ok: true })
    answers.accountEmailVerify = (_email, code) =>
      code === '111111' ? { ok: true } : { ok: false, message: 'That code isn’t right.' }
  })
  await page.click('[data-test="email-way"]')
  await page.keyboard.type('ada@example')
  await page.keyboard.press('Enter')
  expect(await page.isDisabled('[data-test="send-code"]')).toBe(true)
  await page.keyboard.type('.com ')
  await page.keyboard.press('Enter')
  await step(page, 'code')
  expect(await calls(page, 'accountEmailStart')).toEqual([['ada@example.com']])

  await paste(page, '123-456')
  await page.getByText('That code isn’t right.').waitFor()
  await asked(page, 'accountEmailVerify', 'ada@example.com', '123456')
  await page.click('[data-test="resend-code"]')
  await page.getByText('Sent a new code.').waitFor()
  await page.keyboard.type('222222')
  await page.getByText('That code isn’t right.').waitFor()
  // The refused code is selected: typing replaces it.
  await page.keyboard.type('111111')
  await asked(page, 'accountEmailVerify', 'ada@example.com', '111111')
  await page.close()
})

test('nobody is moved by the answer to something they have left', async () => {
  const page = await gallery.open('show=app&signedIn=0')
  await page.evaluate(() => {
    const { answers } = window.fake
    const late = () => new Promise<{ ok: true }>((resolve) => setTimeout(() => resolve({ ok: true }), 250))
    answers.accountEmailStart = late
    answers.accountSignInWith = late
  })
  await page.click('[data-test="email-way"]')
  await page.keyboard.type('ada@example.com')
  await page.keyboard.press('Enter')
  await page.click('[data-test="other-ways"]')
  await page.waitForTimeout(350)
  await step(page, 'choose')

  await page.click('[data-test="google"]')
  await step(page, 'browser')
  expect(await focused(page)).toBe('browser-cancel')
  await page.keyboard.press('Enter')
  await asked(page, 'accountCancelSignIn')
  await page.waitForTimeout(350)
  await step(page, 'choose')
  await page.close()
})

test('an address without a password gets one with a mailed code', async () => {
  const page = await gallery.open('show=app&signedIn=0')
  await page.evaluate(() => {
    const { answers } = window.fake
    const message = 'This email uses a sign-in code.'
    answers.accountPasswordSignIn = () => ({ ok: false, reason: 'password_not_set', message })
    answers.accountPasswordResetStart = () => ({ ok: false, message: 'Too many codes.' })
    answers.accountPasswordResetComplete = () => ({ ok: true })
  })
  await page.fill('[data-test="email"]', 'ada@example.com')
  await page.fill('[data-test="password"]', '1234567')
  expect(await page.isDisabled('[data-test="password-submit"]')).toBe(true)
  await page.fill('[data-test="password"]', ' '.repeat(8))
  await page.keyboard.press('Enter')

  await page.locator('[data-test="password-error"]').getByText('This email uses').waitFor()
  await page.click('[data-test="set-password"]')
  await page.locator('[data-test="unavailable"]').getByText('Too many codes.').waitFor()
  await page.evaluate(() => {
    window.fake.answers.accountPasswordResetStart = () => ({ ok: true })
  })
  await page.click('[data-test="forgot-password"]')
  await page.keyboard.press('Enter')
  await step(page, 'reset')
  await paste(page, '123-456')
  await page.keyboard.press('Tab')
  await page.keyboard.type('correct horse')
  expect(await calls(page, 'accountPasswordResetComplete')).toEqual([])
  await page.keyboard.press('Enter')
  await asked(page, 'accountPasswordResetComplete', 'ada@example.com', '123456', 'correct horse')
  await page.close()
})
