/*
 * Drives the notes page in a browser with keys and clicks, and checks both what is drawn and what
 * the page asked for. One browser is opened before the first test and shared, while each test
 * opens its own page with a query string that says what to show. The page talks to window.fake,
 * which records requests in calls, replies through the functions in answers and sends events with
 * push. A test that needs another reply swaps the answer first and acts afterwards. Since requests
 * and drawing come later than the key press, most checks poll or wait instead of looking once.
 */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type GalleryBrowser, openGalleryBrowser } from './browser'

let gallery: GalleryBrowser
beforeAll(async () => {
  gallery = await openGalleryBrowser()
})
// If opening the browser failed, gallery is still unset. The optional call keeps that error from
// being followed by a second one from here.
afterAll(() => gallery?.close())

/**
 * Gives the whole argument list of each request under one key, in the order recorded. The key is
 * handed over as an argument because the inner function runs in the browser, where this file's
 * variables do not exist.
 */
const calls = (page: Page, key: string) =>
  page.evaluate((wanted) => window.fake.calls.filter((it) => it.key === wanted).map((it) => it.args), key)
const test$ = (page: Page, id: string) => page.locator(`[data-test="${id}"]`)
/**
 * hasText finds a part of the text and ignores case. The locator is looked up again on each use,
 * so it stays usable when the list is drawn anew.
 */
const row = (page: Page, title: string) => test$(page, 'note-row').filter({ hasText: title })
/**
 * Looks from the focused element up to the nearest one with an id, itself included, so a button
 * inside a row reports the row.
 */
const focused = (page: Page) => page.evaluate(() => document.activeElement?.closest('[id]')?.id)
const press = async (page: Page, ...keys: string[]) => {
  for (const key of keys) await page.keyboard.press(key)
}

test('the keyboard alone finds a note, files and renames it, and deletes it', async () => {
  const page = await gallery.open('show=app&page=notes&platform=linux')
  await row(page, 'Harbour').waitFor()
  await press(page, 'Control+f')
  await page.keyboard.type('harbour')
  await press(page, 'Enter')
  await test$(page, 'note-done').waitFor()
  await test$(page, 'back').press('Enter')
  // Going back has to return the focus to the row the note was opened from. The arrow keys in
  // choose start there.
  await expect.poll(() => focused(page)).toBe('note-n-made-3')
  // Opens the row's menu by keyboard and takes the entry that lies the given number of steps below
  // the first: 1 moves, 2 renames, 3 deletes. It begins only when the row has the focus, which
  // also proves that the dialog before it gave the focus back. It then waits until the focus is
  // inside the menu, or the next arrow keys would still go to the row.
  const choose = async (down: number) => {
    await expect.poll(() => focused(page)).toBe('note-n-made-3')
    await press(page, 'ArrowRight', 'ArrowRight', 'Enter')
    await page.locator('[role="menu"] :focus').waitFor()
    await press(page, ...Array(down).fill('ArrowDown'), 'Enter')
  }
  await choose(2)
  await page.keyboard.type('Harbour Radio')
  await press(page, 'Enter')
  // The request holds exactly what was typed, so typing in the dialog replaces the old name and
  // does not add to it.
  await expect.poll(() => calls(page, 'notesRename')).toEqual([['n-made-3', 'Harbour Radio']])
  // The request is recorded before the dialog has gone. Without this wait the next menu could be
  // asked for while the dialog still has the focus.
  await test$(page, 'note-name-dialog').waitFor({ state: 'detached' })
  await choose(1)
  await test$(page, 'note-name-field').focus()
  // Names are compared without regard to case, so this means the existing folder Customer calls.
  // Harbour is in it already, which is why the button says Move and yet cannot be pressed.
  await page.keyboard.type('customer CALLS')
  expect(await test$(page, 'note-name-save').textContent()).toBe('Move')
  expect(await test$(page, 'note-name-save').isDisabled()).toBe(true)
  // With the addition no folder has this name any more, and Enter works. The request carries the
  // name as typed, not a folder's id.
  await page.keyboard.type(' 2')
  await press(page, 'Enter')
  await expect.poll(() => calls(page, 'notesMove')).toEqual([['n-made-3', 'customer CALLS 2']])
  await test$(page, 'note-name-dialog').waitFor({ state: 'detached' })
  await choose(3)
  await test$(page, 'note-delete-go').press('Enter')
  await row(page, 'Harbour').waitFor({ state: 'detached' })
})

test('a note that can’t be drawn takes no other with it', async () => {
  const page = await gallery.open('show=app&page=notes')
  await row(page, 'Harbour').waitFor()
  const others = await test$(page, 'note-row').count()
  // Wraps the list's answer so that the second row gets an object for a title, which cannot be
  // drawn as text. The casts to never let the wrong types past the compiler. The pushed event
  // makes the page read the list again. Harbour must not be that second row, since it is clicked
  // afterwards.
  await page.evaluate(() => {
    const answer = window.fake.answers.notesPage!
    window.fake.answers.notesPage = async (request) => {
      const found = await answer(request)
      return {
        ...found,
        rows: found.rows.map((it, index) => (index === 1 ? { ...it, title: {} as never } : it)),
      }
    }
    // From here on every note that is opened arrives as nothing but a number for its write-up, so
    // the open note fails as a whole.
    window.fake.answers.notesGet = async () => ({ writeup: 1 }) as never
    window.fake.push('notesChanged', '')
  })
  await expect.poll(() => test$(page, 'note-row').count()).toBe(others - 1)
  await row(page, 'Harbour').click()
  await test$(page, 'load-failure').waitFor()
  // Home may be a link or a button. A click refuses a locator that matches several elements, hence
  // first().
  await page
    .getByRole('link', { name: 'Home' })
    .or(page.getByRole('button', { name: 'Home' }))
    .first()
    .click()
  await test$(page, 'load-failure').waitFor({ state: 'detached' })
})

test('a quick note keeps what is typed, whatever else happens to it', async () => {
  const page = await gallery.open('show=app&page=notes')
  await test$(page, 'notes-quick').click()
  // Keys typed before the editor has the focus would be lost.
  await page.waitForSelector('.ProseMirror:focus')
  await page.keyboard.type('Lamps')
  // Spoken words arrive before the typed ones are saved.
  await page.evaluate(() => window.fake.bridge.notes.appendQuickNote('n-7', 'And a rug.'))
  // The spoken words become a paragraph of their own at the end, while the caret stays behind
  // Lamps. So " and chairs" continues the first line, and neither text overwrites the other.
  await page.keyboard.type(' and chairs')
  const stored = () => page.evaluate(async () => (await window.fake.bridge.notes.get('n-7'))?.typed)
  await expect.poll(stored).toBe('Lamps and chairs\n\nAnd a rug.')
  // Pressing the speak button must not take the focus out of the editor, so that typing can simply
  // go on.
  await test$(page, 'quick-speak').click()
  expect(await page.locator('.ProseMirror:focus').count()).toBe(1)

  // From now on each save is refused, so the exclamation mark typed next never reaches the stored
  // note. It still has to be there after leaving the note and opening it again.
  await page.evaluate(() => {
    window.fake.answers.notesType = () => ({ ok: false, message: 'Too long.' })
  })
  await page.keyboard.type('!')
  await test$(page, 'note-message').getByText('Too long.').waitFor()
  await test$(page, 'back').click()
  await row(page, 'Quick note').first().click()
  await page.locator('.ProseMirror', { hasText: 'Lamps and chairs!' }).waitFor()

  // Removes the note behind the page's back. The text on screen is then the only one left, and
  // Copy must hand over all of it, with the unsaved exclamation mark and the spoken paragraph.
  await page.evaluate(() => window.fake.bridge.notes.remove('n-7'))
  await test$(page, 'note-message').getByText('This note is gone.').waitFor()
  await test$(page, 'note-message').getByRole('button', { name: 'Copy' }).click()
  expect(await calls(page, 'notesCopyText')).toEqual([['Lamps and chairs!\n\nAnd a rug.']])
})

test('a link to a note that is gone says so, until there is something newer to say', async () => {
  const page = await gallery.open('show=app&page=notes&note=n-nowhere')
  await test$(page, 'note-message').getByText('This note is gone.').waitFor()
  // A refused start brings a message of its own, which has to take the place of the one about the
  // missing note.
  await page.evaluate(() => {
    window.fake.answers.notesStart = () => ({ ok: false, message: 'Recording did not start.' })
  })
  await test$(page, 'notes-record').click()
  await test$(page, 'note-message').getByText('Recording did not start.').waitFor()
})

test('somebody else’s note is read, and not changed', async () => {
  const page = await gallery.open('show=app&page=notes')
  // The note is made through the bridge, and then every note that is read gets another owner. The
  // old answer is kept in get first, because the new function would otherwise call itself.
  await page.evaluate(async () => {
    const { notes } = window.fake.bridge
    const note = (await notes.createQuickNote({ title: 'Theirs', typed: 'Read me' }))!
    const get = window.fake.answers.notesGet!
    window.fake.answers.notesGet = async (id) => ({ ...(await get(id))!, ownerId: 'p-1' })
    return note.id
  })
  await row(page, 'Theirs').click()
  await page.locator('.ProseMirror', { hasText: 'Read me' }).click()
  await page.keyboard.type('x')
  expect(await page.locator('.ProseMirror').textContent()).toBe('Read me')
  // The controls have to be absent, not just disabled.
  for (const control of ['quick-speak', 'note-more']) expect(await test$(page, control).count()).toBe(0)
  await test$(page, 'back').click()
  expect(await row(page, 'Design review').getByRole('button', { name: 'Note menu' }).count()).toBe(0)
})

test('a meeting waits for the computer’s sound, and then begins as it was asked for', async () => {
  const page = await gallery.open('show=app&page=notes&notes=offer')
  // The first start is refused with the permission it needs. Allowing the sound puts the original
  // answer back before it returns granted, so the start that follows succeeds.
  await page.evaluate(() => {
    const { answers } = window.fake
    const start = answers.notesStart!
    const needs = { permission: 'systemAudio', state: 'notDetermined' } as const
    answers.notesStart = () => ({ ok: false, message: '', needs })
    answers.notesAllowAudio = () => {
      answers.notesStart = start
      return 'granted'
    }
  })
  await test$(page, 'detected-start').click()
  await test$(page, 'system-audio-allow').getByText('Allow').click()
  await test$(page, 'note-live').waitFor()
  // Two requests are expected, the refused one and the one after the permission. They must be
  // equal: title and calendar event may not get lost while the permission is asked for.
  const [first, second] = await calls(page, 'notesStart')
  expect(first).toEqual([
    'meeting',
    'Planning with the printer',
    expect.objectContaining({ id: 'e-planning' }),
    null,
  ])
  expect(second).toEqual(first)
})

test('one press of the Ask shortcut counts once, and the other ⌥ types its letter', async () => {
  const page = await gallery.open('show=app&page=notes')
  await row(page, 'autumn').click()
  await test$(page, 'note-done').waitFor()
  // A press of the right key reaches the page twice, directly and a second later as toggle-ask. If
  // both counted, the window would open and close again, or close and open again. For the left key
  // nothing follows, as that press only types a letter.
  const askWith = async (alt: string) => {
    await page.keyboard.down(alt)
    await page.keyboard.press('a')
    await page.keyboard.up(alt)
    if (alt === 'AltLeft') return
    // The helper has heard it, too, and tells of it late.
    await page.waitForTimeout(1000)
    await hears('toggle-ask')
  }
  const hears = (link: string) =>
    page.evaluate((wanted) => window.fake.push('appNavigate', 'notes', wanted), link)
  const isAsking = () =>
    expect.poll(() => test$(page, 'ask-input').and(page.locator(':focus')).count()).toBe(1)
  const window$ = test$(page, 'ask-window')
  await askWith('AltLeft')
  expect(await window$.count()).toBe(0)
  await askWith('AltRight')
  await isAsking()
  await askWith('AltRight')
  await window$.waitFor({ state: 'detached' })

  // From another application it only ever opens.
  for (let press = 0; press < 2; press++) {
    await hears('ask')
    await isAsking()
  }
})

test('a title that is being typed stays when the bar opens another page', async () => {
  const page = await gallery.open('show=app&page=notes')
  await row(page, 'autumn').click()
  await test$(page, 'note-title').fill('Winter exhibition')
  // The navigation is pushed, not clicked, because a click would first take the focus out of the
  // title. Leaving the page alone has to save it.
  await page.evaluate(() => window.fake.push('appNavigate', 'home'))
  await expect.poll(async () => (await calls(page, 'notesRename')).at(-1)?.at(1)).toBe('Winter exhibition')
})

test('an answer about one note never shows in another', async () => {
  // The low window makes the note longer than its view, so that there is something to scroll.
  const page = await gallery.open('show=app&page=notes', { width: 1200, height: 400 })
  await page.evaluate(() => {
    const ask = window.fake.answers.notesAsk!
    // Holds the answer back for half a second, which leaves time to change to another note while
    // the question is still open.
    window.fake.answers.notesAsk = async (...args) => {
      await new Promise((resolve) => setTimeout(resolve, 500))
      return ask(...args)
    }
  })
  await row(page, 'autumn').click()
  // Each poll presses PageDown once more, so a press that comes before the note can scroll does no
  // harm.
  const scrolled = async () => {
    await press(page, 'PageDown')
    return page.locator('.note-scroll').evaluate((it) => it.scrollTop)
  }
  await expect.poll(scrolled).toBeGreaterThan(0)
  await test$(page, 'note-ask').click()
  await page.keyboard.type('How many copies?')
  await test$(page, 'chat-send').click()
  expect(await page.evaluate(() => document.activeElement?.tagName)).toBe('TEXTAREA')
  // The question must be on its way before the other note opens, or there would be no late answer
  // to keep out.
  await expect.poll(async () => (await calls(page, 'notesAsk')).length).toBe(1)
  await page.evaluate(() => window.fake.push('appNavigate', 'notes', 'n-made-3'))
  await page
    .getByRole('heading', { name: 'Harbour' })
    .or(page.locator('textarea', { hasText: 'Harbour' }))
    .waitFor()
  await test$(page, 'note-ask').click()
  // The answer takes at least 500 ms, so after 1300 ms it has come back. Only then does its
  // absence from this note's window mean anything.
  await page.waitForTimeout(1300)
  expect(await test$(page, 'ask-window').getByText('400 copies').count()).toBe(0)
})

test('the newest answer is in view, however soon it comes', async () => {
  const page = await gallery.open('show=app&page=notes')
  await page.evaluate(async () => {
    const { answers } = window.fake
    // The answer is fetched once beforehand, so that the replacement can give it at a chosen
    // moment without further work.
    const answer = await answers.notesAsk!('', '')
    // Between the frame that shows the question and the next.
    answers.notesAsk = () =>
      new Promise((resolve) => requestAnimationFrame(() => setTimeout(() => resolve(answer))))
  })
  await row(page, 'autumn').click()
  await test$(page, 'note-ask').click()
  // Several rounds make the conversation longer, and each waits for its own answer before the next
  // question is typed.
  for (let asked = 1; asked <= 5; asked++) {
    await page.keyboard.type('How many copies?')
    await press(page, 'Enter')
    await expect.poll(() => test$(page, 'ask-answer').count()).toBe(asked)
  }
  await test$(page, 'ask-next').waitFor()
  // This button is offered while the end is out of view, so none may be left once the last answer
  // is there.
  await expect.poll(() => test$(page, 'scroll-to-bottom').count()).toBe(0)
  await page.close()
})

test('a quick note is shared from its menu in the list', async () => {
  const page = await gallery.open('show=app&page=notes')
  await row(page, 'reading room').hover()
  await row(page, 'reading room').getByRole('button', { name: 'Note menu' }).click()
  await test$(page, 'menu-share').click()
  await test$(page, 'share-popover').waitFor()
  await test$(page, 'share-vis-workspace').click()
  // Exactly one request is expected, and it carries only the setting that was changed.
  await expect
    .poll(() => calls(page, 'notesUpdateShare'))
    .toEqual([['n-made-1', { visibility: 'workspace' }]])
  await page.close()
})

test('a new folder opens, and takes the next note', async () => {
  const page = await gallery.open('show=app&page=notes')
  await row(page, 'autumn').waitFor()
  await test$(page, 'folders-toggle').click()
  await test$(page, 'folder-new').click()
  await page.keyboard.type('Lamps')
  await press(page, 'Enter')
  // The note is started only when the folder's own heading shows. Having the folder open is what
  // puts its id into the request below.
  await test$(page, 'page-heading').getByText('Lamps').waitFor()
  await test$(page, 'notes-quick').click()
  await expect.poll(() => calls(page, 'notesCreateQuick')).toEqual([[{ folderId: 'f-Lamps' }]])
  await page.close()
})

test('a folder says where it posts, until that tool is disconnected', async () => {
  const page = await gallery.open('show=app&page=notes')
  await test$(page, 'folders-toggle').click()
  await page.locator('.folder-row', { hasText: 'Customer calls' }).click()
  await page.evaluate(() => {
    const { answers } = window.fake
    // Both answers below share this variable. The folder reports #print until notesDisconnect sets
    // it to null, and any later read of the folder then finds no place to post to.
    let send: { provider: 'slack'; targetId: string; targetName: string } | null = {
      provider: 'slack',
      targetId: 'c-1',
      targetName: '#print',
    }
    answers.notesFolderSend = () => ({ ok: true, send })
    answers.notesDisconnect = () => {
      send = null
      return { ok: true }
    }
  })
  await test$(page, 'folder-menu').click()
  await test$(page, 'folder-post').click()
  const slack = test$(page, 'folder-autopost-slack')
  await slack.getByText('#print').click()
  await test$(page, 'send-to-disconnect').click()
  // What is connected here does post by itself, once a place is picked.
  await test$(page, 'send-to-connect').getByText('Nothing posts until you pick one').waitFor()
  await press(page, 'Escape')
  await slack.waitFor()
  await expect.poll(() => slack.textContent()).not.toContain('#print')
  await page.close()
})

test('a folder that was deleted elsewhere gives way to all notes', async () => {
  const page = await gallery.open('show=app&page=notes')
  await test$(page, 'folders-toggle').click()
  await page.locator('.folder-row', { hasText: 'Customer calls' }).click()
  await row(page, 'Harbour').waitFor()
  expect(await test$(page, 'note-row').count()).toBe(1)
  // Deleting through the bridge stands for a deletion elsewhere, as the page itself was not asked.
  // The folder held only Harbour, so a row with autumn proves that all notes are shown again.
  await page.evaluate(() => window.fake.bridge.notes.deleteFolder('f-calls'))
  await row(page, 'autumn').waitFor()
})
