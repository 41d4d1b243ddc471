/*
 * Plays through the notes page in a real browser: a meeting while it is recorded, the write-up
 * that follows, its transcript, sharing and sending to other tools. The suite shares one browser,
 * and each test opens pages of its own, mostly from the two addresses in FINISHED and LIVE. Inside
 * the page, window.fake.answers supplies the replies and can be replaced, push tells the page of a
 * change from outside, and calls records what was asked. Many checks rest on an order: a state has
 * to be seen to begin before its end is awaited, or the test would pass too early.
 */
import type { Locator, Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type GalleryBrowser, openGalleryBrowser } from './browser'

let gallery: GalleryBrowser
beforeAll(async () => {
  gallery = await openGalleryBrowser()
})
// Also runs when opening the browser has failed; gallery is then undefined and there is nothing to
// close.
afterAll(() => gallery?.close())

const at = (page: Page, id: string) => page.locator(`[data-test="${id}"]`)
const calls = (page: Page, key: string) =>
  page.evaluate((wanted) => window.fake.calls.filter((it) => it.key === wanted).map((it) => it.args), key)
const FINISHED = 'show=app&page=notes&platform=linux&note=n-made-0'
/**
 * The id at the end is the one that the transcript test announces with notesChanged, so the two
 * have to stay the same.
 */
const LIVE = 'show=app&page=notes&platform=linux&notes=recording&note=n-live'

test('a meeting is paused, goes on, gets another microphone and is written up line by line', async () => {
  const page = await gallery.open(LIVE)
  // The clock runs on while the page loads. Leaving out the last digit accepts any time from 12:30
  // to 12:39.
  await at(page, 'note-clock').getByText('12:3').waitFor()
  await page.locator('.note-typed [contenteditable]').pressSequentially('rough paper')
  await at(page, 'note-more').click()
  await at(page, 'note-mic-Desk microphone').click()
  await expect.poll(() => calls(page, 'settingsSet')).toContainEqual([{ microphone: expect.any(String) }])
  await at(page, 'note-more').click()
  await at(page, 'note-pause').click()
  await at(page, 'note-paused').waitFor()
  await at(page, 'note-resume').click()
  await at(page, 'note-recording').waitFor()

  await page.evaluate(() => {
    const { answers } = window.fake
    const stop = answers.notesStop!
    answers.notesStop = () => {
      answers.notesStop = stop
      return { ok: false, message: 'The disk is full.' }
    }
  })
  await at(page, 'note-stop').click()
  await at(page, 'note-message').getByText('The disk is full.').waitFor()
  // The wait begins before the press that leads to the message and is collected further down, so a
  // message that shows only briefly isn't missed. Being attached is enough, as text for screen
  // readers need not be visible.
  const ready = page.getByRole('status').getByText('Notes are ready').waitFor({ state: 'attached' })
  // The refused stop must leave the recording and its button as they were, so that the same press
  // works the second time.
  await at(page, 'note-stop').click()
  await at(page, 'enhancing-pill').getByText('Enhancing notes').waitFor()
  await at(page, 'dissolving-raw-notes').getByText('rough paper').waitFor()
  await at(page, 'note-done').waitFor()
  await ready
  await at(page, 'note-actions').waitFor()
  await page.close()
})

test('what befalls a recording is said, and answered with one press', async () => {
  // Each row names the trouble put into the address, the element that has to appear, the button
  // that answers it and the request that this button must send exactly once. Null stands for a
  // notice without such a button.
  const cases: Array<[trouble: string, shows: string, press: string | null, call: string]> = [
    ['quiet', 'note-quiet', null, ''],
    ['lid', 'clamshell-notice', null, ''],
    ['ending', 'autostop-banner', 'autostop-cancel', 'notesCancelAutoStop'],
    ['away', 'inactivity-warning', 'inactivity-still-here', 'notesConfirmStillHere'],
  ]
  for (const [trouble, shows, press, call] of cases) {
    const page = await gallery.open(`${LIVE}&trouble=${trouble}`)
    await at(page, shows).waitFor()
    if (trouble === 'quiet') {
      await isSaidOnce(at(page, shows))
      // Nothing can test a microphone while it records: the person chooses another there and then.
      await page.getByRole('button', { name: 'Check microphone' }).click()
      await at(page, 'note-mic-auto').click()
      await leadsOutOfPanel(page)
    }
    if (press) {
      await at(page, press).click()
      expect(await calls(page, call)).toHaveLength(1)
    }
    await page.close()
  }
})

/** Beside a call the window shows the note alone; whoever leaves it can go on and come back. */
async function leadsOutOfPanel(page: Page): Promise<void> {
  const header = page.locator('.top-bar')
  // Only the entry into the panel is announced, not the way out. Going to the settings has to
  // bring back the sidebar, the back button and the full header by itself, from 34 to 56 pixels in
  // height.
  await page.evaluate(() => window.fake.push('notesMeetingPanel', true))
  await at(page, 'back').waitFor({ state: 'hidden' })
  expect((await header.boundingBox())?.height).toBe(34)
  await page.evaluate(() => window.fake.push('appNavigate', 'settings', 'microphone'))
  await at(page, 'back').waitFor()
  await page.locator('.sidebar').waitFor()
  expect((await header.boundingBox())?.height).toBe(56)
}

/** What a screen reader is told stays as it was, or goes, while the text counts on. */
async function isSaidOnce(warning: Locator): Promise<void> {
  const status = warning.locator('[role="status"]')
  await expect.poll(() => status.textContent()).toContain('No sound for')
  const said = (await status.textContent())!
  // The comparison below means something only after the visible sentence has changed. Counting
  // takes time, hence a longer limit than a poll has by default.
  await expect.poll(() => warning.locator('> p').textContent(), { timeout: 5000 }).not.toBe(said)
  // The spoken status may be the first sentence or empty. A changing one would be read out again
  // and again.
  expect([said, '']).toContain(await status.textContent())
}

test('the newest words stay in view, unless somebody reads further up', async () => {
  // The window is this small so that the transcript is longer than its view and there is something
  // to scroll.
  const page = await gallery.open(`${LIVE}`, { width: 700, height: 420 })
  await page.evaluate(() => {
    const { answers, push } = window.fake
    const get = answers.notesGet!
    // Gives the note once without its transcript and then steps aside. The push makes the page ask
    // for the note again, which uses this answer up.
    answers.notesGet = async (id) => {
      answers.notesGet = get
      return { ...(await get(id))!, transcript: [] }
    }
    push('notesChanged', 'n-live')
  })
  await at(page, 'toggle-transcript').click()
  // The empty transcript proves that the one-time answer has been used and replaced. If speak
  // wrapped that answer instead, it would find no last line to count on from.
  await at(page, 'transcript-empty').waitFor()
  // Each call wraps the answer that is in place, so lines said earlier remain and the new one is
  // added behind them. It starts 5 seconds after the last one ends and takes one second: after an
  // end at 60,000 ms it runs from 65,000 to 66,000.
  const speak = (words: string) =>
    page.evaluate((text) => {
      const get = window.fake.answers.notesGet!
      window.fake.answers.notesGet = async (id) => {
        const note = (await get(id))!
        const startMs = note.transcript.at(-1)!.endMs + 5000
        const line = { speaker: 'Them', startMs, endMs: startMs + 1000, text, chunk: 99 } as const
        return { ...note, transcript: [...note.transcript, line] }
      }
      window.fake.push('notesChanged', 'n-live')
    }, words)
  await speak('The first new words.')
  await expect.poll(() => at(page, 'turn-Them').last().textContent()).toContain('first new words')
  await expect(at(page, 'transcript-listening').isVisible()).resolves.toBe(true)
  // The pause is called on the fake rather than pressed, so the page has to learn of it from
  // outside.
  await page.evaluate(() => window.fake.answers.notesPause!())
  await at(page, 'transcript-listening').waitFor({ state: 'detached' })
  // Nobody pauses for less than a frame.
  await page.evaluate(() => new Promise((drawn) => requestAnimationFrame(() => requestAnimationFrame(drawn))))
  await page.evaluate(() => window.fake.answers.notesResume!())
  await at(page, 'transcript-listening').waitFor()
  // Measures the pixels hidden below the view. With a height of 1000, scrolled to 580 in a view of
  // 420, it is 0. The check allows a little under 2, since scroll positions can be fractions.
  const fromEnd = () =>
    page.evaluate(() => {
      const { scrollHeight, scrollTop, clientHeight } = document.querySelector('.note-scroll')!
      return scrollHeight - scrollTop - clientHeight
    })
  await expect.poll(fromEnd).toBeLessThan(2)
  // The wheel turns what lies under the pointer, so the pointer has to be over the transcript
  // first.
  await page.locator('.note-scroll').hover()
  await page.mouse.wheel(0, -300)
  await expect.poll(fromEnd).toBeGreaterThan(200)
  const before = await fromEnd()
  await speak('Said while somebody reads. '.repeat(9))
  // New text below makes the distance grow if the view stays where the reader is. Had it followed
  // the words, the distance would have dropped towards 0.
  await expect.poll(fromEnd).toBeGreaterThan(before + 20)
  // A screen reader would say them into the recording.
  expect(await page.locator('.transcript').locator('[role="status"], [aria-live]').count()).toBe(0)
  await page.close()
})

test('a write-up takes another shape and a thought, and its items are ticked', async () => {
  const page = await gallery.open(FINISHED)
  const ticks = at(page, 'action-tick')
  await ticks.first().check()
  await expect.poll(() => calls(page, 'notesTick')).toEqual([['n-made-0', 0, true]])
  await at(page, 'add-thoughts-input').fill('Ask about the lamps')
  await page.keyboard.press('Enter')
  // The thought is added on a new line behind what was typed before. An answer that replaced the
  // old notes would lack the word in front of the break.
  await expect
    .poll(async () => (await calls(page, 'notesType')).at(-1)?.[1])
    .toMatch(/texts\nAsk about the lamps$/)
  await at(page, 'thoughts-reenhance').click()
  // Both waits are needed: the pill is also absent before the work begins, so waiting for its end
  // alone could pass at once.
  await at(page, 'enhancing-pill').waitFor()
  await at(page, 'enhancing-pill').waitFor({ state: 'detached' })
  await at(page, 'view-enhanced').click()
  await at(page, 'template-option-sales').click()
  await at(page, 'view-enhanced').getByText('Sales / Discovery').waitFor()
  await at(page, 'view-my-notes').click()
  await page.locator('.note-typed').getByText('Ask about the lamps').waitFor()
  await page.close()
})

test('an answer leads to the moment that it quotes, and who spoke there gets a name', async () => {
  const page = await gallery.open(FINISHED)
  await at(page, 'ask-drawer-toggle').click()
  await page.keyboard.type('How many copies?')
  await page.keyboard.press('Enter')
  await at(page, 'chat-sources').click()
  await at(page, 'chat-source').click()
  await page.locator('[data-marked]').getByText('four hundred').waitFor()

  await at(page, 'transcript-find').fill('LARGER one')
  // The search pays no heed to capitals, while the marked text keeps the spelling of the
  // transcript.
  await expect.poll(() => page.locator('.turn mark').allTextContents()).toEqual(['larger one'])
  // The search is still typed in at this moment. What is copied has to begin with the first turn
  // at 0:00 all the same.
  await at(page, 'transcript-copy').click()
  await expect
    .poll(async () => (await calls(page, 'historyCopy')).at(-1)?.[0])
    .toMatch(/^You \(0:00\): Shall we/)
  await at(page, 'transcript-find').fill('')

  await page.getByRole('button', { name: 'Speaker 2 Name this voice' }).click()
  await at(page, 'speaker-suggest').getByText('Priya', { exact: true }).click()
  await at(page, 'speaker-name').getByText('Priya').first().waitFor()
  await at(page, 'speaker-name').getByText('Priya').first().click()
  await at(page, 'speaker-clear').getByText('Show “Speaker 2” again').click()
  await at(page, 'speaker-name').getByText('Speaker 2').first().waitFor()
  await page.keyboard.press('Escape')
  await at(page, 'post-transcript-drawer').waitFor({ state: 'detached' })
  await page.close()
})

test('copying a private note’s link opens it to everyone, which one press undoes', async () => {
  const page = await gallery.open(FINISHED, { width: 1200, height: 500 })
  await at(page, 'note-actions').waitFor()
  // A position beyond the end is cut to the end. The message that follows is then checked against
  // the lower edge of the header, as it must be in view even when the note has been scrolled down.
  await page.evaluate(() => document.querySelector('.note-scroll')!.scrollTo(0, 9999))
  await at(page, 'share-quick-link').click()
  const message = at(page, 'note-message').getByText('Public link copied')
  await message.waitFor()
  const header = (await page.locator('.top-bar').boundingBox())!
  expect((await message.boundingBox())!.y).toBeGreaterThan(header.y + header.height)
  await page.getByRole('button', { name: 'Make private' }).click()
  await at(page, 'note-message').getByText('Note is private again.').waitFor()
  // The order counts: the first press opens the note to everyone with the chat allowed, and the
  // undo sends the visibility alone.
  expect((await calls(page, 'notesUpdateShare')).map(([, patch]) => patch)).toEqual([
    { visibility: 'public', allowChat: true },
    { visibility: 'private' },
  ])
  await at(page, 'share-trigger').click()
  const sharing = at(page, 'share-popover')
  await sharing.getByText('Sent to 2 people').waitFor()
  expect(await sharing.textContent()).not.toContain('Only you')
  await at(page, 'share-vis-workspace').click()
  await sharing.getByText('Everyone in North Studio can see this note.').waitFor()
  // It stays there when the person goes on to another workspace.
  await page.evaluate(async () => {
    const account = await window.fake.bridge.account.get()
    // The new workspace goes into both fields, so the account agrees with itself. Waiting for the
    // name Harbour shows that the page has taken it up; only then does the unchanged sentence in
    // the popover prove anything.
    const workspace = { ...account.workspace!, id: 'w-harbour', name: 'Harbour' }
    window.fake.push('accountChanged', { ...account, workspace, activeWorkspaceId: workspace.id })
  })
  await page.getByText('Harbour', { exact: true }).first().waitFor()
  await sharing.getByText('Everyone in North Studio can see this note.').waitFor()
  const before = await at(page, 'share-url-preview').textContent()
  await at(page, 'share-reset-link').click()
  await expect.poll(() => at(page, 'share-url-preview').textContent()).not.toBe(before)
  await page.close()

  // This note belongs to others. Its visibility and ticks are shown but can't be changed, the
  // reset of the link is left out altogether, and no turn in the transcript is placed on the
  // reader's own side.
  const others = await gallery.open('show=app&page=notes&platform=linux&note=n-made-5')
  await at(others, 'share-trigger').click()
  expect(await at(others, 'share-vis-private').isDisabled()).toBe(true)
  expect(await at(others, 'share-reset-link').count()).toBe(0)
  expect(await at(others, 'action-tick').first().isDisabled()).toBe(true)
  expect(await at(others, 'action-owner').allTextContents()).toEqual(['Jonas', 'Ana', 'No owner'])
  await at(others, 'post-transcript-toggle').click()
  expect(await at(others, 'transcript').locator('.turn-who').first().textContent()).toBe('Ana')
  expect(await others.locator('[data-side="me"]').count()).toBe(0)
  await others.close()
})

test('a contact that is looked for isn’t the one who was sent to last', async () => {
  const page = await gallery.open(FINISHED)
  await page.evaluate(() => {
    const { answers } = window.fake
    const ann = { id: 'c-1', name: 'Ann Lee', private: false }
    const connection = { provider: 'hubspot', connected: true, team: null, lastTarget: ann } as const
    answers.notesConnections = () => ({ ok: true, list: { connections: [connection] } })
    // The fake filters by the beginning of the name, as a search would. Without a query all names
    // match, so both contacts are offered at first.
    answers.notesSendTargets = (_provider, query) => ({
      ok: true,
      targets: [ann, { id: 'c-2', name: 'Bob Ray', private: false }].filter(({ name }) =>
        name.startsWith(query ?? ''),
      ),
    })
  })
  await at(page, 'note-more').click()
  await at(page, 'menu-send').click()
  await at(page, 'menu-hubspot').click()
  await page.locator('[data-test="send-to-opt-Ann Lee"][aria-checked="true"]').waitFor()
  await page.keyboard.type('Bob')
  // Ann is preselected as the last one sent to. Enter straight after typing another name must not
  // send to her, whether or not the shorter list has arrived.
  await page.keyboard.press('Enter')
  await at(page, 'send-to-opt-Ann Lee').waitFor({ state: 'detached' })
  expect(await calls(page, 'notesSendTo')).toEqual([])
  await at(page, 'send-to-opt-Bob Ray').click()
  await page.keyboard.press('Enter')
  await at(page, 'note-message').getByText('Sent to Bob Ray.').waitFor()
  await page.close()
})

test('a note is sent only to a place that shows, and a tool that stays connected says so', async () => {
  const page = await gallery.open(FINISHED)
  await at(page, 'note-more').click()
  await at(page, 'menu-send').click()
  await page.evaluate(() => {
    const { answers } = window.fake
    const connections = answers.notesConnections!
    const typed = () => document.querySelector<HTMLInputElement>('[data-test="send-to-find"]')?.value
    // The list of tools is held back until the name stands in the field, checked once a frame. So
    // the typing surely comes before the list, and the finished list has to be filtered by it.
    answers.notesConnections = async () => {
      while (typed() !== 'planning') await new Promise(requestAnimationFrame)
      return connections()
    }
  })
  await at(page, 'menu-slack').click()
  // Whoever knows the name types it before the list is there.
  await page.keyboard.type('planning')
  await at(page, 'send-to-opt-#planning').waitFor()
  // One place is left in the list, but nobody has picked it. A match alone isn't a choice, so
  // Enter sends nothing.
  await page.keyboard.press('Enter')
  expect(await at(page, 'send-to-opt-#print').count()).toBe(0)
  expect(await calls(page, 'notesSendTo')).toEqual([])
  await at(page, 'send-to-opt-#planning').click()
  // The chosen place is now filtered out of sight. The choice is kept but can't be used: the
  // button is off and Enter does nothing. Typing "#plan" below brings it back without another
  // press on it.
  await at(page, 'send-to-find').fill('print')
  await page.keyboard.press('Enter')
  expect(await at(page, 'send-to-send').isDisabled()).toBe(true)
  expect(await calls(page, 'notesSendTo')).toEqual([])
  await at(page, 'send-to-find').fill('#plan')
  await page.evaluate(() => {
    window.fake.answers.notesDisconnect = () => ({ ok: false, message: 'Slack doesn’t answer.' })
  })
  await at(page, 'send-to-disconnect').click()
  await at(page, 'send-to-error').getByText('Slack doesn’t answer.').waitFor()
  // Pressing the disconnect button took the focus away, so it is put back for Enter to reach the
  // field. The refused disconnection leaves the tool usable, and the note still goes out.
  await at(page, 'send-to-find').focus()
  await page.keyboard.press('Enter')
  await at(page, 'note-message').getByText('Sent to #planning.').waitFor()
  await page.close()
})
