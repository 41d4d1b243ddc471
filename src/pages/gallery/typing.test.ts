/*
 * Types into the made-up application as a person would, interrupts that in different ways, and
 * checks that no text is lost, doubled or put in the wrong place. Each test opens its own page in
 * a shared browser. What interrupts the typing is a click, a key, or something done behind the
 * page through `window.fake`, such as a rename or the end of a recording. Results are read from
 * the fake's stored notes or from the field itself, and polled where saving takes a moment.
 */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type GalleryBrowser, openGalleryBrowser } from './browser'

let gallery: GalleryBrowser
beforeAll(async () => {
  gallery = await openGalleryBrowser()
})
afterAll(() => gallery?.close())

/**
 * A locator is looked up anew at each use, so one kept in a constant still finds its element after
 * the page was drawn again.
 */
const at = (page: Page, id: string) => page.locator(`[data-test="${id}"]`)
const FINISHED = 'show=app&page=notes&note=n-made-0'
/**
 * Reads the stored note and not the screen, so a match proves that the text was saved. An id
 * without a note makes the call throw.
 */
const typedIn = (page: Page, note: string) =>
  page.evaluate(async (id) => (await window.fake.answers.notesGet!(id))!.typed, note)
const titleOf = (page: Page, note: string) =>
  page.evaluate(async (id) => (await window.fake.answers.notesGet!(id))!.title, note)

/** How a page is left without a key that would save what is typed. */
const LEAVING: Record<string, (page: Page) => Promise<unknown>> = {
  'to another page': (page) => at(page, 'nav-home').click(),
  'to another part of the note': (page) => at(page, 'view-my-notes').click(),
  'as the bar opens something': (page) => page.evaluate(() => window.fake.push('appNavigate', 'home')),
  'as the application quits': (page) => page.evaluate('saveFields()'),
  'as the window closes': (page) => page.evaluate(() => void window.dispatchEvent(new Event('pagehide'))),
}

// Each entry becomes a test of its own: its key fills the `%s` in the title, its function is the
// `leave` that is called twice, once for the thought and once for the title.
test.each(Object.entries(LEAVING))(
  'a thought and a title are kept when somebody goes %s',
  async (_how, leave) => {
    const page = await gallery.open(FINISHED)
    await at(page, 'add-thoughts-input').click()
    await page.keyboard.type('Ask about the paper')
    await leave(page)
    // The thought has to stand on a new line behind the note's last words, and the `$` allows
    // nothing after it.
    await expect.poll(() => typedIn(page, 'n-made-0')).toMatch(/final texts\nAsk about the paper$/)

    // Some ways of leaving lead off the note or to another part of it, so the test returns before
    // it goes on to the title.
    await page.evaluate(() => window.fake.push('appNavigate', 'notes', 'n-made-0'))
    await at(page, 'note-title').click()
    await page.keyboard.press('End')
    await page.keyboard.type(', at last')
    await leave(page)
    await expect.poll(() => titleOf(page, 'n-made-0')).toBe('The autumn issue, at last')
    // Saving the title must neither drop the thought nor add it a second time. The poll above has
    // already waited for the save, so one look is enough.
    expect(await typedIn(page, 'n-made-0')).toMatch(/final texts\nAsk about the paper$/)
    await page.close()
  },
)

test('who looks something up in another window goes on with the same thought', async () => {
  const page = await gallery.open(FINISHED)
  await at(page, 'add-thoughts-input').click()
  await page.keyboard.type('Ask Priya')
  // The page's own focus stays where it is then.
  const look = () => document.activeElement!.dispatchEvent(new FocusEvent('focusout', { bubbles: true }))
  // Only the event is made up and the caret stays in the field, so the next keys continue behind
  // "Ask Priya".
  await page.evaluate(look)
  await expect.poll(() => typedIn(page, 'n-made-0')).toMatch(/final texts\nAsk Priya$/)
  await page.keyboard.type(' about paper')
  await page.keyboard.press('Enter')
  // The longer text has to replace what the first save stored. Had it been added as a line of its
  // own, "Ask Priya" would stand between "final texts" and this line, and the pattern would fail.
  await expect.poll(() => typedIn(page, 'n-made-0')).toMatch(/final texts\nAsk Priya about paper$/)
  await page.close()
})

test('a title stays with whoever types it, also when the write-up brings its own', async () => {
  const page = await gallery.open('show=app&page=notes&note=n-made-2')
  await at(page, 'note-title').fill('Contract with the')
  await page.evaluate(() => window.fake.answers.notesRename!('n-made-2', 'Meeting notes'))
  // The new name has to be on the page before the typing goes on. Otherwise the title could be
  // finished before the rename arrives, and the test would prove nothing.
  await page.getByRole('strong').getByText('Meeting notes').waitFor()
  await page.keyboard.type(' printer')
  await page.keyboard.press('Enter')
  await expect.poll(() => titleOf(page, 'n-made-2')).toBe('Contract with the printer')
  await page.close()
})

test('who writes while the recording ends by itself writes on, in the same place', async () => {
  const page = await gallery.open('show=app&page=notes&notes=recording&note=n-live')
  // The words run from `word0` to `word59`, 409 characters with their spaces. At 10 ms each they
  // take at least four seconds, long enough for the recording to end in between.
  const words = Array.from({ length: 60 }, (_, place) => `word${place}`).join(' ')
  // The `void` drops the promise, so `evaluate` returns without waiting until the recording has
  // been wound up.
  const end = () => page.evaluate(() => void window.fake.answers.notesStop!())
  await page.locator('.note-typed [contenteditable]').click()
  await page.keyboard.press('Control+a')
  // Left without `await` on purpose: the keys keep coming while the lines below end the recording,
  // and `typing` is awaited after that.
  const typing = page.keyboard.type(words, { delay: 10 })
  // `word9` is the tenth word, so some fifty are still to come when the recording ends.
  await page.locator('.note-typed').getByText('word9').waitFor()
  await end()
  await typing
  await at(page, 'note-done').waitFor()
  // Nothing is clicked first. The full stop lands right behind `word59` only if focus and caret
  // outlived the change to the finished note.
  await page.keyboard.type('.')
  await expect.poll(() => typedIn(page, 'n-live')).toBe(`${words}.`)
  await at(page, 'view-enhanced').click()
  await at(page, 'enhanced-canvas').waitFor()
  await page.close()
})

test('a title that somebody types as the recording ends by itself is theirs', async () => {
  const page = await gallery.open('show=app&page=notes&notes=recording&note=n-live')
  await at(page, 'note-title').click()
  await page.keyboard.press('Control+a')
  await page.keyboard.type('Contract with')
  await page.evaluate(() => void window.fake.answers.notesStop!())
  await at(page, 'note-done').waitFor()
  // The rest is typed without another click, so the title field must still have the focus after
  // the recording has ended.
  await page.keyboard.type(' the printer')
  await page.keyboard.press('Enter')
  await expect.poll(() => titleOf(page, 'n-live')).toBe('Contract with the printer')
  await at(page, 'enhanced-canvas').waitFor()
  await page.close()
})

test('what is typed after something was spoken stands behind it', async () => {
  const page = await gallery.open('show=app&page=notes')
  await at(page, 'notes-quick').click()
  // Keys go to whatever has the focus, so typing must wait until the editor has taken it.
  await page.locator('.ProseMirror:focus').waitFor()
  // The test doesn't know the id of the note it has just made and takes the first row, which
  // relies on the new note standing at the top of the list.
  const [id] = await page.evaluate(async () =>
    (await window.fake.answers.notesList!('')).rows.map((it) => it.id),
  )
  // Adds the words to the note from outside the editor. `evaluate` passes on a single argument,
  // hence the pair.
  const speak = (text: string) =>
    page.evaluate(([to, said]) => void window.fake.answers.notesAppendQuick!(to, said), [id!, text] as const)
  await speak('We meet.')
  await page.locator('.ProseMirror').getByText('We meet.').waitFor()
  await page.keyboard.type('Second thing.')
  await page.keyboard.press('Enter')
  // Spoken and typed pieces become paragraphs with a blank line between them, and the empty
  // paragraph that Enter opened leaves no trace in the stored text.
  await expect.poll(() => typedIn(page, id!)).toBe('We meet.\n\nSecond thing.')
  await speak('We planned to go.')
  await page.locator('.ProseMirror').getByText('planned').waitFor()
  // The caret was in the empty paragraph when the spoken words came in. It has to be behind them
  // now, or the third thing would stand before them.
  await page.keyboard.type('Third thing.')
  await expect
    .poll(() => typedIn(page, id!))
    .toBe('We meet.\n\nSecond thing.\n\nWe planned to go.\n\nThird thing.')
  await page.close()
})

test('no letter is lost where they come faster than the page is drawn', async () => {
  const page = await gallery.open('show=app&page=listen')
  await at(page, 'listen-add').click()
  await at(page, 'listen-add-field').waitFor()
  // Playwright's own keyboard waits for each key to be handled. A DevTools session, which only
  // Chromium offers, can send them without that pause.
  const keyboard = await page.context().newCDPSession(page)
  const text = 'Nobody had noticed how the rain came in. '.repeat(4)
  // All 164 characters are sent before the first answer is awaited, so several can arrive between
  // two drawings of the page.
  await Promise.all(
    [...text].map((key) => keyboard.send('Input.dispatchKeyEvent', { type: 'char', text: key })),
  )
  expect(await at(page, 'listen-add-field').inputValue()).toBe(text)
  await page.close()
})

test('a changed mail waits until it was copied, also for the next start', async () => {
  const page = await gallery.open(FINISHED)
  const body = at(page, 'followup-body')
  await at(page, 'write-followup-email').click()
  await body.fill('Dear Jonas, the paper is here.')
  await at(page, 'post-transcript-toggle').click()
  await at(page, 'write-followup-email').click()
  expect(await body.inputValue()).toBe('Dear Jonas, the paper is here.')
  // A reload clears the page's memory, so the changed mail can only come back from storage that
  // outlives it.
  await page.reload()
  await at(page, 'write-followup-email').click()
  expect(await body.inputValue()).toBe('Dear Jonas, the paper is here.')
  await at(page, 'followup-copy').click()
  await at(page, 'followup-copy').getByText('Copied').waitFor()
  // Copying ends the waiting, but the text stays in view until the mail is closed. Only the next
  // opening brings a different one.
  expect(await body.inputValue()).toBe('Dear Jonas, the paper is here.')
  await at(page, 'followup-close').click()
  await at(page, 'write-followup-email').click()
  await expect.poll(() => body.inputValue()).not.toBe('Dear Jonas, the paper is here.')
  await page.close()
})

test('a question that isn’t sent stays in its field, however that goes', async () => {
  const page = await gallery.open(FINISHED)
  const field = at(page, 'ask-input')
  await at(page, 'note-done').waitFor()
  await page.evaluate(() => window.fake.push('appNavigate', 'notes', 'ask'))
  await field.waitFor()
  // No field is clicked before typing, neither here nor after the changes of view below, so each
  // view has to take the focus itself. The question grows through three of them: "How", then "
  // many", then " copies".
  await page.keyboard.type('How')
  await at(page, 'ask-zoom').click()
  await at(page, 'ask-full').waitFor()
  await page.keyboard.type(' many')
  await page.keyboard.press('Escape')
  await at(page, 'ask-drawer-toggle').click()
  await page.keyboard.type(' copies')
  await page.keyboard.press('Enter')
  await at(page, 'ask-drawer').getByText('How many copies').waitFor()
  expect(await field.inputValue()).toBe('')

  await at(page, 'nav-listen').click()
  await at(page, 'listen-row-l-1').click()
  const ask = at(page, 'listen-ask')
  const question = at(page, 'listen-ask-input')
  await ask.click()
  await question.waitFor()
  await page.keyboard.type('Who is')
  await page.keyboard.press('Escape')
  await ask.click()
  await question.waitFor()
  // The field has to come back with its text and with the caret behind it, or this would not
  // complete "Who is".
  await page.keyboard.type(' that?')
  expect(await question.inputValue()).toBe('Who is that?')
  await page.close()
})

test('a name that somebody types in a dialog is there again, also where the write-up has brought one', async () => {
  const page = await gallery.open(FINISHED)
  const show = async () => {
    for (const press of ['note-more', 'menu-organize', 'menu-rename']) await at(page, press).click()
  }
  await show()
  await at(page, 'note-name-field').fill('Contract')
  await page.evaluate(() => window.fake.answers.notesRename!('n-made-0', 'Meeting notes'))
  // A press in the corner of the page, beside the dialog, closes it without giving up the typed
  // name. Cancel, further down, does give it up, and then the new title shows.
  await page.mouse.click(5, 5)
  await page.getByRole('strong').getByText('Meeting notes').waitFor()
  await show()
  expect(await at(page, 'note-name-field').inputValue()).toBe('Contract')
  await at(page, 'dialog-cancel').click()
  await show()
  expect(await at(page, 'note-name-field').inputValue()).toBe('Meeting notes')
  await page.close()
})

/** Dialogs with the field in which people go on after a press beside them. */
const DIALOGS: Array<[page: string, open: string[], field: string]> = [
  ['snippets', ['add-snippet'], 'snippet-say'],
  ['dictionary', ['add-word'], 'word-field'],
  ['dictionary', ['import-words'], 'import-paste'],
  ['listen', ['listen-add'], 'listen-add-field'],
  ['home', ['nav-invite'], 'ws-emails'],
  ['notes&note=n-made-0', ['note-more', 'menu-organize', 'menu-rename'], 'note-name-field'],
]

test.each(DIALOGS)(
  '%s: after a press beside the dialog of %o, its text is there again',
  async (place, open, name) => {
    // The place goes into the query as it is, which lets the last entry, `notes&note=n-made-0`,
    // name a note along with its page.
    const page = await gallery.open(`show=app&page=${place}`)
    const field = at(page, name)
    const show = async () => {
      // Where several elements carry the same mark, a click on the bare locator would fail, so the
      // first is taken.
      for (const press of open) await at(page, press).first().click()
      await field.waitFor()
    }
    await show()
    const before = await field.inputValue()
    await field.fill('One')
    await page.mouse.click(5, 5)
    // Waits until the old field is gone. Otherwise `show` could find that one and take the dialog
    // for open again.
    await field.waitFor({ state: 'detached' })
    await show()
    await field.focus()
    await page.keyboard.type(' two')
    expect(await field.inputValue()).toBe('One two')
    await page.getByRole('button', { name: 'Cancel' }).click()
    await show()
    // After Cancel the field holds what it held at the first opening, which need not be empty: a
    // note's name is already there.
    expect(await field.inputValue()).toBe(before)
    await page.close()
  },
)

test('what is typed in a note’s popovers waits there, too', async () => {
  const page = await gallery.open('show=app&page=notes&note=n-made-3')
  const fields: Array<[open: string[], field: string]> = [
    [['meta-meeting-pill'], 'add-attendee-input'],
    [['meta-folder-pill', 'folder-create'], 'folder-new-input'],
  ]
  for (const [open, name] of fields) {
    for (const press of open) await at(page, press).click()
    await at(page, name).fill('Ana')
    await page.mouse.click(600, 740)
    await at(page, name).waitFor({ state: 'detached' })
    // Only the first press is repeated. For the folder this means that the field for its name is
    // there at once, without choosing to create one again.
    await at(page, open[0]!).click()
    expect(await at(page, name).inputValue()).toBe('Ana')
    // Closes the popover, so that it isn't in the way of the next round.
    await page.keyboard.press('Escape')
  }
  await page.close()
})
