/*
 * Uses the bar, the main pages, the sidebar and the dialogs as a person would, and checks focus,
 * position and size as well as the requests that result. All tests share the browser opened in
 * beforeAll, and each opens its own page with a query string and, where it matters, a window size.
 * The page's other side is window.fake: a test swaps a function in answers, pushes an event so
 * that the page reads again, and then looks at the page or at the recorded calls. Checks poll
 * where the result comes later. Where something must not change, the test first waits until the
 * change would have happened.
 */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { movesWindow } from '../../../companions/host/page/drag-area'
import { type GalleryBrowser, openGalleryBrowser } from './browser'

let gallery: GalleryBrowser
beforeAll(async () => {
  gallery = await openGalleryBrowser()
})
afterAll(() => gallery?.close())

/**
 * The rectangles expected in the Linux test follow from this size, so they change with it.
 */
const BAR = { width: 440, height: 168 }
/**
 * Keeps only the first argument of each request. The photo test needs three and therefore reads
 * window.fake.calls itself.
 */
const calls = (page: Page, key: string) =>
  page.evaluate((wanted) => window.fake.calls.filter((it) => it.key === wanted).map((it) => it.args[0]), key)
/**
 * Is content with a matching request at any point so far. Where the latest one counts, the tests
 * look at the end of the list with at(-1).
 */
const asked = (page: Page, key: string, wanted: unknown) =>
  expect.poll(() => calls(page, key)).toContainEqual(wanted)
/**
 * Reads the attribute of the focused element itself, so the result is null when that element has
 * none, even if something around it does.
 */
const focused = (page: Page) => page.evaluate(() => document.activeElement?.getAttribute('data-test'))

test('the bar follows a dictation, and its buttons ask for what they show', async () => {
  const page = await gallery.open('show=bar', BAR)
  // Each view is built on readyView anew, so nothing from the step before carries over: a flag
  // such as quiet lasts only until the next show.
  const show = (view: object) =>
    page.evaluate((change) => window.fake.push('barView', { ...window.readyView, ...change }), view)
  const pill = (state: string) => page.locator(`.pill[data-state="${state}"]`)

  await pill('idle').hover()
  await pill('launcher').locator('[data-button="dictate"]').click()
  await asked(page, 'barAction', 'dictate')
  await asked(page, 'barInteractive', true)
  // Moving to the corner takes the pointer off the pill. The bar has to shrink back and also say
  // that it no longer wants clicks, hence the look at the latest barInteractive.
  await page.mouse.move(1, 1)
  await pill('idle').waitFor()
  await expect.poll(async () => (await calls(page, 'barInteractive')).at(-1)).toBe(false)

  await show({ phase: 'preparing' })
  await pill('prep').getByText('Starting').waitFor()
  // 72 seconds are shown as 1:12.
  await show({ phase: 'listening', secs: 72, levels: [0.2, 0.8] })
  await pill('listen').getByText('1:12').waitFor()
  await pill('listen').locator('[data-button="finish"]').click()
  await asked(page, 'barAction', 'finish')
  await show({ phase: 'listening', secs: 5, levels: [0], quiet: true })
  await page.mouse.move(1, 1)
  await page.getByText('Can’t hear you').waitFor()
  await show({ phase: 'polishing' })
  await pill('think').waitFor()

  await show({
    toast: { kind: 'cancelled', text: 'Transcript cancelled', action: { label: 'Undo', does: 'undo' } },
  })
  await page.getByRole('button', { name: 'Undo' }).click()
  await asked(page, 'barAction', 'undo')
  await pill('idle').hover()
  await page.mouse.move(1, 1)
  await expect.poll(async () => (await calls(page, 'barInteractive')).at(-1)).toBe(false)
  // This view has no toast any more. Its element stays in the page with the old text and merely
  // loses data-shown, so the wait below asks for attached and not for visible.
  await show({})
  await page
    .locator('.bar-toast:not([data-shown])')
    .getByText('Transcript cancelled')
    .waitFor({ state: 'attached' })
  await page.close()
})

test('the bar reads a text aloud to its end', async () => {
  const page = await gallery.open('show=bar&fakeAudio=1', BAR)
  const report = async () => (await calls(page, 'barReadReport')).at(-1)
  // Two pieces of 2 seconds each are read at double rate, so each takes 1 second of the clock that
  // the test moves by hand.
  await page.evaluate(() => {
    const chunks = ['a', 'b'].map((id) => ({ id, chars: 40, seconds: 2 }))
    window.fake.push('barRead', { op: 'start', id: 'r1', chunks, voice: 'ada', rate: 2 })
  })
  await expect.poll(report).toMatchObject({ index: 0, status: 'playing', duration: 2, rate: 2 })
  // One second at rate 2 uses up the first piece, and the report moves on to index 1. The duration
  // in the reports stays 2, as it is not divided by the rate.
  await page.evaluate(() => window.__ravvelClock!(1))
  await expect.poll(report).toMatchObject({ index: 1, status: 'playing' })
  await page.evaluate(() => window.__ravvelClock!(1))
  // At the end the index stays on the last piece, and done tells that nothing follows.
  await expect.poll(report).toMatchObject({ index: 1, done: true })
  await page.close()
})

test('on Linux the window is told which parts to show and to take clicks, until everything has settled', async () => {
  const page = await gallery.open('show=bar&platform=linux', BAR)
  const rects = async () => (await calls(page, 'floatingHitRects')).at(-1)
  // The idle pill is centred in the 440 wide window: 198 + 44 / 2 = 220. Its lower edge is at 145
  // + 9 = 154, which leaves 14 below it.
  await expect.poll(rects).toEqual([{ x: 198, y: 145, width: 44, height: 9 }])
  await page.evaluate(() => window.fake.push('barView', { ...window.readyView, phase: 'listening' }))
  // The larger pill keeps the same centre and lower edge: 145 + 150 / 2 = 220 and 122 + 32 = 154.
  // It grows upwards and to both sides.
  await expect.poll(rects).toEqual([{ x: 145, y: 122, width: 150, height: 32 }])
  await page.evaluate(() =>
    window.fake.push('barView', { ...window.readyView, phase: 'listening', quiet: true }),
  )
  // The notice about the silence is a part of its own, so a second rectangle joins that of the
  // pill.
  await expect.poll(rects).toHaveLength(2)
  await page.close()
})

test('Escape closes what was opened last, and a text survives the menu over it', async () => {
  const page = await gallery.open('only=dialogs&platform=linux')
  const dialog = page.locator('[data-test="example-dialog"]')
  await page.click('[data-test="open-dialog"]')
  await page.keyboard.type('Customer calls')
  await page.click('[data-test="menu-in-dialog"]')
  await page.locator('.menu').waitFor()
  await page.keyboard.press('ArrowUp')
  expect(await page.evaluate(() => document.activeElement?.textContent)).toBe('Delete')

  // The first Escape may close only the menu. The dialog stays with its text, and the focus
  // returns to the button that opened the menu.
  await page.keyboard.press('Escape')
  await expect.poll(() => page.locator('.menu').count()).toBe(0)
  expect(await focused(page)).toBe('menu-in-dialog')
  expect(await dialog.locator('input').inputValue()).toBe('Customer calls')

  // Now the dialog is the last thing open. When it goes, the focus returns to the button on the
  // page.
  await page.keyboard.press('Escape')
  await expect.poll(() => dialog.count()).toBe(0)
  await expect.poll(() => focused(page)).toBe('open-dialog')
  await page.close()
})

test('a dialog has the focus while its menu and the page behind are still there for screen readers, and gives it back once the page is there again; closed quickly, it leaves no dead page', async () => {
  const page = await gallery.open('show=app&page=history')
  // An inert root can be neither focused nor clicked, and screen readers do not find it. It is
  // right behind an open dialog and must not outlast it.
  const isDead = () => page.evaluate(() => document.querySelector<HTMLElement>('#root')!.inert)
  const dialog = page.locator('.dialog')
  await page.locator('[data-testid="history-row"]').first().click()
  await page.evaluate(() => {
    const root = document.querySelector<HTMLElement>('#root')!
    // Holds what the observer last saw, not the present state. Observers run only after the
    // current script has finished, so if the page became usable and got the focus in one go, this
    // is still true and the result is "with the page". If the focus comes in a later step, it is
    // already false and the result is "later".
    let isOut = false
    const look = () => {
      isOut = root.inert
    }
    new MutationObserver(look).observe(root, { attributes: true })
    document.addEventListener('focusin', ({ target }) => {
      // Focus outside the dialog is the way back, and each such event overwrites the one before.
      // The check at the end therefore reads the last return.
      if (!(target as Element).closest('.dialog')) {
        document.body.dataset.back = isOut ? 'with the page' : 'later'
        return
      }
      // They look when the page has done its work.
      const isThere = (what: string) => document.querySelector(`${what}:not([inert])`) !== null
      setTimeout(() => {
        document.body.dataset.heard = `menu ${isThere('.menu')}, page ${isThere('#root')}`
      })
    })
  })
  // Opens the report by keyboard alone, through the menu, so that the menu has the focus just
  // before the dialog takes it.
  const openReport = async () => {
    await page.focus('[data-test="dictation-more"]')
    await page.keyboard.press('Enter')
    await page.focus('[data-test="dictation-report"]')
    await page.keyboard.press('Enter')
    await dialog.waitFor()
  }
  await openReport()
  await expect.poll(isDead).toBe(true)
  expect(await page.evaluate(() => document.body.dataset.heard)).toBe('menu true, page true')

  await page.keyboard.press('Escape')
  // Escape follows as soon as the dialog is there, without waiting for the page behind to become
  // inert. A step of the opening that comes late could otherwise leave the page inert for good.
  for (let round = 0; round < 5; round++) {
    await openReport()
    await page.keyboard.press('Escape')
    await dialog.waitFor({ state: 'detached' })
  }
  // One more slow round after the quick ones: the page must still go inert and come back, and the
  // menu button must get the focus.
  await openReport()
  await expect.poll(isDead).toBe(true)
  await page.keyboard.press('Escape')
  await expect.poll(isDead).toBe(false)
  await expect.poll(() => focused(page)).toBe('dictation-more')
  expect(await page.evaluate(() => document.body.dataset.back)).toBe('later')
  await page.close()
})

test('what opens over the title area can be pressed there', async () => {
  // The window is low so that the dialog reaches up into the title area.
  const page = await gallery.open('show=app&page=history&platform=linux', { width: 880, height: 320 })
  // Tests a point 10 pixels inside the element's upper left corner. movesWindow is handed to the
  // browser as source text, so it can use only its argument and what the browser offers, nothing
  // else from its own module.
  const moves = async (selector: string) => {
    const { x, y } = (await page.locator(selector).boundingBox())!
    return page.evaluate(movesWindow, { clientX: x + 10, clientY: y + 10 })
  }
  await page.locator('[data-testid="history-row"]').first().click()
  expect(await moves('.top-bar')).toBe(true)
  await page.click('[data-test="dictation-more"]')
  // There, a press closes the menu.
  await expect.poll(() => moves('.top-bar')).toBe(false)
  await page.click('[data-test="dictation-report"]')
  await page.locator('.dialog').waitFor()
  expect(await moves('.dialog')).toBe(false)
  await page.close()
})

test('Home stands still while somebody is at its practice field, and a second visit begins with what it showed', async () => {
  const page = await gallery.open('show=app&page=home&home=new')
  const field = page.locator('[data-test="home-step-field"]')
  const top = async () => (await field.boundingBox())!.y
  await field.focus()
  const before = await top()
  await page.evaluate(() => {
    const { answers, push } = window.fake
    const { homeGet } = answers
    // The old answer is spread first and the changed fields after it, so the rest of Home stays as
    // it was. It was taken out of answers beforehand, or the new function would call itself.
    answers.homeGet = async () => ({
      ...(await homeGet!()),
      dictated: true,
      greeting: 'Well said',
      step: 'listen',
      grid: { streak: '1-day streak', weeks: [], today: { week: 0, day: 0 } },
    })
    push('historyChanged')
  })
  await field.fill('My first words.')
  // One request came from opening the page, the second from the pushed event.
  await expect.poll(async () => (await calls(page, 'homeGet')).length).toBe(2)
  // Two frames give the new answer time to be drawn, if it were going to be. Only then does an
  // unchanged position show that Home held it back.
  await page.evaluate(() => new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn))))
  expect(await top()).toBe(before)
  // What is pressed on the way out of the field still gets its click.
  await page.click('[data-test="home-mobile-open"]', { delay: 50 })
  await page.click('[data-test="get-mobile-close"]')
  await page.getByText('Well said').waitFor()
  await page.focus('[data-test="home-mobile-dismiss"]')
  // The button disappears by being pressed. The focus has to go to the page then, and not be lost.
  await page.keyboard.press('Enter')
  await expect.poll(() => page.evaluate(() => document.activeElement?.className)).toBe('page')

  // This promise never settles, so whatever the second visit shows can only be what was kept from
  // the first.
  await page.evaluate(() => {
    window.fake.answers.homeGet = () => new Promise(() => {})
  })
  await page.click('[data-test="nav-history"]')
  await page.click('[data-test="nav-home"]')
  await page.getByText('Well said').waitFor()

  // Not in a language that is no longer spoken.
  await page.evaluate(() => window.fake.push('uiLocale', 'en-XA'))
  // Waits until the new language is really in use, or the next visit could still be in the old
  // one.
  await expect.poll(() => page.locator('[data-test="nav-home"]').textContent()).not.toBe('Home')
  await page.click('[data-test="nav-history"]')
  await page.click('[data-test="nav-home"]')
  // The page itself must be there before the greeting is counted, as an empty screen would have
  // none either.
  await page.locator('[data-page="home"]').waitFor()
  expect(await page.getByText('Well said').count()).toBe(0)
})

test('a dictation is found by a word, opened, reported and deleted', async () => {
  const page = await gallery.open('show=app&page=history&platform=linux')
  const rows = page.locator('[data-testid="history-row"]')
  await rows.first().waitFor()

  await page.keyboard.press('Control+f')
  await page.keyboard.type('café')
  await page.getByText('10 results').waitFor()
  await expect.poll(() => rows.first().locator('mark').textContent()).toBe('café')
  // The arrow key leads from the search field into the results, and Enter opens the one it
  // reached.
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
  await page.locator('[data-test="dictation-title"]').getByText('best walking route').waitFor()

  await page.click('[data-test="dictation-more"]')
  await page.click('[data-test="dictation-add-word"]')
  await expect.poll(() => focused(page)).toBe('word-field')
  // The word dialog was opened from a menu that is gone by now, so the focus goes to the button of
  // that menu.
  await page.keyboard.press('Escape')
  await expect.poll(() => focused(page)).toBe('dictation-more')
  await page.keyboard.press('Enter')
  await page.click('[data-test="dictation-report"]')
  await page.keyboard.type('No city')
  await page.keyboard.press('Control+Enter')
  // The report begins with the typed words and then names the app. The pattern is tied to the
  // start, so nothing may stand before them.
  await expect
    .poll(async () => (await calls(page, 'historyCopy'))[0])
    .toMatch(/^What went wrong: No city\nApp: Safari/)
  await expect.poll(() => page.locator('[data-test="report-dialog"]').count()).toBe(0)

  // Deleting leads back to the search, not to the whole list: 10 results become 9, and the focus
  // is on another one that contains the word.
  await page.click('[data-test="dictation-delete"]')
  await page.getByText('9 results').waitFor()
  await expect.poll(() => page.evaluate(() => document.activeElement?.textContent)).toContain('café')
  await page.close()
})

test('a search begun further down shows its first results, and goes on in the field when it is cleared', async () => {
  // So many dictations make the list long enough to be scrolled by more than 2000 pixels.
  const page = await gallery.open('show=app&page=history&platform=linux&dictations=400')
  await page.locator('[data-testid="history-row"]').first().waitFor()
  const scrolled = () => page.evaluate(() => document.querySelector('main')!.scrollTop)
  await page.locator('main').hover()
  await page.mouse.wheel(0, 2500)
  await expect.poll(scrolled).toBeGreaterThan(2000)
  await page.keyboard.press('Control+f')
  await page.keyboard.type('café')
  await page.getByText(/^\d+ results/).waitFor()
  // Looked at once without polling: by the time the number of results shows, the list must already
  // be at its top.
  expect(await scrolled()).toBe(0)

  // With these words nothing is found, which brings up the button for clearing. That button
  // vanishes when pressed, so the focus has to move to the field.
  await page.keyboard.type(' in winter')
  await page.click('[data-test="history-none-clear"]')
  expect(await focused(page)).toBe('history-search')
  await page.close()
})

// The keys are written as one string and split at the spaces, so the second round presses
// ArrowDown and then Enter.
test.each(['Enter', 'ArrowDown Enter'])(
  '%s opens what was typed, however quickly it follows',
  async (keys) => {
    const page = await gallery.open('show=app&page=history&platform=linux')
    await page.locator('[data-testid="history-row"]').first().waitFor()
    await page.keyboard.press('Control+f')
    await page.keyboard.type('projector')
    // Nothing is awaited between typing and these keys, so they may come before the results. They
    // still have to open the dictation that matches the word, not the one that was first before
    // the search.
    for (const key of keys.split(' ')) await page.keyboard.press(key)
    await page.locator('[data-test="dictation-title"]').getByText('Book the venue').waitFor()
    await expect.poll(() => page.evaluate(() => document.activeElement?.tagName)).toBe('H1')

    await page.click('[data-test="back"]')
    await expect
      .poll(() => page.evaluate(() => document.activeElement?.textContent))
      .toContain('Ask Priya about the projector')
    await page.close()
  },
)

test('the History stays where it was read, whatever is opened, added or deleted above', async () => {
  const page = await gallery.open('show=app&page=history&dictations=400')
  const list = page.locator('main')
  await page.locator('[data-testid="history-row"]').first().waitFor()
  // Scrolls in small steps with pauses, so that further dictations can be loaded on the way down.
  for (let step = 0; step < 12; step++) {
    await list.hover()
    await page.mouse.wheel(0, 700)
    await page.waitForTimeout(30)
  }
  /** The first row that is wholly in sight, and where. */
  const place = () =>
    page.evaluate(() => {
      const top = document.querySelector('main')!.getBoundingClientRect().top
      const rows = [...document.querySelectorAll('[data-testid="history-row"]')]
      const row = rows.find((it) => it.getBoundingClientRect().top >= top)!
      return { text: row.textContent, top: Math.round(row.getBoundingClientRect().top) }
    })
  const before = await place()
  expect(before.top).toBeGreaterThan(0)

  await page.evaluate(() => {
    // The outer function takes the present answer as its argument and so keeps it after
    // historyPage has been replaced.
    window.fake.answers.historyPage = ((answer) => (request) => {
      const found = answer!(request) as Awaited<ReturnType<NonNullable<typeof answer>>>
      // Only the first page, which is asked for without a cursor, gets the new dictation.
      // Otherwise it would appear again in every page that follows.
      if (request.cursor) return found
      const fresh = { ...found.items[0]!, id: 'fresh', formatted: 'Said just now' }
      return { ...found, items: [fresh, ...found.items] }
    })(window.fake.answers.historyPage)
    window.fake.push('historyChanged')
  })
  // The new row is added far above what is in sight, so there is nothing to wait for but time.
  await page.waitForTimeout(400)
  // The same row must be at the same pixel, even though the list above it has grown by one.
  expect(await place()).toEqual(before)

  // The click lands 30 pixels below the upper edge of the row that was found, and opens it. Going
  // back has to restore the same place.
  await page.mouse.click(700, before.top + 30)
  await page.click('[data-test="back"]')
  await expect.poll(place).toEqual(before)
  await page.close()
})

test('a row is one Tab stop; arrow keys reach its buttons and the others, and it leaves the focus to the next', async () => {
  const page = await gallery.open('show=app&page=history&platform=linux')
  const rows = page.locator('[data-testid="history-row"]')
  await rows.nth(2).waitFor()
  // Gives the number of the row that holds the focus, counted from 0, and the name of the focused
  // element. [1, null] is the second row itself, as opposed to one of its buttons, and -1 means
  // that no row has the focus.
  const at = () =>
    page.evaluate(() => {
      const rows = [...document.querySelectorAll('[data-testid="history-row"]')]
      const place = rows.findIndex((it) => it.contains(document.activeElement))
      return [place, document.activeElement?.getAttribute('data-test')]
    })
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key)
    return at()
  }
  await rows.first().getByRole('button').first().focus()
  // Tab goes straight to the next row and passes by the buttons of the first, which only the arrow
  // keys reach.
  expect(await press('Tab')).toEqual([1, null])
  expect(await press('ArrowDown', 'ArrowRight')).toEqual([2, 'history-row-copy-btn'])
  // The button changes to Copied after Enter and has to keep the focus while it does.
  expect(await press('Enter')).toEqual([2, 'history-row-copy-btn'])
  await rows.nth(2).getByText('Copied').first().waitFor()
  // Going up from a button leads to the row above as such, not to the same button in it.
  expect(await press('ArrowRight', 'ArrowUp')).toEqual([1, null])

  // This is the row below the focused one. After the deletion it has moved from index 2 to 1, and
  // it must have the focus there.
  const second = await rows.nth(2).locator('.history-text').textContent()
  await page.keyboard.press('Shift+F10')
  await page.getByRole('menuitem', { name: 'Delete' }).press('Enter')
  await expect.poll(() => rows.nth(1).locator('.history-text').textContent()).toBe(second)
  expect(await at()).toEqual([1, null])

  const { x, y } = (await rows.nth(3).boundingBox())!
  await page.mouse.click(x + 200, y + 40, { button: 'right' })
  const menu = (await page.locator('.menu').boundingBox())!
  // A right click opens the menu with its corner at the pointer. Both sides are rounded, because
  // positions on the page can be fractions.
  expect([menu.x, menu.y].map(Math.round)).toEqual([x + 200, y + 40].map(Math.round))
  expect(await page.getByRole('menuitem').count()).toBe(4)
  await page.keyboard.press('Escape')
  expect(await at()).toEqual([3, null])
  await page.close()
})

test('a range that is picked while Home is read again stays, and what was read shows', async () => {
  const page = await gallery.open('show=app&page=home')
  const month = page.locator('[data-test="home-range-month"]')
  await month.waitFor()
  await page.evaluate(() => {
    const { answers, push } = window.fake
    const { homeGet } = answers
    // The new answer takes a second, which leaves time to pick another range before it arrives.
    answers.homeGet = async () => {
      const home = await homeGet!()
      await new Promise((done) => setTimeout(done, 1000))
      return { ...home, greeting: 'Well said' }
    }
    push('historyChanged')
  })
  // The second request must be under way before the range is picked, as that is the overlap in
  // question.
  await expect.poll(async () => (await calls(page, 'homeGet')).length).toBe(2)
  await month.click()
  await page.getByText('Well said').waitFor()
  expect(await month.getAttribute('aria-selected')).toBe('true')
  await page.close()
})

test('History that stays open overnight renames its days', async () => {
  const page = await gallery.open('show=app&page=home')
  // The clock is replaced before History opens, so that the timers which that page sets run on it
  // and can be moved on.
  await page.clock.install()
  await page.click('[data-test="nav-history"]')
  const newest = page.locator('.list-heading').first()
  const before = await newest.textContent()
  await page.clock.fastForward('24:00:00')
  await expect.poll(() => newest.textContent()).not.toBe(before)
  await page.close()
})

test('a photo is cropped to a square before it is sent', async () => {
  const page = await gallery.open('only=pictures')
  // The picture is drawn in the browser and comes back as base64 text, as evaluate can return only
  // plain values. The part before the comma is the data URL's header and is cut off.
  const photo = await page.evaluate(() => {
    const canvas = Object.assign(document.createElement('canvas'), { width: 600, height: 300 })
    canvas.getContext('2d')!.fillRect(0, 0, 600, 300)
    return canvas.toDataURL('image/png').split(',')[1]!
  })
  const file = { name: 'me.png', mimeType: 'image/png', buffer: Buffer.from(photo, 'base64') }
  await page.setInputFiles('input[type="file"]', file)
  // With :enabled the click waits until the picture can be saved.
  await page.click('[data-test="crop-save"]:enabled')
  // The bytes are decoded in the browser to measure the picture really sent. Until there is a
  // request the result is null, and the poll goes on.
  const sent = () =>
    page.evaluate(async () => {
      const [target, bytes, type] = window.fake.calls.find((it) => it.key === 'photoSet')?.args ?? []
      if (!bytes) return null
      const { width, height } = await createImageBitmap(new Blob([bytes as BlobPart]))
      return { target, type, width, height }
    })
  // The square takes the shorter side: 600 by 300 becomes 300 by 300. It is sent as JPEG although
  // a PNG was picked.
  await expect.poll(sent).toEqual({ target: { kind: 'me' }, type: 'image/jpeg', width: 300, height: 300 })
  await page.close()
})

test('the sidebar is hidden by its button when zoomed in, too; it peeks and stays under the pointer', async () => {
  const page = await gallery.open('show=app&page=home')
  await page.click('[data-test="folders-toggle"]')
  // Half of 1200 by 760, which is what is left of that window at double zoom. The sidebar that is
  // hidden here must stay hidden at full size.
  await page.setViewportSize({ width: 600, height: 380 })
  await page.click('[data-test="side-toggle"]')
  await page.setViewportSize({ width: 1200, height: 760 })
  await expect.poll(() => page.locator('.sidebar').count()).toBe(0)
  // The pointer starts in the middle, so that the next move really arrives at the edge.
  await page.mouse.move(600, 300)
  await page.mouse.move(5, 300)
  await page.locator('.sidebar-floating').waitFor()
  // The pointer is now well away from the edge but still over the sidebar. After 250 ms it must
  // not have closed, or the click below would find nothing.
  await page.mouse.move(120, 300)
  await page.waitForTimeout(250)
  await page.click('.sidebar-floating [data-test="nav-listen"]')
  await page.getByRole('heading', { name: 'Listen' }).waitFor()
  expect(await page.locator('.sidebar').count()).toBe(0)

  await page.mouse.move(600, 300)
  await page.mouse.move(5, 300)
  await page.click('.sidebar-floating .folder-row')
  await page.getByRole('heading', { name: 'Customer calls' }).waitFor()
  expect(await page.locator('.sidebar').count()).toBe(0)
  await page.close()
})

test('titles, and the choices below them, are whole in a window that is zoomed in four times', async () => {
  // A window of 880 by 760 has 220 by 190 left when it is zoomed in four times.
  const page = await gallery.open('show=app&page=home', { width: 220, height: 190 })
  const cut = () =>
    page.evaluate(() => {
      const texts = [...document.querySelectorAll('main h1, main [role="radio"]')]
      // A text is cut when it is wider than its own box, or when its box goes beyond the right
      // edge of the window.
      const isCut = (it: Element) =>
        it.scrollWidth > it.clientWidth || it.getBoundingClientRect().right > innerWidth
      // Without this entry a page that has not been drawn yet would pass, as it has no cut texts
      // either.
      return texts.length > 0 ? texts.filter(isCut).map((it) => it.textContent) : ['nothing is there yet']
    })
  for (const name of ['home', 'notes', 'workspace']) {
    await page.evaluate((wanted) => window.__ravvelTest!({ page: wanted, id: '', sub: '', open: '' }), name)
    await page.locator(`[data-page="${name}"]`).waitFor()
    await expect.poll(cut, { message: name }).toEqual([])
  }
  await page.close()
})

test('beside a call, where the window is narrow, the rows of each list have room for what they hold', async () => {
  const page = await gallery.open('show=app&page=listen', { width: 400, height: 760 })
  // Gives the widths of the rows that are under 100 pixels or reach beyond the window, so an empty
  // list is the good result.
  const narrow = (selector: string) =>
    page.evaluate(
      (wanted) =>
        Array.from(document.querySelectorAll(wanted), (it) => it.getBoundingClientRect())
          .filter(({ width, right }) => width < 100 || right > innerWidth)
          .map(({ width }) => width),
      selector,
    )
  for (const [name, row] of [
    ['listen', '.listen-row-text'],
    ['dictionary', '.entry-text'],
    ['snippets', '.entry-text, .library-chip'],
  ] as const) {
    await page.click(`[data-test="nav-${name}"]`)
    // :is() keeps the selectors together. With a plain comma, the part after it would be searched
    // for in the whole document and not just on this page.
    const rows = `[data-page="${name}"] :is(${row})`
    await page.locator(rows).first().waitFor()
    expect(await narrow(rows), name).toEqual([])
  }
  await page.close()
})

test('that an update is ready can be read in languages that need more room for it', async () => {
  const page = await gallery.open('show=app&page=home&update&locale=pl', { width: 880, height: 560 })
  // The Polish word makes sure that the translated title is measured. The difference below is 0 as
  // long as the text fits its box.
  const title = page.locator('.update-title', { hasText: 'gotowa' })
  expect(await title.evaluate((it) => it.scrollWidth - it.clientWidth)).toBe(0)
  await page.close()
})

test('the sidebar keeps the focus while screens change with nothing blank between, and when it is hidden', async () => {
  const page = await gallery.open('show=app&page=home')
  await page.locator('main').waitFor()
  await page.evaluate(() => {
    // Runs after every change of the page's elements and marks the body if there is not exactly
    // one main. The mark is never removed, so even a short gap can be found afterwards. Setting
    // the class does not call the observer again, because attributes are not observed.
    const look = () => document.querySelectorAll('main').length !== 1 && document.body.classList.add('blank')
    new MutationObserver(look).observe(document.body, { childList: true, subtree: true })
  })
  await page.focus('[data-test="nav-history"]')
  await page.keyboard.press('Enter')
  await page.getByRole('heading', { name: 'History' }).waitFor()
  expect(await page.locator('.blank').count()).toBe(0)
  expect(await focused(page)).toBe('nav-history')
  await page.focus('[data-test="side-toggle"]')
  await page.keyboard.press('Enter')
  // The edge for peeking appears when the sidebar is hidden. It need not be visible, so being
  // attached is enough.
  await page.locator('.peek-edge').waitFor({ state: 'attached' })
  expect(await focused(page)).toBe('side-toggle')
  await page.close()
})

test('notes folders are made, renamed and deleted in the sidebar', async () => {
  const page = await gallery.open('show=app&page=home&platform=linux')
  const folder = (name: string) => page.locator('.folder-row', { hasText: name })
  await page.click('[data-test="folders-toggle"]')
  await page.click('[data-test="folder-new"]')
  // Differs from the existing folder Customer calls only in case, and is refused while it is being
  // typed, before Enter.
  await page.keyboard.type('customer CALLS')
  await page.locator('[data-test="folder-name-error"]').getByText('already exists').waitFor()
  await page.keyboard.press('Control+a')
  await page.keyboard.type('Autumn')
  await page.keyboard.press('Enter')
  await page.getByRole('heading', { name: 'Autumn' }).waitFor()
  await expect.poll(() => folder('Autumn').getAttribute('aria-current')).toBe('page')

  await page.getByRole('button', { name: 'Autumn menu' }).click()
  await page.getByRole('menuitem', { name: 'Rename folder' }).click()
  await page.keyboard.type('Winter')
  await page.keyboard.press('Enter')
  // exact rules out a longer name that merely ends in Winter, which would appear if typing had
  // added to the old name.
  await page.getByRole('button', { name: 'Winter menu', exact: true }).click()
  await page.getByRole('menuitem', { name: 'Delete folder' }).click()
  await page.click('[data-test="folder-delete-go"]')
  await expect.poll(() => folder('Winter').count()).toBe(0)
  await page.close()
})

test('every page has its title in the same place, and no dialog reaches up to the window’s buttons', async () => {
  const page = await gallery.open('show=app&page=history&platform=linux', { width: 880, height: 560 })
  const tops: Record<string, number> = {}
  for (const name of ['history', 'notes', 'listen', 'dictionary', 'snippets', 'style', 'settings']) {
    await page.evaluate((wanted) => window.__ravvelTest!({ page: wanted, id: '', sub: '', open: '' }), name)
    const title = page.locator(`[data-page="${name}"] h1:visible`)
    tops[name] = (await title.boundingBox())!.y
  }
  // A set keeps equal values once, so a size of 1 means that all titles are at the same height.
  // The message lists the heights by page and shows which one differs.
  expect(new Set(Object.values(tops)).size, JSON.stringify(tops)).toBe(1)

  // A title that is read out has the focus, and is nothing to press.
  await page.evaluate(() => window.__ravvelTest!({ page: 'workspace', id: '', sub: '', open: '' }))
  const outline = page.locator('h1:focus-visible').evaluate((it) => getComputedStyle(it).outlineStyle)
  expect(await outline).toBe('none')

  await page.evaluate(() => window.__ravvelTest!({ page: 'home', id: '', sub: '', open: 'share' }))
  // The dialog must begin below the window's buttons, and its body must show everything without
  // scrolling. A dialog that kept clear of the buttons by cutting its content would fail the
  // second part.
  const isFree = () =>
    page.evaluate(() => {
      const bottom = document.querySelector('.window-controls')!.getBoundingClientRect().bottom
      const body = document.querySelector('.dialog-body')!
      return body.parentElement!.offsetTop >= bottom && body.scrollHeight <= body.clientHeight
    })
  await expect.poll(isFree).toBe(true)
  await page.close()
})

test('the page follows the theme, the accent and the language while it runs', async () => {
  const page = await gallery.open('show=app&page=history')
  // Joins the data attributes of the root element with the colour that the styles make of them, so
  // a theme that is set but has no effect is noticed, too.
  const root = () =>
    page.evaluate(() => {
      const { documentElement: it } = document
      return { ...it.dataset, button: getComputedStyle(it).getPropertyValue('--primary') }
    })
  await expect.poll(root).toMatchObject({ theme: 'dark', accent: 'mono', button: '#fff' })
  await page.evaluate(async () => {
    // A page that asks again hears the same.
    window.fake.answers.themeChanged = () => 'light'
    window.fake.push('themeChanged', 'light')
    // The accent goes through the settings as a person's choice would, while the theme and the
    // language come as events from outside.
    await window.ravvel.settings.set({ accent: 'emerald' })
    window.fake.push('uiLocale', 'en-XA')
  })
  await expect.poll(root).toMatchObject({ theme: 'light', accent: 'emerald', button: '#047857' })
  await expect.poll(() => page.locator('h1').textContent()).not.toBe('History')
  await page.close()
})
