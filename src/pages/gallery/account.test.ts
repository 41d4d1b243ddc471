import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type GalleryBrowser, openGalleryBrowser } from './browser'

let gallery: GalleryBrowser
beforeAll(async () => {
  gallery = await openGalleryBrowser()
})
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
      code === '111111'
        ? { ok: true }
        : { ok: false, reason: 'code_invalid', message: 'That code isn’t right.' }
  })
  await page.click('[data-test="email-way"]')
  await page.keyboard.type('ada@example')
  await page.keyboard.press('Enter')
  expect(await page.isDisabled('[data-test="send-code"]')).toBe(true)
  await page.keyboard.type('.com ')
  await page.keyboard.press('Enter')
  await step(page, 'code')
  expect(await calls(page, 'accountEmailStart')).toEqual([['ada@example.com']])

  await paste(page, ' １２３ 456 ')
  await page.getByText('That code isn’t right.').waitFor()
  await asked(page, 'accountEmailVerify', 'ada@example.com', '123456')
  await page.click('[data-test="resend-code"]')
  await page.getByText('Sent a new code.').waitFor()
  await page.keyboard.type('222222')
  await page.getByText('That code isn’t right.').waitFor()
  // The refused code is selected: typing replaces it.
  await page.keyboard.type('111111')
  await asked(page, 'accountEmailVerify', 'ada@example.com', '111111')

  // The window was closed while the person looked for the mail.
  await page.reload()
  await step(page, 'code')
  await page.getByText('ada@example.com').waitFor()
  await page.click('[data-test="change-email"]')
  await page.reload()
  await step(page, 'choose')
  await page.close()
})

test('nobody is moved by the answer to something they have left', async () => {
  const page = await gallery.open('show=app&signedIn=0')
  await page.evaluate(() => {
    const late = () =>
      new Promise<{ ok: true }>((resolve) => window.addEventListener('late', () => resolve({ ok: true })))
    Object.assign(window.fake.answers, { accountEmailStart: late, accountSignInWith: late })
  })
  const answerLate = () =>
    page.evaluate(async () => {
      window.dispatchEvent(new Event('late'))
      // Whatever the answer changes is drawn by then.
      for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame)
      return document.querySelector<HTMLElement>('[data-mode]')?.dataset.mode
    })

  await page.click('[data-test="email-way"]')
  await page.keyboard.type('ada@example.com')
  await page.keyboard.press('Enter')
  await asked(page, 'accountEmailStart', 'ada@example.com')
  await page.click('[data-test="other-ways"]')
  expect(await answerLate()).toBe('choose')

  await page.click('[data-test="google"]')
  await asked(page, 'accountSignInWith', 'google')
  expect(await focused(page)).toBe('browser-cancel')
  await page.keyboard.press('Enter')
  await asked(page, 'accountCancelSignIn')
  expect(await answerLate()).toBe('choose')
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
  const address = await page.inputValue('[data-test="email"]')
  await page.fill('[data-test="email"]', 'ada@example')
  await page.press('[data-test="email"]', 'Enter')
  await page.getByText('This email address is incomplete').waitFor()
  await page.fill('[data-test="email"]', address)
  await page.fill('[data-test="password"]', '1234567')
  expect(await page.isDisabled('[data-test="password-submit"]')).toBe(true)
  await page.press('[data-test="password"]', 'Enter')
  await page.getByText('Password must be at least 8 characters.').waitFor()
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
  await page.keyboard.type('short')
  await page.keyboard.press('Enter')
  await page.getByText('Password must be at least 8 characters.').waitFor()
  await page.keyboard.press('Control+A')
  await page.keyboard.type('correct horse')
  expect(await calls(page, 'accountPasswordResetComplete')).toEqual([])
  await page.keyboard.press('Enter')
  await asked(page, 'accountPasswordResetComplete', 'ada@example.com', '123456', 'correct horse')
  await page.close()
})

const openMenu = async (page: Page, item: string) => {
  await page.click('[data-test="ws"]')
  await page.click(`.menu [data-test="${item}"]`)
}

test('a workspace is made and people invited with the keyboard alone', async () => {
  const page = await gallery.open('show=app&platform=linux')
  await page.locator('[data-test="ws"]').focus()
  await page.keyboard.press('Enter')
  await page.locator('[data-test="ws-item-Mira’s workspace"]').waitFor()
  await page.keyboard.press('End')
  await page.keyboard.press('Enter')
  await page.locator('[data-test="ws-new-dialog"]').waitFor()
  await page.keyboard.type('   ')
  expect(await page.isDisabled('[data-test="ws-continue"]')).toBe(true)
  await page.keyboard.type('Evening Choir ')
  await page.keyboard.press('Enter')
  await asked(page, 'workspaceCreate', 'Evening Choir')

  const emails = page.locator('[data-test="ws-emails"]')
  await emails.waitFor()
  await page.getByRole('heading', { name: 'Notes' }).waitFor({ state: 'attached' })
  await page.keyboard.type('a@x.org, b@x')
  expect(await page.isDisabled('[data-test="ws-send"]')).toBe(true)
  await page.keyboard.type('.org;')
  await page.keyboard.press('Enter')
  await page.keyboard.type('c@x.org')
  await page.keyboard.press('Control+Enter')
  await asked(page, 'workspaceInvite', 'w-new', ['a@x.org', 'b@x.org', 'c@x.org'])
  await page.locator('[data-test="ws-sent"]').getByText('a@x.org, b@x.org, c@x.org').waitFor()
  await page.keyboard.press('Enter')
  await expect.poll(() => page.locator('[role="dialog"]').count()).toBe(0)
  await expect.poll(() => focused(page)).toBe('ws')
  await page.close()
})

test('who asks to join sees that they have asked, wherever they asked', async () => {
  const page = await gallery.open('show=app')
  await page.evaluate(() => {
    const requested = () => ({ ok: true as const, status: 'requested' as const })
    Object.assign(window.fake.answers, {
      workspaceJoin: requested,
      wsAccept: requested,
      wsJoinDomain: requested,
    })
  })
  const isAsked = async (button: string) => {
    await page.locator(`[data-test="${button}"]:focus`).waitFor()
    await page.keyboard.press('Enter')
    await page.locator(`[data-test="${button}"]:disabled`).getByText('Asked to join').waitFor()
    await page.keyboard.press('Escape')
    await expect.poll(() => page.locator('[role="dialog"]').count()).toBe(0)
  }
  await openMenu(page, 'ws-invite-Harbour Radio')
  await isAsked('ws-join')
  await openMenu(page, 'ws-domain-Research')
  await page.getByText('Approves requests').waitFor()
  await isAsked('ws-join-go')
  await openMenu(page, 'ws-domain-Research')
  await page.getByText('Approves requests').waitFor()
  // A meeting is recorded from the prompt: no card may lie over its note.
  await page.evaluate(() => window.fake.push('appNavigate', 'notes', 'new-meeting'))
  await page.locator('[data-test="note-live"]').waitFor()
  await expect.poll(() => page.locator('[role="dialog"]').count()).toBe(0)
  await page.evaluate(() => {
    const preview = { workspaceName: 'Harbour Radio', inviterName: null, memberCount: 14 }
    window.fake.push('wsJoinCard', { kind: 'invite', token: 't', signedIn: true, preview } as never)
  })
  await page.getByText('You are invited to Harbour Radio').waitFor()
  await isAsked('ws-join-go')
  await page.close()
})

test('a card that comes with the editor of a note keeps the focus', async () => {
  const page = await gallery.open('show=app')
  await page.evaluate(() => {
    const preview = { workspaceName: 'Harbour Radio', inviterName: null, memberCount: 14 }
    const observer = new MutationObserver(() => {
      if (!document.querySelector('.note-typed [contenteditable]')) return
      observer.disconnect()
      window.fake.push('wsJoinCard', { kind: 'invite', token: 't', signedIn: true, preview } as never)
    })
    observer.observe(document.body, { childList: true, subtree: true })
    window.fake.push('appNavigate', 'notes', 'new-meeting')
  })
  await page.getByText('You are invited to Harbour Radio').waitFor()
  await page.waitForTimeout(300)
  expect(await focused(page)).toBe('ws-join-go')
  await page.close()
})

test('“Invite people” on Home asks whom, once colleagues want to join', async () => {
  const page = await gallery.open('show=app&page=home')
  await page.evaluate(async () => {
    const account = await window.ravvel.account.get()
    const { id, name, memberCount } = account.workspace!
    const workspace = { id, name, memberCount, joinRule: 'ask' as const, requested: false, waiting: 1 }
    const nudge = { domain: 'example.com', teamName: name, colleagues: 0 }
    window.fake.push('accountChanged', { ...account, teamNudge: { ...nudge, moment: 'grow', workspace } })
  })
  await page.click('[data-test="home-team-nudge-action"]')
  await page.locator('[data-test="ws-invite-dialog"]').waitFor()
  await page.close()
})

test('an invitation that came before the sign-in is opened again after it', async () => {
  const page = await gallery.open('show=app&signedIn=0')
  await step(page, 'choose')
  await page.evaluate(() => {
    const { answers, push } = window.fake
    answers.accountPasswordSignIn = () => ({ ok: true })
    answers.wsOpenLink = () => null
    const preview = { workspaceName: 'Harbour Radio', inviterName: null, memberCount: 14 }
    push('wsJoinCard', { kind: 'invite', token: 't-9', signedIn: false, preview } as never)
  })
  await page.fill('[data-test="email"]', 'ada@example.com')
  await page.fill('[data-test="password"]', 'correct horse')
  await page.keyboard.press('Enter')
  await asked(page, 'wsOpenLink', 'join/t-9')
  await page.close()
})

test('the workspace is renamed, and what is refused is said where it was asked', async () => {
  const page = await gallery.open('show=app')
  await openMenu(page, 'ws-settings')
  await page.click('[data-test="ws-row-name"]')
  const save = page.locator('[data-test="ws-save"]')
  expect(await save.isDisabled()).toBe(true)
  await page.evaluate(() => {
    window.fake.answers.wsAct = () => ({ ok: false, message: 'Only an owner or an admin can do that.' })
  })
  await page.fill('[data-test="ws-name-field"]', ' South Studio ')
  await page.keyboard.press('Enter')
  await asked(page, 'wsAct', { op: 'rename', name: 'South Studio' })
  await page.locator('[data-test="ws-error"]').getByText('Only an owner').waitFor()

  // Looking something up in another window costs nothing of what was typed, even when the service is away.
  await page.evaluate(() => {
    window.fake.answers.wsLoad = () => ({ ok: false, message: 'Couldn’t reach Ravvel.' })
    window.dispatchEvent(new Event('focus'))
  })
  await page.locator('[data-test="ws-load-error"]').waitFor({ state: 'attached' })
  expect(await page.inputValue('[data-test="ws-name-field"]')).toBe(' South Studio ')

  await page.keyboard.press('Escape')
  await page.click('[data-test="ws-row-delete"]')
  await page.keyboard.type('NORTH STUDIO ')
  await page.keyboard.press('Enter')
  await asked(page, 'wsAct', { op: 'deleteSchedule', confirm: 'NORTH STUDIO' })
  await page.close()
})

test.each([
  ['owner', ['who', 'transfer', 'delete'], ['leave']],
  ['admin', ['who', 'leave'], ['transfer', 'delete']],
  ['member', ['leave'], ['who', 'transfer', 'delete']],
  ['personal', ['invite'], ['who', 'transfer', 'delete', 'leave']],
])('the settings offer a person who is %s what they may do', async (role, offered, missing) => {
  const page = await gallery.open(`show=app&role=${role}`)
  await openMenu(page, 'ws-settings')
  await page.locator(`[data-test="ws-settings-${role}"]`).waitFor()
  const rows = (names: string[]) =>
    Promise.all(names.map((name) => page.locator(`[data-test="ws-row-${name}"]`).count()))
  expect(await rows(offered)).toEqual(offered.map(() => 1))
  expect(await rows(missing)).toEqual(missing.map(() => 0))
  await page.close()
})

test('members change roles, go, and are found; invitations are sent again', async () => {
  const page = await gallery.open('show=app&platform=linux')
  await openMenu(page, 'ws-settings')
  await page.locator('[data-test="ws-row-members"]').press('Enter')
  // Whoever uses the keyboard goes on at the title of the page that they opened.
  await expect.poll(() => page.evaluate(() => document.activeElement?.tagName)).toBe('H1')
  expect(await page.locator('[data-test="ws-more-mira.lindqvist@example.com"]').count()).toBe(0)

  const more = (email: string) => page.click(`[data-test="ws-more-${email}"]`)
  await more('asa@example.com')
  await page.click('[data-test="ws-role-admin"]')
  await more('asa@example.com')
  await page.click('[data-test="ws-role-member"]')
  await expect.poll(() => calls(page, 'wsAct')).toEqual([[{ op: 'role', personId: 'p-5', role: 'member' }]])

  await page.keyboard.press('Control+f')
  await page.keyboard.type('lena')
  await expect.poll(() => page.locator('[data-test^="ws-person-"]').count()).toBe(0)
  await more('lena@example.com')
  await page.click('[data-test="ws-resend"]')
  await page.locator('[data-test="ws-note"]').getByText('Sent again to lena@example.com.').waitFor()
  await page.click('[data-test="ws-search-clear"]')

  await more('asa@example.com')
  await page.click('[data-test="ws-remove"]')
  await page.keyboard.type('ASA@example.com')
  await page.keyboard.press('Enter')
  await asked(page, 'wsAct', { op: 'remove', personId: 'p-5', confirm: 'ASA@example.com' })
  await expect.poll(() => page.locator('[role="dialog"]').count()).toBe(0)
  await page.close()
})
