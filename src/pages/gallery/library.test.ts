/*
 * Drives the library pages in a real browser against made-up answers, and checks both what people
 * see and which requests the page made. The tests share one browser, and each opens a page of its
 * own, so changes in one don't reach the next. Where timing or failure matters, a test replaces a
 * single answer in `window.fake.answers` while the page runs. Requests are looked up afterwards in
 * the log the page keeps.
 */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type GalleryBrowser, openGalleryBrowser } from './browser'

let gallery: GalleryBrowser
beforeAll(async () => {
  gallery = await openGalleryBrowser()
})
// If the browser never opened, `gallery` is still unset, and the question mark keeps a second
// error from hiding the first.
afterAll(() => gallery?.close())

/**
 * Gives the arguments of each call with this key, in the order of the log. The callback runs
 * inside the page and can't see variables from here, so the key is handed over as an argument.
 */
const calls = (page: Page, key: string) =>
  page.evaluate((wanted) => window.fake.calls.filter((it) => it.key === wanted).map((it) => it.args), key)
const test$ = (page: Page, id: string) => page.locator(`[data-test="${id}"]`)

test('a list comes into the dictionary from a file and the clipboard, and the library is read once for it', async () => {
  const page = await gallery.open('show=app&page=dictionary')
  await test$(page, 'import-words').click()
  // Spreadsheets save such files.
  const file = Buffer.from('\uFEFFMisspelling,Correct\r\nteh,the\r\nZürich\r\npgvector', 'utf16le')
  // The bytes are UTF-16 with a byte order mark, and the extension is in capitals, so reading it
  // as UTF-8 or comparing the name exactly would fail.
  await test$(page, 'import-file-input').setInputFiles({ name: 'W.CSV', mimeType: 'text/csv', buffer: file })
  await test$(page, 'import-paste').fill('zürich, Łukasz')
  // File and pasted text count together. New are "teh → the", "Zürich" and "Łukasz"; "pgvector" is
  // in the dictionary already. The header row is no entry, and "zürich" is the same word as
  // "Zürich".
  await test$(page, 'import-preview').getByText('3 new entries ready · 1 already in dictionary').waitFor()
  // Taken just before submitting, so that earlier reads of the library don't count.
  const before = (await calls(page, 'libraryGet')).length
  await test$(page, 'import-submit').click()
  await test$(page, 'import-summary').getByText('Imported 3 words').waitFor()
  // One call with two arguments, the entries and the visibility. The spelling that came first,
  // "Zürich", is the one kept.
  expect(await calls(page, 'libraryImport')).toEqual([[['teh → the', 'Zürich', 'Łukasz'], 'private']])
  await test$(page, 'import-done').click()
  await test$(page, 'word-row').getByText('Łukasz').waitFor()
  expect((await calls(page, 'libraryGet')).length - before).toBeLessThanOrEqual(1)
  // One byte more than 3 * 1024 * 1024, the smallest file that has to be refused.
  const large = { name: 'l.txt', mimeType: 'text/plain', buffer: Buffer.alloc(3 * 1024 * 1024 + 1, 'a') }
  await test$(page, 'import-words').click()
  await test$(page, 'import-file-input').setInputFiles(large)
  await page.getByText('File exceeds the 3 MB limit.').waitFor()
})

test('quick choices of a style build on each other, and typed instructions outlive a change of kind', async () => {
  const page = await gallery.open('show=app&page=style')
  await page.evaluate(() => {
    // Slows the answer down by 300 ms, so that the second choice can be made before the first is
    // confirmed. The page then has to build on its own choice and not on what the library last
    // said.
    const { answers } = window.fake
    const set = answers.librarySetStyle!
    answers.librarySetStyle = async (...args) => {
      await new Promise((resolve) => setTimeout(resolve, 300))
      return set(...args)
    }
  })
  await test$(page, 'style-formatting-open').click()
  await test$(page, 'opt-capitals-on').click()
  await test$(page, 'opt-emoji-leftOut').click()
  await test$(page, 'style-formatting-done').click()
  // The made-up library replaces picks whole, so the last call must carry both, or the first would
  // be lost.
  await expect
    .poll(async () => (await calls(page, 'librarySetStyle')).at(-1))
    .toEqual(['messaging', 'casual', { capitals: 'on', emoji: 'leftOut' }])
  await test$(page, 'style-instructions-messaging').fill('all lowercase')
  // Leaves the kind straight after typing; the text must still be saved, and under the kind it was
  // typed for.
  await test$(page, 'style-email').click()
  await expect.poll(() => calls(page, 'styleInstructionsSave')).toContainEqual(['messaging', 'all lowercase'])
  // This text comes from the made-up library, so the typed one hasn't moved over to the other
  // kind.
  expect(await test$(page, 'style-instructions-email').inputValue()).toBe('warm but brief')
})

test('5,000 words stand there soon, and are searched', async () => {
  const page = await gallery.open('show=app&page=dictionary&words=5000')
  await test$(page, 'lib-search-open').click()
  // The last of the words, as their places run from 0 to 4999; no other word contains this text.
  await test$(page, 'lib-search').fill('Word 4999')
  await test$(page, 'word-row').getByText('Word 4999').waitFor()
  // The row may be there before the others have gone, so the count is polled.
  await expect.poll(() => test$(page, 'word-row').count()).toBe(1)
  await page.keyboard.press('Enter')
  await page.getByRole('dialog').waitFor()
  await page.keyboard.press('Escape')

  const refresh = test$(page, 'refresh-btn')
  // With an answer at once, the busy state could pass between two polls. The second makes it
  // visible, and the longer timeout below leaves room for it.
  await page.evaluate(() => {
    const { answers } = window.fake
    const get = answers.libraryGet!
    answers.libraryGet = async () => {
      await new Promise((resolve) => setTimeout(resolve, 1000))
      return get()
    }
  })
  await refresh.click()
  await expect.poll(() => refresh.getAttribute('aria-busy')).toBe('true')
  await expect.poll(() => refresh.getAttribute('aria-busy'), { timeout: 5000 }).toBe('false')
})

test('what can’t be taken is said, and nothing is saved over instructions that couldn’t be read', async () => {
  const page = await gallery.open('show=app&page=dictionary')
  await test$(page, 'add-word').click()
  // One character over the limit of 100.
  await test$(page, 'word-field').fill('x'.repeat(101))
  await page.getByText('100 characters').waitFor()
  // Tries to save in spite of the message; the check of the calls further down shows that nothing
  // was sent.
  await page.keyboard.press('Enter')
  await test$(page, 'dialog-cancel').click()
  await test$(page, 'import-words').click()
  // The name ends in `.txt` and the type is empty, so the content has to give away that this isn't
  // text.
  const picture = Buffer.from([0x89, 0x50, 0x4e, 0x47, 0, 0, 0, 13])
  await test$(page, 'import-file-input').setInputFiles({ name: 'l.txt', mimeType: '', buffer: picture })
  await page.getByText('Couldn’t read that file.').waitFor()
  await test$(page, 'dialog-cancel').click()

  await test$(page, 'nav-snippets').click()
  await test$(page, 'add-snippet').click()
  // The phrase is filled in so that the save button is not disabled merely for want of it.
  await test$(page, 'snippet-say').fill('all of it')
  await test$(page, 'snippet-type').fill('x'.repeat(10_001))
  expect(await test$(page, 'dialog-save').isDisabled()).toBe(true)
  await test$(page, 'dialog-cancel').click()
  expect([...(await calls(page, 'libraryAddWord')), ...(await calls(page, 'libraryAddSnippet'))]).toEqual([])

  // Replaced before the style page is opened, so that its first reading already fails.
  await page.evaluate(() => {
    window.fake.answers.styleInstructionsList = () => ({ ok: false, message: 'You are offline.' })
  })
  await test$(page, 'nav-style').click()
  await test$(page, 'load-failure').waitFor()
  // With no field to type in, nobody can overwrite instructions they haven't seen.
  expect(await test$(page, 'style-instructions-messaging').count()).toBe(0)
})

test('a suggestion becomes a snippet, which its owner shares; a member changes nothing of the others', async () => {
  const page = await gallery.open('show=app&page=snippets&role=member')
  await test$(page, 'accept-suggestion').click()
  // A locator is looked up anew at each use, so it goes on finding the row after the list is
  // redrawn.
  const mine = page.locator('[data-phrase="my email"]')
  await mine.hover()
  await mine.locator('[data-test="row-share"]').click()
  await mine.getByText('Shared by you').waitFor()
  // Accepting empties the suggestions, and the tray has to go with them.
  expect(await test$(page, 'auto-snippets-tray').count()).toBe(0)

  // Matches one row, the snippet at place 1, which is both shared and owned by Jonas.
  const others = page.locator('[data-test="snippet-row"]', { hasText: 'Shared by Jonas' })
  // Pointing at the row first makes the count of zero mean something, should its buttons appear on
  // hover.
  await others.hover()
  expect(await others.locator('[data-test^="row-"]').count()).toBe(0)
  // From here on deleting fails, and the page has to show the message that came with the refusal.
  await page.evaluate(() => {
    window.fake.answers.libraryRemoveSnippet = () => ({ ok: false, message: 'It is gone already.' })
  })
  await mine.hover()
  await mine.locator('[data-test="row-delete"]').click()
  await test$(page, 'library-error').getByText('It is gone already.').waitFor()
})
