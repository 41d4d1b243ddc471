/*
 * Drives the Settings pages in a browser against the fake bridge, and checks what a person sees
 * and what the page asks for. One browser serves all the tests, while each test opens its own
 * page, so answers replaced in one are gone in the next. A test plays the other side by swapping
 * entries of `window.fake.answers` and by pushing events, then reads `window.fake.calls`. Much of
 * this arrives a moment later, hence the many waits with `expect.poll` and `waitFor`.
 */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { MicTestState } from '../../shared/records/settings'
import { type GalleryBrowser, openGalleryBrowser } from './browser'

let gallery: GalleryBrowser
beforeAll(async () => {
  gallery = await openGalleryBrowser()
})
// If opening failed, `gallery` is still undefined, and `?.` keeps the cleanup from adding a second
// error.
afterAll(() => gallery?.close())

const by = (page: Page, name: string) => page.locator(`[data-test="${name}"]`)
/**
 * Gives null when the focus lies on something without `data-test`, such as the body.
 */
const focused = (page: Page) => page.evaluate(() => document.activeElement?.getAttribute('data-test'))

/**
 * Goes to a page by pressing its row in the list, as a person would. Null stays on the list.
 */
async function openSettings(name: string | null, { platform = 'darwin', settings = {} } = {}): Promise<Page> {
  // Just what differs from `madeUpSettings` is passed, as it is laid over the defaults there.
  // Without the encoding, an `&` inside a value would end the parameter.
  const set = encodeURIComponent(JSON.stringify(settings))
  const page = await gallery.open(`show=app&page=settings&platform=${platform}&settings=${set}`)
  if (name) await by(page, `set-${name}`).click()
  return page
}

/**
 * The arguments of each call under one key, oldest first. Calls answered by a handler that a test
 * has put in are among them.
 */
const calls = (page: Page, key: string) =>
  page.evaluate((wanted) => window.fake.calls.filter((it) => it.key === wanted).map((it) => it.args), key)

/** What the page asked to save last. */
const saved = (page: Page) =>
  page.evaluate(() => window.fake.calls.filter(({ key }) => key === 'settingsSet').at(-1)?.args[0])

test('the list is used by keyboard alone, and shows what another window changes', async () => {
  const page = await openSettings(null)
  await by(page, 'appearance-system').focus()
  // One arrow key moves the focus and makes the choice, as in a group of radio buttons.
  await page.keyboard.press('ArrowRight')
  expect(await focused(page)).toBe('appearance-light')
  // The whole request is compared, so this also proves that the changed key is sent alone and not
  // all the settings.
  await expect.poll(() => saved(page)).toEqual({ appearance: 'light' })

  await by(page, 'settings-accent-sky').click()
  expect(await page.evaluate(() => document.documentElement.dataset.accent)).toBe('sky')
  // From here on saving fails, so the accent has to fall back to `sky`, the last one that was
  // saved.
  await page.evaluate(() => {
    window.fake.answers.settingsSet = () => Promise.reject(new Error('The disk is full'))
  })
  await by(page, 'settings-accent-solar').click()
  // Polled, since `solar` may show until the refusal has arrived.
  await expect.poll(() => page.evaluate(() => document.documentElement.dataset.accent)).toBe('sky')

  await by(page, 'set-languages').press('Enter')
  await by(page, 'page-languages').waitFor()
  // Going back must return the focus to the row it came from, or somebody without a mouse would
  // lose their place.
  await by(page, 'back').press('Enter')
  await expect.poll(() => focused(page)).toBe('set-languages')
  // Plays the other window. The event carries the full settings, so the present ones are read
  // first and one key is changed.
  await page.evaluate(async () => {
    const now = await window.ravvel.settings.get()
    window.fake.push('settingsChanged', { ...now, language: 'fr' })
  })
  await by(page, 'set-languages').getByText('Français').waitFor()
  await page.close()
})

test('a Mac takes fn from the helper, offers keys without it, and says when they can’t be saved', async () => {
  const page = await openSettings('shortcuts')
  // Plays the helper: fn and the right ⌘ reach the page as `shortcutsKey` pushes, not as key
  // events of the browser.
  const helperKey = (name: string, down: boolean) =>
    page.evaluate((key) => window.fake.push('shortcutsKey', key), { name, down })
  // What the page told the helper about recording: true at the start, false at the end. `[true,
  // false]` means one recording, opened and closed once.
  const asked = () =>
    page.evaluate(() =>
      window.fake.calls.filter(({ key }) => key === 'shortcutsRecording').map(({ args }) => args[0]),
    )
  // The offer isn't there at first. It is pressed further down, once the dictation key has become
  // the right ⌘.
  expect(await by(page, 'shortcut-no-fn').count()).toBe(0)

  await by(page, 'shortcut-change-translate').click()
  // The two halves come by different ways, fn from the helper and T from the browser, and must be
  // joined into one shortcut.
  await helperKey('fn', true)
  await by(page, 'shortcut-rec').getByText('fn').waitFor()
  await page.keyboard.press('t')
  await expect.poll(() => saved(page)).toMatchObject({ shortcuts: { translate: ['fn', 'T'] } })
  expect(await asked()).toEqual([true, false])

  await by(page, 'shortcut-change-dictate').click()
  // The browser's ⌘ isn't taken as a dictation key. The page names keys that would do and goes on
  // recording, so the helper's `rightCommand` still counts.
  await page.keyboard.press('Meta')
  await by(page, 'shortcut-problem').getByText('Press fn, right ⌥, left ⌥, right ⌘').waitFor()
  await helperKey('rightCommand', true)
  await by(page, 'shortcut-rec').waitFor({ state: 'detached' })
  expect(await saved(page)).toEqual({ hotkey: 'rightCommand' })

  // Trades fn for ⌃ and ⌥, so `['fn', 'T']` from above becomes `['⌃', '⌥', 'T']`. The offer goes
  // once it has been taken.
  await by(page, 'shortcut-no-fn').click()
  await expect.poll(() => saved(page)).toMatchObject({ shortcuts: { translate: ['⌃', '⌥', 'T'] } })
  await by(page, 'shortcut-no-fn').waitFor({ state: 'detached' })

  // A combination that is fine in itself now fails at saving, which needs its own sentence in the
  // same place.
  await page.evaluate(() => {
    window.fake.answers.settingsSet = () => Promise.reject(new Error('The disk is full'))
  })
  await by(page, 'shortcut-change-ask').click()
  await page.keyboard.press('Meta+k')
  await by(page, 'shortcut-problem').getByText('Couldn’t save this shortcut').waitFor()
  // Another window has the keyboard now.
  await by(page, 'shortcut-change-ask').click()
  // No key is pressed here: the event alone has to end the recording.
  await page.evaluate(() => window.fake.push('shortcutsCancelled'))
  await by(page, 'shortcut-rec').waitFor({ state: 'detached' })
  await page.close()
})

test('keys show where they lie, on the keyboard at hand and on others', async () => {
  const page = await openSettings('shortcuts')
  await by(page, 'shortcut-edit').locator('.key-hint').focus()
  // Leaving and coming back by Tab makes the last focus one that the keyboard gave, not the
  // script.
  await page.keyboard.press('Shift+Tab')
  await page.keyboard.press('Tab')
  const hint = page.locator('.key-hint-popover')
  await hint.getByText('Hold right ⌥ Option, then press E.').waitFor()
  // The arrow turns the hint to another keyboard, where the same key is called Alt instead of ⌥
  // Option.
  await page.keyboard.press('ArrowLeft')
  await hint.getByText('Hold right Alt, then press E.').waitFor()
  await page.keyboard.press('Escape')
  // `hint` is looked up anew at each use, so the old popover has to be gone before the next one is
  // read.
  await hint.waitFor({ state: 'detached' })
  await by(page, 'mouse-button-forward').hover()
  await hint.getByText('nearer the front').waitFor()
  await page.close()
})

test('the microphone test asks for what it lacks, and no late level brings it back', async () => {
  const page = await openSettings('microphone', { platform: 'win32' })
  const hint = by(page, 'mic-test-hint')
  const action = by(page, 'mic-test-action')
  // Speaks for the helper to the newest test, whose `probeId` is the first argument of the last
  // `micTestStart`. The button must have been pressed before, or there is no call to read.
  const tell = (state: MicTestState) =>
    page.evaluate((told) => {
      const { args } = window.fake.calls.filter(({ key }) => key === 'micTestStart').at(-1)!
      window.fake.push('micTestState', { probeId: String(args[0]), state: told })
    }, state)
  // Levels now come from `tell` alone, as the usual start would push one every 100 ms and upset
  // the counts. The stop never settles, which holds the page between asking for the end and
  // reaching it.
  await page.evaluate(() => {
    Object.assign(window.fake.answers, { micTestStart: () => null, micTestStop: () => new Promise(() => {}) })
  })

  await action.click()
  await tell({ phase: 'testing', level: 0.5, quiet: false })
  await expect.poll(() => page.locator('.mic-meter [data-lit]').count()).toBe(12)
  // While a test runs, another microphone can’t be chosen.
  expect(await by(page, 'microphone-desk').getAttribute('aria-disabled')).toBe('true')
  await action.click()
  // A late level, after the stop was asked for. Even the loudest must light no bar and leave
  // “Stopping the test” in place.
  await tell({ phase: 'testing', level: 1, quiet: false })
  await hint.getByText('Stopping the test').waitFor()
  expect(await page.locator('.mic-meter [data-lit]').count()).toBe(0)
  // An error does count while stopping: it ends the wait, and the button becomes the way to the
  // system’s settings.
  await tell({ phase: 'error', problem: 'permissionDenied' })
  await action.getByText('Open Windows Settings').waitFor()
  // News about the permissions is enough to take the problem back and offer the test again.
  await page.evaluate(async () => {
    window.fake.push('permissionsChanged', await window.ravvel.permissions.get())
  })
  await action.getByText('Start test').waitFor()

  // The helper refuses a microphone that has just gone.
  await page.evaluate(() => {
    // The refusal isn't an error here: saving resolves with the settings as they were, so the page
    // has to see from the answer that `desk` wasn't taken.
    window.fake.answers.settingsSet = () => window.ravvel.settings.get()
  })
  await by(page, 'microphone-desk').click()
  await by(page, 'microphone-refused').getByText('couldn’t be selected').waitFor()
  // `microphone: null` in the made-up settings is the system's own choice, and the mark has to
  // stay there.
  expect(await by(page, 'microphone-system').getAttribute('aria-checked')).toBe('true')
  await page.close()
})

test('with all notifications off, turning one kind on leaves the other off', async () => {
  // Three ways of writing an application: an `.exe` name, a plain name and a bundle id. The chips
  // must show a readable name for each.
  const silencedMeetingApps = ['ms-teams.exe', 'google-chrome', 'com.google.Chrome.canary']
  const page = await openSettings('notifications', {
    settings: { meetingNotifications: false, silencedMeetingApps },
  })
  const chips = await page.locator('.app-chip').allTextContents()
  expect(chips).toEqual(['Microsoft Teams', 'Google Chrome', 'Google Chrome Canary'])
  // Both kinds stand at true in the made-up settings, held back by the main switch. Turning one on
  // therefore saves three keys: the main switch on, this kind on and the other off, or that one
  // would come on unasked.
  await by(page, 'notif-scheduled-toggle').click()
  const on = { meetingNotifications: true, scheduledMeetingNotifications: true }
  await expect.poll(() => saved(page)).toEqual({ ...on, autoDetectedMeetingNotifications: false })

  await by(page, 'notif-autodetect-toggle').click()
  // Part of an id is enough: `us.zoom` finds `us.zoom.xos`.
  await by(page, 'notif-app-picker-input').fill('us.zoom')
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
  await by(page, 'silenced-app-us.zoom.xos').waitFor()
  // A choice empties the field but leaves the menu open, so Escape is needed to close it.
  expect(await by(page, 'notif-app-picker-input').inputValue()).toBe('')
  await page.keyboard.press('Escape')
  await by(page, 'notif-app-picker-menu').waitFor({ state: 'detached' })
  await by(page, 'unsilence-us.zoom.xos').click()
  // Taking the added one away leaves the three from the start, in their old order.
  await expect.poll(() => saved(page)).toEqual({ silencedMeetingApps })
  // Removing a chip mustn't bring the menu back.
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
    // The refusal is in place before the device appears, so no press can meet the usual answer.
    window.fake.answers.wsRemoveDevice = () => ({ ok: false, message: 'You are offline.' })
    window.fake.push('accountChanged', { ...account, deviceList: [device] })
  })
  await by(page, 'set-devices').click()
  await by(page, 'device-remove-d1').click()
  // The first press just asks. The focus moves to the button that confirms, so Enter is the second
  // press.
  expect(await focused(page)).toBe('device-remove-go')
  await page.keyboard.press('Enter')
  await by(page, 'devices-problem').getByText('You are offline.').waitFor()
  // After a refusal the computer must still be there to remove, not gone as if it had worked.
  await by(page, 'device-remove-d1').waitFor()
  await page.close()
})

test('AI tools are connected elsewhere, followed until they are, and disconnected with all their clients', async () => {
  const page = await openSettings('aiTools')
  await by(page, 'ai-connect-gemini').click()
  await by(page, 'ai-command').getByText('gemini mcp add').waitFor()
  // Closing the command doesn't end the waiting. The row has to go on asking, since the new client
  // below is announced by no event.
  await page.keyboard.press('Escape')
  await by(page, 'ai-gemini').getByText('Waiting').waitFor()
  await page.evaluate(async () => {
    const before = await window.ravvel.tools.list()
    // This also narrows the type: `connections` is there just when `ok` is true.
    if (!before.ok) return
    const [claude] = before.connections
    // The client calls itself `gemini-cli` and has to be matched with the row named `gemini`.
    const gemini = { ...claude!, id: 'c-g', client: { ...claude!.client, name: 'gemini-cli' } }
    window.fake.answers.toolsList = () => ({ ...before, connections: [...before.connections, gemini] })
  })
  await by(page, 'ai-disconnect-gemini').waitFor()

  await page.evaluate(() => {
    const remove = window.fake.answers.toolsRemove!
    // One client is removed as usual and the other is refused. The page must ask for both, and a
    // half success must still be told as a problem.
    window.fake.answers.toolsRemove = (id) =>
      id === 'c-Claude' ? remove(id) : { ok: false, message: 'You are offline.' }
  })
  await by(page, 'ai-claude').getByText('Claude and 1 more').waitFor()
  await by(page, 'ai-disconnect-claude').click()
  await by(page, 'ai-error').getByText('You are offline.').waitFor()
  expect(await calls(page, 'toolsRemove')).toEqual([['c-Claude'], ['c-Claude Desktop']])
  await page.close()
})

test('Google’s calendar is waited for, comes first once it is connected, and goes back to its place', async () => {
  const page = await openSettings('sources', { platform: 'linux' })
  // Looked up afresh at each poll, so it follows the rows as they change places.
  const first = () =>
    page.locator('[data-test="sources-list"] .setting-row').first().getAttribute('data-test')
  await expect.poll(first).toBe('source-google-calendar')
  await by(page, 'calendar-disconnect').click()
  await expect.poll(first).toBe('source-gmail')
  // The usual `calendarConnect` says ok and connects nothing, so the row has to wait for the
  // browser.
  await by(page, 'calendar-connect').click()
  await by(page, 'source-google-calendar').getByText('Finish connecting in your browser').waitFor()
  await page.evaluate(() => {
    const calendar = { configured: true, connected: true, account: 'Work' }
    // Replaced before the push: `calendarChanged` carries no data, so the page has to read
    // `calendarGet` again, and that must already give the new state.
    window.fake.answers.calendarGet = () => ({ ok: true, ...calendar })
    window.fake.push('calendarChanged')
  })
  await expect.poll(first).toBe('source-google-calendar')
  expect(await by(page, 'source-apple-calendar').count()).toBe(0)
  await page.close()
})

test('an account goes only after its address was typed, and stays when the person thinks again', async () => {
  const page = await openSettings('account')
  await by(page, 'account-delete').click()
  await by(page, 'account-delete-field').fill('mira@example.com')
  expect(await by(page, 'account-delete-go').isDisabled()).toBe(true)
  // Spaces around the address and capitals don't matter for the comparison. What is sent has lost
  // the spaces and kept the capitals.
  await by(page, 'account-delete-field').fill(' MIRA.lindqvist@example.com ')
  await page.keyboard.press('Enter')
  await by(page, 'account-deleting').getByText('will be deleted on').waitFor()
  expect(await calls(page, 'meSchedule')).toEqual([['MIRA.lindqvist@example.com']])
  expect(await by(page, 'account-delete').count()).toBe(0)
  await by(page, 'account-keep').click()
  await by(page, 'account-delete').waitFor()

  // Counted beforehand, so that the read caused by `focus` can be told from the earlier ones.
  const reads = (await calls(page, 'meDeletion')).length
  await page.evaluate(() => {
    const blockers = [{ workspaceId: 'w', name: 'North Studio', members: 6 }]
    window.fake.answers.meDeletion = () => ({ ok: true, deleteAt: null, blockers })
    window.dispatchEvent(new Event('focus'))
  })
  // Without this wait the dialog could open on the old answer, which had no blockers.
  await expect.poll(async () => (await calls(page, 'meDeletion')).length).toBeGreaterThan(reads)
  await by(page, 'account-delete').click()
  await by(page, 'account-delete-blocked').getByText('North Studio').waitFor()
  // Even the right address doesn't free the button while a workspace stands in the way.
  await by(page, 'account-delete-field').fill('mira.lindqvist@example.com')
  expect(await by(page, 'account-delete-go').isDisabled()).toBe(true)
  await page.close()
})

test('“no” to training holds here until the account knows it', async () => {
  const page = await openSettings('data')
  await page.evaluate(() => {
    // The usual handler is parked among the answers as `fine`, because the variables of one
    // `evaluate` are gone in the next.
    const set = window.fake.answers.settingsSet!
    Object.assign(window.fake.answers, {
      fine: set,
      settingsSet: () => Promise.reject(new Error('You are offline')),
    })
  })
  await by(page, 'training').click()
  await by(page, 'training-row').getByText('Retry to apply the opt-out').waitFor()
  // Unlike the accent in the first test, this choice isn't turned back when saving fails: the
  // switch keeps showing “no”.
  expect(await by(page, 'training').getAttribute('aria-checked')).toBe('false')
  await page.evaluate(() => {
    const { answers } = window.fake
    answers.settingsSet = (answers as { fine?: typeof answers.settingsSet }).fine
  })
  await by(page, 'retry-training-opt-out').click()
  await by(page, 'retry-training-opt-out').waitFor({ state: 'detached' })
  // The retry sends the same request as the first press, with no other key.
  expect(await saved(page)).toEqual({ training: false })
  expect(await by(page, 'training').isEnabled()).toBe(true)
  await page.close()
})

test('history goes after the word was typed, and only what is ticked comes from another application', async () => {
  const page = await openSettings('data')
  await by(page, 'delete-history').click()
  await by(page, 'delete-field').fill('remove')
  // Enter in the field mustn't get round the check, so after a wrong word nothing has been asked.
  await page.keyboard.press('Enter')
  expect(await calls(page, 'dataDeleteHistory')).toEqual([])
  await by(page, 'delete-field').fill('DELETE')
  await by(page, 'delete-go').click()
  await by(page, 'data-line').getByText('Deleted 60 dictations').waitFor()

  const run = by(page, 'competitor-import-run-wispr_flow')
  await by(page, 'competitor-opt-history-wispr_flow').uncheck()
  await run.click()
  // The receipt leaves out what came to 0, so neither notes nor dictations are named.
  await by(page, 'competitor-receipt-wispr_flow').getByText('Imported 208 words, 9 snippets.').waitFor()
  const [[request]] = (await calls(page, 'competitorImportRun')) as [[object]]
  // `includeNotes` is false though nobody unticked it; the detection offers 0 notes.
  expect(request).toMatchObject({ includeDictionary: true, includeNotes: false, includeHistory: false })
  // With the last tick gone there is nothing to import, so the button locks.
  await by(page, 'competitor-opt-library-wispr_flow').uncheck()
  expect(await run.isDisabled()).toBe(true)
  // The picked folder answers with no sources. The one found before must stay on the page all the
  // same.
  await by(page, 'competitor-pick-folder').click()
  await page.getByText('No Wispr Flow or Typeless database found in that folder.').waitFor()
  await by(page, 'competitor-source-wispr_flow').waitFor()

  // One that still runs is waited for by whoever comes back.
  await page.evaluate(() => {
    const { answers } = window.fake
    // The old detection is kept and wrapped, so the source stays the same but for `isImporting`.
    const detect = answers.competitorImportDetect!
    answers.competitorImportDetect = async () => {
      const found = await detect()
      return { ...found, sources: found.sources.map((it) => ({ ...it, isImporting: true })) }
    }
    answers.competitorImportRun = () => new Promise(() => {})
  })
  // Leaving and coming back makes the page detect again, and it must take up the running import
  // from that answer.
  await by(page, 'back').click()
  await by(page, 'set-data').click()
  await run.getByText('Importing').waitFor()
  await page.close()
})

test('a voice that is chosen elsewhere is marked, and downloads go after a second press', async () => {
  const page = await openSettings('voice')
  const marked = () => page.locator('.voices [aria-current="true"]').getAttribute('data-test')
  const choice = page.locator('[data-test^="listen-voice-"]').nth(1)
  // Chosen by its place, so the test needs no voice's name. The poll below first makes sure that
  // it isn't the marked one already.
  const other = await choice.getAttribute('data-test')
  await expect.poll(marked).not.toBe(other)
  // The voice is passed as an argument, since the function runs in the page and can't see the
  // test's variables.
  await page.evaluate(
    async (voice) => {
      window.fake.push('settingsChanged', { ...(await window.ravvel.settings.get()), voice })
    },
    other!.replace('listen-voice-', ''),
  )
  await expect.poll(marked).toBe(other)

  await by(page, 'listen-downloads-remove').click()
  // Moving the focus away takes the question back, so the next press asks again instead of
  // removing.
  await page.keyboard.press('Tab')
  await by(page, 'listen-downloads-remove').click()
  await by(page, 'listen-downloads-remove-go').click()
  await page.getByText('Download an item from its').waitFor()
  await by(page, 'listen-download-all').click()
  await page.getByText('Everything is downloaded').waitFor()
  await page.close()
})

test('an update that is ready stays, and a service address that is none is refused', async () => {
  const page = await openSettings('about')
  const state = () => by(page, 'update-row').getAttribute('data-state')
  await by(page, 'update-check').click()
  await by(page, 'update-row').getByText('Checked just now').waitFor()
  // The button has to keep the focus through the check.
  expect(await focused(page)).toBe('update-check')
  await page.evaluate(() =>
    window.fake.push('updateChanged', { state: 'downloading', version: '2', percent: 1 }),
  )
  // The push says 1 and the bar shows 4, so the bar doesn't give the bare percentage at its low
  // end.
  await expect.poll(() => by(page, 'update-progress').getAttribute('value')).toBe('4')
  await page.evaluate(() => window.fake.push('updateChanged', { state: 'downloaded', version: '2' }))
  await by(page, 'update-install').waitFor()
  expect(await state()).toBe('downloaded')

  const address = by(page, 'service-url-input')
  // `localhost:8790` parses as an address with the scheme `localhost:`, the second has a scheme
  // that isn't taken, and the third has no host. Each time the field returns to the saved address.
  for (const wrong of ['localhost:8790', 'ftp://example.com', 'https://']) {
    await address.fill(wrong)
    await address.press('Enter')
    await by(page, 'service-url-error').getByText('Enter a valid http:// or https:// address.').waitFor()
    expect(await address.inputValue()).toBe('http://localhost:8790')
  }
  // Undefined means that `settingsSet` wasn't called at all, so no wrong address got as far as
  // saving.
  expect(await saved(page)).toBeUndefined()
  await address.fill(' https://api.example.com ')
  await address.press('Enter')
  await expect.poll(() => saved(page)).toEqual({ serviceUrl: 'https://api.example.com' })
  await page.close()
})

test('without a network every page still stands, and says what it couldn’t read', async () => {
  const page = await openSettings(null)
  await page.evaluate(() => {
    // Failure comes in three shapes: `ok: false` with a sentence to show, null, and a rejected
    // promise. For the last two the page needs words of its own, as “Couldn’t load voices” below.
    const refused = { ok: false as const, message: 'You are offline.' }
    const none = () => null
    Object.assign(window.fake.answers, {
      toolsList: () => refused,
      calendarGet: () => refused,
      meDeletion: () => refused,
      listenVoices: none,
      settingsLanguages: none,
      settingsTraining: () => Promise.reject(new Error('offline')),
    })
  })
  const sentences = {
    languages: 'Couldn’t load the languages',
    notifications: 'You are offline.',
    voice: 'Couldn’t load voices',
    sources: 'You are offline.',
    aiTools: 'You are offline.',
    account: 'You are offline.',
    data: 'We couldn’t load your training choice.',
  }
  // One key serves three times: for the row, for the page and for the sentence expected there.
  for (const [name, sentence] of Object.entries(sentences)) {
    await by(page, `set-${name}`).click()
    await by(page, `page-${name}`).getByText(sentence).waitFor()
    await by(page, 'back').click()
  }
  await by(page, 'set-about').click()
  // This time the calendar gives no answer at all, neither yes nor no. The list must still say
  // “None connected” instead of waiting for it.
  await page.evaluate(() => {
    window.fake.answers.calendarGet = () => new Promise(() => {})
  })
  await by(page, 'back').click()
  await by(page, 'set-sources').getByText('None connected').waitFor()
  await page.close()
})

test('beside a call, a control stands under what explains it', async () => {
  // Opened without `openSettings`, which has no way to set the size of the window.
  const page = await gallery.open('show=app&page=settings', { width: 400, height: 760 })
  const row = page.locator('[data-test="set-appearance"]')
  const bottom = await row.locator('small').evaluate((it) => it.getBoundingClientRect().bottom)
  const control = page.locator('[data-test="appearance-system"]')
  // Measured on the screen: the control's top edge must lie lower than the bottom of the
  // explaining text, which fails if they share a line.
  expect(await control.evaluate((it) => it.getBoundingClientRect().top)).toBeGreaterThan(bottom)
  await page.close()
})
