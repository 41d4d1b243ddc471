/*
 * Drives the note editor in a real Chromium and compares the Markdown it stores with what was
 * typed, pasted, clicked or composed. One page serves all the tests, so each of them calls write
 * first, which replaces the text that the test before left. Keys then go to whatever has the
 * focus, and pastes straight to the editor's element. The result is read back from the same text
 * field that write fills. The test with the hostile note has to stay last, because it takes the
 * page away from the gallery.
 */
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type GalleryBrowser, openGalleryBrowser } from './browser'
import { CLIPBOARDS } from './clipboards'

let gallery: GalleryBrowser
let page: Page
beforeAll(async () => {
  gallery = await openGalleryBrowser()
  page = await gallery.open('only=note text&platform=linux')
  // Opening waits only for the first element under the root; the editor has to be there before
  // anything is written.
  await page.waitForSelector('.ProseMirror')
  // As in the application's windows, styles that come with a text count for nothing.
  await page.evaluate(() => {
    // This blocks style attributes in markup, while scripts can still set styles on elements. It
    // counts from the moment it is added, so it has to come before the first paste.
    const policy = document.createElement('meta')
    policy.httpEquiv = 'Content-Security-Policy'
    policy.content = "style-src-attr 'none'"
    document.head.append(policy)
  })
})
// If the browser couldn't be opened, there is nothing to close, and a second error would only
// distract from the first.
afterAll(() => gallery?.close())

/** Gives the editor another text, and puts the caret at its end; after a list that is an empty line. */
async function write(markdown: string) {
  // A text that it handed out itself would tell the editor nothing new.
  for (const text of [`before ${markdown}`, markdown]) await page.fill('[data-test="note-markdown"]', text)
  // Filling the field has moved the focus there, and the keys that follow are meant for the
  // editor.
  await page.click('.ProseMirror')
  // The editing kit puts the caret back that it had when it got the focus.
  await page.waitForTimeout(250)
  await page.keyboard.press('Control+End')
}

/**
 * Reads once, without waiting. Where the editor may need a moment, the tests poll it.
 */
const stored = () => page.inputValue('[data-test="note-markdown"]')
/**
 * The text as it is seen, without Markdown signs: 'one' where '***one***' is stored.
 */
const selected = () => page.evaluate(() => getSelection()!.toString())

/** Types text, and presses the keys that stand in angle brackets. */
async function type(keys: string) {
  // The group in the pattern keeps the keys among the parts: 'two<Enter><Tab>in' gives 'two',
  // '<Enter>', '', '<Tab>' and 'in'. The empty part types nothing.
  for (const part of keys.split(/(<[^>]+>)/)) {
    if (part.startsWith('<')) await page.keyboard.press(part.slice(1, -1))
    else await page.keyboard.type(part)
  }
}

/** Signs that mark nothing, each on a line of its own. */
const KEPT = 'rm *.log *.tmp\n\n3 * 4 * 5\n\na ~~ b ~~\n\n_ x _ \n\n2 ** 3 ** 4'

test('what people type is stored as Markdown, and read as typed', async () => {
  // Signs get a backslash only where they would mean something: '3*4*5' needs it, '3 * 4 * 5'
  // doesn't. In the list from 5 to 9 the caret starts on the empty line below, so three steps up
  // lead past e and d to c.
  const cases: Array<[before: string, keys: string, after: string]> = [
    [
      '',
      '## Plan<Enter>**now** and *here*, not ~~there~~ `x`',
      '## Plan\n\n**now** and *here*, not ~~there~~ `x`',
    ],
    ['', '- one<Enter>two<Enter><Tab>in<Enter><Enter><Enter>out', '- one\n- two\n  - in\n\nout'],
    ['', '[x] done<Enter>[] open<Enter>[y] text', '- [x] done\n- [ ] [] open\n- [ ] [y] text'],
    ['', 'rm *.log *.tmp<Enter>3 * 4 * 5<Enter>a ~~ b ~~<Enter>_ x _ <Enter>2 ** 3 ** 4', KEPT],
    ['', '5` or 6` deep', '5\\` or 6\\` deep'],
    ['', '2024. Good<Enter><Enter>3*4*5', '2024. Good\n\n3\\*4\\*5'],
    [
      '5. a\n6. b\n7. c\n8. d\n9. e',
      '<ArrowUp><ArrowUp><ArrowUp><Home>[ ] ',
      '5. a\n6. b\n- [ ] c\n8. d\n9. e',
    ],
    ['- a\n\n  b', '<ArrowUp><Home>[ ] ', '- a\n\n  [ ] b'],
    ['', 'see https://example.com now', 'see https://example.com now'],
    ['', 'ftp://example.com javascript:alert(1) ', 'ftp://example.com javascript:alert(1) '],
  ]
  for (const [before, keys, after] of cases) {
    await write(before)
    await type(keys)
    // A soft check lets the remaining cases run after a failure, and the keys tell which case it
    // was.
    expect.soft(await stored(), keys).toBe(after)
  }
})

test('opening and leaving a note changes nothing in it', async () => {
  // Each of these has another usual spelling: the bullets, the two empty lines, the underscores
  // and the fence without an end. If the editor wrote the text anew, the comparison would show it.
  const odd = '* a\n* b\n\n\n__bold__\n\n```\ncode'
  await write(odd)
  await page.keyboard.press('ArrowUp')
  await page.click('[data-test="note-view"]')
  expect(await stored()).toBe(odd)
})

/**
 * The keys of data are MIME types. A paste event made by a script inserts nothing by itself, so
 * what arrives in the note is the editor's own work.
 */
async function paste(data: Record<string, string>) {
  await page.waitForTimeout(100)
  await page.evaluate((flavours) => {
    const clipboardData = new DataTransfer()
    for (const [type, text] of Object.entries(flavours)) clipboardData.setData(type, text)
    // It has to bubble to reach listeners further up, and to be cancelable for preventDefault to
    // have an effect.
    const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true })
    document.querySelector('.ProseMirror')!.dispatchEvent(event)
  }, data)
}

test('pasted Markdown becomes what it means, inside the line where it is pasted', async () => {
  await write('So  it is')
  // Three steps from the start lead between the two spaces of 'So  it is', so the pasted word gets
  // one on each side.
  await type('<Home><ArrowRight><ArrowRight><ArrowRight>')
  await paste({ 'text/plain': '**really**' })
  await type('<Control+End><Enter>')
  await paste({ 'text/plain': '- [x] one\n- [ ] two' })
  await type('<Enter><Enter>')
  // The HTML wins over the plain text, so no heading appears. Of the link only its text is left,
  // and of the image nothing.
  await paste({
    'text/plain': '# x',
    'text/html': '<p><a href="javascript:alert(1)">y</a><img src=x onerror="alert(1)"></p>',
  })
  expect(await stored()).toBe('So **really** it is\n- [x] one\n- [ ] two\n\ny')
})

test('a pasted text keeps its signs', async () => {
  await write('')
  await paste({ 'text/plain': KEPT })
  expect(await stored()).toBe(KEPT)
  await write('')
  // The two flavours differ on purpose: the result shows which one was taken.
  await paste({ 'text/plain': 'a * b * c', 'text/html': '<p>a *.b *.c and https://example.com</p>' })
  expect(await stored()).toBe('a *.b *.c and https://example.com')
})

test('what was copied in another program looks as it did there', async () => {
  for (const { from, html = '', text = '', markdown } of CLIPBOARDS) {
    await write('')
    await paste({ 'text/html': html, 'text/plain': text })
    expect.soft(await stored(), from).toBe(markdown)
  }
})

test('copying gives what is read, and its look to those who take it', async () => {
  const copied = () =>
    page.evaluate(() => {
      // Starts out empty and is filled by the editor's handler. Dispatching is synchronous, so the
      // data can be read right afterwards.
      const clipboardData = new DataTransfer()
      const event = new ClipboardEvent('copy', { clipboardData, bubbles: true, cancelable: true })
      document.querySelector('.ProseMirror')!.dispatchEvent(event)
      return [clipboardData.getData('text/plain'), clipboardData.getData('text/html')]
    })
  // The backslashes belong to the stored Markdown and must be gone from the copied plain text.
  await write('See https\\://example.org, 5\\*3\n\n3. **one**\n4. two')
  await page.keyboard.press('Control+a')
  const [text, html] = await copied()
  expect(text).toBe('See https://example.org, 5*3\n3. one\n4. two')
  expect(html).toContain('<strong>one</strong>')
  await page.locator('.ProseMirror').getByText('two').dblclick()
  expect((await copied())[0]).toBe('two')
})

test('the bar formats what is selected, and the caret stays', async () => {
  await write('one two\n\n```\ncode\n```')
  const bar = page.getByRole('toolbar', { name: 'Format' })
  // A double click selects the word under it; close to the left edge that is 'one', not 'two'.
  await page
    .getByText('one two')
    .first()
    .dblclick({ position: { x: 5, y: 5 } })
  await bar.getByRole('button', { name: 'Bold' }).click()
  await expect.poll(() => stored()).toMatch(/^\*\*one\*\* two/)
  await expect.poll(() => bar.getByRole('button', { pressed: true }).count()).toBe(1)
  // The keyboard reaches the bar, too.
  await type('<Tab><Tab><Enter>')
  // Italics have joined the bold, hence three asterisks on each side.
  await expect.poll(() => stored()).toMatch(/^\*\*\*one\*\*\* two/)
  await bar.getByRole('button', { name: 'Checklist' }).click()
  await expect.poll(() => stored()).toMatch(/^- \[ \] \*\*\*one\*\*\* two/)
  expect(await selected()).toBe('one')

  await page.locator('.ProseMirror pre').dblclick()
  // Makes sure that something is selected, so that the missing bar is due to the code block.
  expect(await selected()).toBe('code')
  expect(await bar.count()).toBe(0)
})

test('Tab stays in a list, and leaves a paragraph', async () => {
  await write('- one')
  const inEditor = () => page.evaluate(() => document.activeElement?.className.includes('ProseMirror'))
  await page.keyboard.press('Tab')
  expect(await inEditor()).toBe(true)
  await type('<Enter><Enter>text<Tab>')
  expect(await inEditor()).toBe(false)
})

test('words from outside join the text without moving the caret, and undoing leaves them there', async () => {
  await write('one')
  await type(' two')
  await page.click('[data-test="note-add"]')
  await type(' three')
  expect(await stored()).toBe('one two three\n\nSaid from outside')
  // One step takes back ' three', the other ' two'. The words from outside aren't a step of their
  // own.
  await type('<Control+z><Control+z>')
  expect(await stored()).toBe('one\n\nSaid from outside')
})

test('a word is composed undisturbed, and what comes meanwhile waits for it', async () => {
  await write('会議')
  // Playwright's keyboard can't compose, so the DevTools protocol does it.
  const keys = await page.context().newCDPSession(page)
  // Each call replaces the whole unfinished word instead of adding to it.
  const compose = (text: string) =>
    keys.send('Input.imeSetComposition', { text, selectionStart: text.length, selectionEnd: text.length })
  for (const text of ['n', 'に', 'にh', 'にほ', 'にほn']) await compose(text)
  // Clicked by script, as a real click could take the focus and end the composition.
  await page.evaluate(() => document.querySelector<HTMLElement>('[data-test="note-add"]')!.click())
  for (const text of ['にほん', '日本']) await compose(text)
  // The words from outside are still missing here: they wait until the word is finished.
  expect(await page.locator('.ProseMirror').textContent()).toBe('会議日本')
  // Finishes the composition: the text takes the place of the unfinished word, so it is there only
  // once.
  await keys.send('Input.insertText', { text: '日本' })
  await expect.poll(() => stored()).toBe('会議日本\n\nSaid from outside')
  await type('。')
  expect(await stored()).toBe('会議日本。\n\nSaid from outside')
})

test('a hostile note runs nothing, to read or to edit, even where no policy would stop it', async () => {
  await write('')
  const hostile = [
    '<img src=x onerror="window.ran=1"><script>window.ran=1</script>',
    '[a](javascript:window.ran=1) [b](https://example.com/"onclick="window.ran=1)',
    '```"onmouseover="window.ran=1"><img/src=x/onerror=window.ran=1>\ncode\n```',
  ].join('\n\n')
  await page.fill('[data-test="note-markdown"]', hostile)
  const html = await page.locator('.gallery-note').innerHTML()
  const check = async () => {
    // A set, because the same link may be shown more than once. The javascript: link must not be a
    // link at all, and the quotes in the other address must stay inside its href.
    const links = await page.locator('a').evaluateAll((all) => all.map((link) => link.getAttribute('href')))
    expect(new Set(links)).toEqual(new Set(['https://example.com/"onclick="window.ran=1']))
    expect(await page.locator('p :is(img, script), pre img, [onclick], [onmouseover]').count()).toBe(0)
    expect(await page.evaluate(() => 'ran' in window)).toBe(false)
  }
  await check()
  // A new document has neither the policy from the start nor the gallery's scripts, so the markup
  // alone has to pass the same checks.
  await page.goto('about:blank')
  await page.setContent(html)
  await check()
})
