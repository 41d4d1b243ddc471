/*
 * Plays through the listening page of the made-up application in a real browser and compares what
 * it shows with what it asked of the fake behind it. The suite shares one browser, and each test
 * opens the page anew through library. A test bends the course of things by replacing functions in
 * window.fake.answers inside the page, and reads window.fake.calls to see which requests went out,
 * with which arguments and in which order. Playback is moved on by hear, so a test decides how far
 * the reading gets. The current word is the element that carries both data-on and data-word, and
 * the title of the play button tells whether the reading runs.
 */
import { mkdtempSync, rmSync, truncateSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { type GalleryBrowser, openGalleryBrowser } from './browser'

let gallery: GalleryBrowser
beforeAll(async () => {
  gallery = await openGalleryBrowser()
})
// When the browser couldn't be opened, gallery is still undefined here. The optional call keeps
// the teardown from adding an error of its own to the one that matters.
afterAll(() => gallery?.close())

/**
 * Filters inside the page and brings back the argument lists alone, in the order of the calls. So
 * at(-1) is the latest request, and an empty array means that nothing was asked.
 */
const calls = (page: Page, key: string) =>
  page.evaluate((wanted) => window.fake.calls.filter((it) => it.key === wanted).map((it) => it.args), key)
/**
 * A locator is looked up again at each use. That is why a test can keep one in a constant, as with
 * the field of the add dialog, while the element comes and goes.
 */
const test$ = (page: Page, id: string) => page.locator(`[data-test="${id}"]`)
/**
 * The query is put straight behind the other parameters, so it has to bring its own leading
 * ampersand.
 */
const library = (query = '') => gallery.open(`show=app&page=listen&fakeAudio=1${query}`)
const hear = (page: Page, seconds: number) => page.evaluate((it) => window.__ravvelClock!(it), seconds)
/**
 * Returns once the play button has stopped being busy; both conditions have to hold for the same
 * element. Without this wait the next press could land while the text is still loading.
 */
const open = async (page: Page, id: string) => {
  await test$(page, `listen-row-${id}`).click()
  await test$(page, 'listen-play').and(page.locator('[aria-busy="false"]')).waitFor()
}

test('a link, a text and a dropped book are added; what is refused stays in the field with its reason', async () => {
  const page = await library('&listen=empty')
  await test$(page, 'listen-empty-add').click()
  const field = test$(page, 'listen-add-field')
  await field.fill('  https://www.example.org/rivers?x=1 ')
  await test$(page, 'listen-link-preview').getByText('example.org').waitFor()
  // This begins like an address but goes on with more words, so it counts as text and the preview
  // of the link has to go.
  await field.fill('example.org is down')
  await test$(page, 'listen-link-preview').waitFor({ state: 'detached' })
  await page.evaluate(() => {
    const { answers } = window.fake
    const add = answers.listenAdd!
    // Refuses once: the former answer is put back before the refusal is returned, so the next
    // attempt gets through. Several tests below use the same pattern for a failure that is
    // followed by a success.
    answers.listenAdd = () => {
      answers.listenAdd = add
      return { ok: false, message: 'No text there.' }
    }
  })
  await page.keyboard.press('Meta+Enter')
  await test$(page, 'listen-error').getByText('No text there.').waitFor()
  // It is as long as a film, and takes no room on the disk.
  const folder = mkdtempSync(join(tmpdir(), 'ravvel-film-'))
  const film = join(folder, 'film.pdf')
  writeFileSync(film, '')
  // The length is 524,288,000 bytes, above 400 MB whether a megabyte is taken as 1,000,000 or as
  // 1,048,576 bytes.
  truncateSync(film, 500 * 1024 * 1024)
  await test$(page, 'listen-file').setInputFiles(film)
  await test$(page, 'listen-error').getByText('File exceeds the 400 MB limit.').waitFor()
  rmSync(folder, { recursive: true })
  // Nothing has been typed since the first refusal. What is added now is the text that stayed in
  // the field through both errors, and it has to turn up on the page afterwards.
  await test$(page, 'listen-add-go').click()
  await page.locator('[data-test="listen-add-dialog"]').waitFor({ state: 'detached' })
  await page.getByText('example.org is down').waitFor()

  // Refused after the person has gone on, it is there again when they come back.
  await page.evaluate(() => {
    const { answers, push } = window.fake
    const add = answers.listenAdd!
    // The refusal is held back until the dialog has left the document: the answer itself sends the
    // page to home, then looks every 10 ms whether the field is gone. Answered any earlier, the
    // error could still be shown in the dialog, and the late case would go untested.
    answers.listenAdd = async () => {
      answers.listenAdd = add
      push('appNavigate', 'home')
      while (document.querySelector('[data-test="listen-add-field"]')) {
        await new Promise((resolve) => setTimeout(resolve, 10))
      }
      return { ok: false, message: 'The site is down.' }
    }
  })
  await test$(page, 'listen-add').click()
  await field.fill('example.org/tides')
  await test$(page, 'listen-add-go').click()
  await field.waitFor({ state: 'detached' })
  await test$(page, 'nav-listen').click()
  await test$(page, 'listen-list-error').getByText('The site is down.').waitFor()
  await test$(page, 'listen-add').click()
  expect(await field.inputValue()).toBe('example.org/tides')

  // Added after the person has closed the dialog, it doesn't close the next one.
  await page.evaluate(() => {
    const { answers } = window.fake
    const add = answers.listenAdd!
    // Success comes after 200 ms, time enough to close the dialog with Escape, open it again and
    // type. The wait of 250 ms below outlasts the delay, so the field is checked after the late
    // answer has arrived.
    answers.listenAdd = async (...given) => {
      answers.listenAdd = add
      await new Promise((resolve) => setTimeout(resolve, 200))
      return add(...given)
    }
  })
  await test$(page, 'listen-add-go').click()
  await page.keyboard.press('Escape')
  await test$(page, 'listen-add').click()
  await field.fill('The next text')
  await page.waitForTimeout(250)
  // The short limit makes the test fail within a second if the dialog has been closed, instead of
  // waiting for a field that doesn't come back.
  expect(await field.inputValue({ timeout: 1000 })).toBe('The next text')
  await page.keyboard.press('Escape')

  // A DataTransfer can't be copied out of the browser, so a handle to it is kept and passed on to
  // the drop event.
  const files = await page.evaluateHandle(() => {
    const data = new DataTransfer()
    data.items.add(new File(['%PDF'], 'tides.pdf'))
    return data
  })
  await test$(page, 'listen-page-drop').dispatchEvent('drop', { dataTransfer: files })
  await test$(page, 'listen-reader-title').getByText('tides.pdf').waitFor()
})

test('a new title is undone, and an item that can’t be removed comes back', async () => {
  const page = await library()
  const title = test$(page, 'listen-title-l-4')
  await test$(page, 'listen-row-l-4').click({ button: 'right' })
  await test$(page, 'listen-rename').click()
  // Keys go to whatever has the focus. The recorded title is exactly what was typed, so the rename
  // field must have taken the focus, and the old title must not remain beside the new one.
  await page.keyboard.type('For the mountains')
  await page.keyboard.press('Enter')
  await title.getByText('For the mountains').waitFor()
  await test$(page, 'listen-rename-undo').click()
  await title.getByText('Packing list').waitFor()
  // Undoing sends an empty title rather than the old one, and the item then shows its first name
  // again.
  expect(await calls(page, 'listenRename')).toEqual([
    ['l-4', 'For the mountains'],
    ['l-4', ''],
  ])

  await page.evaluate(() => {
    // This refusal isn't taken back, so it holds for as long as the page is open. The item has to
    // be in the list again beside the message.
    window.fake.answers.listenRemove = () => ({ ok: false, message: 'Not now.' })
  })
  await test$(page, 'listen-more-l-4').click()
  await test$(page, 'listen-remove').click()
  await test$(page, 'listen-list-error').getByText('Not now.').waitFor()
  await title.waitFor()
})

test('a pressed word is played, the place is kept, and an item that was only looked at stays finished', async () => {
  const page = await library()
  await open(page, 'l-6')
  await test$(page, 'back').click()
  await open(page, 'l-0')
  // Two items have been opened by now and none was played. A place written on opening or leaving
  // would replace what is kept for an item, its finished mark included.
  expect(await calls(page, 'listenProgress')).toEqual([])

  // Counting starts at 0, so this is the sixth word element that contains the text. It was chosen
  // by its position because the word occurs several times, which is also why the place is compared
  // by its number further down.
  const word = page.locator('[data-word]', { hasText: 'horseshoe' }).nth(5)
  await word.click()
  await expect.poll(() => page.locator('[data-on][data-word]').textContent()).toBe('horseshoe')
  await test$(page, 'listen-play').click()
  await hear(page, 1)
  await expect.poll(() => page.locator('[data-on][data-word]').textContent()).not.toBe('horseshoe')
  const heard = await page.locator('[data-on][data-word]').getAttribute('data-word')
  await test$(page, 'back').click()
  await open(page, 'l-0')
  expect(await page.locator('[data-on][data-word]').getAttribute('data-word')).toBe(heard)
  expect((await calls(page, 'listenPlayback')).at(-1)).toEqual([
    { id: 'l-0', title: 'Why rivers bend', status: 'paused' },
  ])

  // The last word may need another piece of audio. The press below is held back until the button
  // is no longer busy, and thirty seconds then carry the reading past the final word.
  await page.locator('[data-word]').last().click()
  await test$(page, 'listen-play').and(page.locator('[aria-busy="false"]')).click()
  await hear(page, 30)
  await test$(page, 'listen-dock').getByText('0 min left of').waitFor()
})

test('each press goes 15 seconds forward, also where the next chunk begins, and to the start of a word', async () => {
  const page = await library()
  await open(page, 'l-0')
  const played = async () => Number(await test$(page, 'listen-dock').getAttribute('data-played'))
  for (let from = await played(), press = 0; press < 5; press++) {
    await test$(page, 'listen-forward').click()
    // Passes for a jump of more than 13.9 and less than 15.1 seconds, because landing on the start
    // of a word may fall somewhat short of 15. From 30 to 44.2 the difference is 0.3 and passes;
    // from 30 to 45.3 it is 0.8 and fails. The start is measured anew after each press, so these
    // shortfalls don't add up.
    await expect.poll(async () => Math.abs((await played()) - from - 14.5)).toBeLessThan(0.6)
    from = await played()
  }
})

test('a window that closes in the middle of a text keeps the place', async () => {
  const page = await library()
  await open(page, 'l-0')
  await test$(page, 'listen-play').click()
  await hear(page, 1)
  const before = await calls(page, 'listenProgress')
  await hear(page, 2)
  // The second stretch of listening has written nothing yet, so there is a place that would be
  // lost. This makes sure that the later entry comes from the closing and not from a regular save.
  expect(await calls(page, 'listenProgress')).toEqual(before)
  // The event is only dispatched; the page itself stays open, so its recorded calls can still be
  // read.
  await page.evaluate(() => window.dispatchEvent(new Event('pagehide')))
  const [, place] = (await calls(page, 'listenProgress')).at(-1)!
  expect(place).toBeGreaterThan((before.at(-1)?.[1] as number) ?? 0)
})

test('an item that stands still leaves the place alone that another computer has kept, and goes on there', async () => {
  const page = await library()
  /** Sync brings it. */
  const listenElsewhere = (id: string, at: number) =>
    page.evaluate(([item, place]) => window.fake.answers.listenProgress!(item, place, false), [
      id,
      at,
    ] as const)
  const place = async () => Number(await page.locator('[data-on][data-word]').getAttribute('data-word'))
  await open(page, 'l-0')
  await test$(page, 'listen-play').click()
  await hear(page, 1)
  await test$(page, 'listen-play').click()
  const saved = await calls(page, 'listenProgress')
  await listenElsewhere('l-0', 0)
  await test$(page, 'back').click()
  await open(page, 'l-0')
  expect(await place()).toBe(0)
  // Neither leaving nor opening the paused item may write its own older place, since that would
  // undo what came from the other computer.
  expect(await calls(page, 'listenProgress')).toEqual(saved)

  // Here the item is already open and paused at word 0 when the new place arrives. Pressing play
  // has to ask for the kept place first and go on from there, not from the word on the screen.
  await listenElsewhere('l-0', 2000)
  await test$(page, 'listen-play').click()
  await expect.poll(place).toBeGreaterThan(300)
  await test$(page, 'back').click()

  await open(page, 'l-1')
  await listenElsewhere('l-1', 0)
  await test$(page, 'listen-play').click()
  await test$(page, 'listen-chapter').getByText('January').waitFor()
  // The title names what a press would do. Pause therefore means that the reading runs, and Play
  // that it stands still.
  await page.locator('[data-test="listen-play"][title="Pause"]').waitFor()
})

test('a book goes on with its next section, and stops at the end of the chapter when asked to', async () => {
  const page = await library()
  await open(page, 'l-1')
  // A double click stands for an impatient press and has to leave one bookmark, not two.
  await test$(page, 'listen-bookmark').getByText('Bookmark').dblclick()
  await expect.poll(() => calls(page, 'listenAddMark')).toHaveLength(1)
  await test$(page, 'listen-chapter-back').click()
  await test$(page, 'listen-chapter').getByText('January').waitFor()
  await test$(page, 'listen-play').click()
  await hear(page, 60)
  // The heading is a chunk of its own.
  await hear(page, 60)
  await test$(page, 'listen-chapter').getByText('April').waitFor()
  await page.locator('[data-test="listen-play"][title="Pause"]').waitFor()

  await page.evaluate(() => {
    const { answers } = window.fake
    const { listenSearch: search, listenMarks: marks } = answers
    // Both requests share one refusal, and whichever comes first puts both back. The same search,
    // sent again with Enter, then finds its answer.
    answers.listenSearch = answers.listenMarks = () => {
      Object.assign(answers, { listenSearch: search, listenMarks: marks })
      return { ok: false, message: 'Nobody answers.' }
    }
  })
  await test$(page, 'listen-contents').click()
  await test$(page, 'listen-tab-search').click()
  await page.keyboard.type('lamp oil')
  await page.keyboard.press('Enter')
  await test$(page, 'listen-search-hits').getByText('Nobody answers.').waitFor()
  await page.keyboard.press('Enter')
  await test$(page, 'listen-search-hits').getByText('lamp oil').click()
  await test$(page, 'listen-chapter').getByText('January').waitFor()
  await expect.poll(() => page.locator('[data-on][data-word]').textContent()).toBe('lamp')

  await test$(page, 'listen-sleep').click()
  await test$(page, 'listen-sleep-chapter').click()
  await hear(page, 60)
  await page.locator('[data-test="listen-play"][title="Play"]').waitFor()
  await test$(page, 'listen-sleep').getByText('Sleep').waitFor()
  const last = (await calls(page, 'listenProgress')).at(-1)!
  // The third argument says whether the item is finished. Stopping for the timer at the end of a
  // chapter must not mark the whole book as heard.
  expect(last[2]).toBe(false)

  await test$(page, 'listen-contents').click()
  await test$(page, 'listen-tab-bookmarks').click()
  await test$(page, 'listen-bookmarks').getByText('The terns are back').click()
  await test$(page, 'listen-chapter').getByText('April').waitFor()
})

test('the timer stops at the end of the chapter in which it was set, also when the next one is in the same section', async () => {
  const page = await library()
  await page.evaluate(() => {
    const { answers } = window.fake
    const whole = answers.listenOpen!
    answers.listenOpen = async (...args) => {
      const answer = await whole(...args)
      // A refusal and an item that isn't a book are passed on unchanged, as there are no chapters
      // to replace.
      if (!answer.ok || !answer.book) return answer
      const { chars } = answer.book
      // Their first pages say nothing but "January", "April" and so on.
      const starts = answer.book.sections.flatMap(({ start }, at) => [
        start,
        start + ['January', 'April', 'September'][at]!.length + 2,
      ])
      // Each section becomes two chapters, the heading and the rest, and a chapter ends where the
      // next one starts; the last ends with the book. "April" has 5 letters, so with the 2 added,
      // Part 2 covers the first 7 characters of the second section and Part 3 begins inside that
      // same section.
      const chapters = starts.map((start, at) => ({
        title: `Part ${at}`,
        start,
        end: starts[at + 1] ?? chars,
        depth: 0,
      }))
      // With the place at 0 the reading starts on a heading, so the timer is set in a short
      // chapter and has to stop in the middle of a section. A stop that merely waited for the
      // section to end would come too late.
      return { ...answer, entry: { ...answer.entry, positionChars: 0 }, book: { ...answer.book, chapters } }
    }
  })
  await open(page, 'l-1')
  await test$(page, 'listen-sleep').click()
  await test$(page, 'listen-sleep-chapter').click()
  await test$(page, 'listen-play').click()
  await hear(page, 60)
  await page.locator('[data-test="listen-play"][title="Play"]').waitFor()
  await test$(page, 'listen-chapter').getByText('Part 3').waitFor()

  // Who goes on to another chapter hears that one to its end.
  await test$(page, 'listen-sleep').click()
  await test$(page, 'listen-sleep-chapter').click()
  await test$(page, 'listen-chapter-back').click()
  await test$(page, 'listen-chapter').getByText('Part 2').waitFor()
  await test$(page, 'listen-play').click()
  // Word 5 lies behind the heading, so this press leaves Part 2 for Part 3 by hand. Jumping over
  // the end of a chapter isn't hearing it to its end, and the reading has to run on.
  await page.locator('[data-word="5"]').click()
  await hear(page, 1)
  await page.locator('[data-test="listen-play"][title="Pause"]').waitFor()
  // Turning the timer off and on ties it to the chapter that is now being read. One second doesn't
  // reach the end of Part 3, so it still plays.
  await test$(page, 'listen-sleep').click()
  await test$(page, 'listen-sleep-off').click()
  await test$(page, 'listen-sleep').click()
  await test$(page, 'listen-sleep-chapter').click()
  await hear(page, 1)
  await page.locator('[data-test="listen-play"][title="Pause"]').waitFor()
  await test$(page, 'listen-chapter').getByText('Part 3').waitFor()
})

test('pages before the first chapter are nobody’s, and the next chapter is the first', async () => {
  const page = await library()
  await page.evaluate(() => {
    const { answers } = window.fake
    const whole = answers.listenOpen!
    // When no place is given, the default of 0 opens the book at its very beginning, which belongs
    // to no chapter once the first is cut off. The delay of 200 ms keeps a load under way long
    // enough for the double press below.
    answers.listenOpen = async (id, at = 0, autoplay) => {
      const answer = await whole(id, at, autoplay)
      await new Promise((resolve) => setTimeout(resolve, 200))
      if (!answer.ok || !answer.book) return answer
      return { ...answer, book: { ...answer.book, chapters: answer.book.chapters.slice(1) } }
    }
  })
  await open(page, 'l-1')
  await test$(page, 'listen-contents').click()
  expect(await test$(page, 'listen-chapters').locator('small').allTextContents()).toEqual(['0%', ''])
  await test$(page, 'listen-chapter-next').click()
  await test$(page, 'listen-reader').getByText('The terns are back').waitFor()

  // Pressed twice at once, it still plays on.
  await test$(page, 'listen-play').click()
  await page.locator('[data-test="listen-play"][title="Pause"]').waitFor()
  // Both presses are made inside the page, one frame apart, so the second falls into the load that
  // the first has started. The promise hands its resolve function to requestAnimationFrame and so
  // ends with the next frame.
  await page.evaluate(async () => {
    const next = document.querySelector<HTMLElement>('[data-test="listen-chapter-next"]')!
    next.click()
    await new Promise(requestAnimationFrame)
    next.click()
  })
  await test$(page, 'listen-chapter').getByText('September').waitFor()
  await page.locator('[data-test="listen-play"][title="Pause"]').waitFor()
})

test('a file without headings tells of no chapters, and its panel opens with the bookmarks', async () => {
  const page = await library()
  await page.evaluate(() => {
    const { answers } = window.fake
    const whole = answers.listenOpen!
    answers.listenOpen = async (...args) => {
      const answer = await whole(...args)
      return answer.ok && answer.book ? { ...answer, book: { ...answer.book, chapters: [] } } : answer
    }
  })
  await open(page, 'l-1')
  const bar = test$(page, 'listen-book-bar')
  expect(await bar.locator('small').allTextContents()).toEqual(['50%'])
  expect(await bar.getByRole('button').allTextContents()).toEqual(['Contents', 'Bookmark', 'Sleep'])
  await test$(page, 'listen-sleep').click()
  // The choices are counted rather than named, so one for the end of a chapter, which has no
  // meaning here, would be noticed.
  expect(await page.getByRole('menuitemradio').count()).toBe(4)
  await page.keyboard.press('Escape')
  await test$(page, 'listen-contents').click()
  await test$(page, 'listen-bookmarks').waitFor()
  expect(await page.getByRole('tab').allTextContents()).toEqual(['Bookmarks', 'Search'])
})

test('the end of what is known so far of a book isn’t its end: it goes on once more has been read', async () => {
  const page = await library()
  await page.evaluate(() => {
    const { answers } = window.fake
    const whole = answers.listenOpen!
    answers.listenOpen = async (...args) => {
      const answer = await whole(...args)
      if (!answer.ok || !answer.book) return answer
      const sections = answer.book.sections.slice(0, 2)
      // The book is cut after its second section, and its length is cut with it. Only the
      // processing mark tells this end from the real one.
      return { ...answer, book: { ...answer.book, sections, chars: sections[1]!.end, processing: true } }
    }
    // The original answer is known inside this function alone, so a way to restore it is left on
    // the window. It is called as a string later because the window's type doesn't know the name.
    Object.assign(window, { readOn: () => Object.assign(answers, { listenOpen: whole }) })
  })
  await open(page, 'l-1')
  await test$(page, 'listen-play').click()
  await hear(page, 60)
  await page.locator('[data-test="listen-play"][title="Play"]').waitFor()
  await page.evaluate('readOn()')
  // Nobody has pressed play again: the reading that ran out of text has to notice the third
  // section and go on by itself.
  await test$(page, 'listen-chapter').getByText('September').waitFor()
  await page.locator('[data-test="listen-play"][title="Pause"]').waitFor()
  expect((await calls(page, 'listenProgress')).filter(([, , finished]) => finished)).toEqual([])
})

test('a book that is still being read gets its further chapters while it is open', async () => {
  const page = await library()
  await page.evaluate(() => {
    const { answers } = window.fake
    const whole = answers.listenOpen!
    answers.listenOpen = async (...args) => {
      const answer = await whole(...args)
      if (!answer.ok || !answer.book) return answer
      const chapters = answer.book.chapters.slice(0, 2)
      return { ...answer, book: { ...answer.book, chapters, processing: true } }
    }
    Object.assign(window, { readOn: () => Object.assign(answers, { listenOpen: whole }) })
  })
  await open(page, 'l-1')
  await test$(page, 'listen-play').click()
  await test$(page, 'listen-contents').click()
  const chapters = test$(page, 'listen-chapters').locator('small')
  expect(await chapters.count()).toBe(2)
  await page.evaluate('readOn()')
  // The panel stays open throughout. The third chapter can come only if the page asks for the book
  // again by itself while it is marked as processing.
  await expect.poll(() => chapters.count()).toBe(3)
  await page.locator('[data-test="listen-play"][title="Pause"]').waitFor()
})

test('a failed question is asked again in its place, and a source plays from where it stands', async () => {
  const page = await library()
  await open(page, 'l-0')
  await test$(page, 'listen-ask').click()
  await test$(page, 'listen-ask-summary').getByText('It begins small.').waitFor()
  await page.evaluate(() => {
    const { answers } = window.fake
    const ask = answers.listenAsk!
    answers.listenAsk = () => {
      answers.listenAsk = ask
      return { ok: false, message: 'The line was busy.' }
    }
  })
  await page.keyboard.type('Why?')
  await page.keyboard.press('Enter')
  await page.getByText('The line was busy.').waitFor()
  await test$(page, 'chat-retry').click()
  await test$(page, 'listen-ask-answer').getByText('at its beginning').waitFor()
  await test$(page, 'listen-ask-source').last().click()
  await page.locator('[data-test="listen-play"][title="Pause"]').waitFor()
  // No time is given to hear after the press, so the mark is still on the word where the source
  // begins.
  expect(await page.locator('[data-on][data-word]').getAttribute('data-word')).toBe('0')
})

test('voices are found by what people call them, tried, and read on from the same word', async () => {
  const page = await library()
  await open(page, 'l-0')
  await test$(page, 'listen-play').click()
  await hear(page, 2)
  const place = Number(await page.locator('[data-on][data-word]').getAttribute('data-word'))
  await test$(page, 'listen-voice').click()
  await page.keyboard.type('deep')
  await expect.poll(() => page.locator('.voice-row').count()).toBe(1)
  await test$(page, 'voice-play-oliver').click()
  // Trying a voice halts the reading. It isn't a choice yet: the list of calls below holds a
  // single listenSetVoice, the one from picking the voice.
  await page.locator('[data-test="listen-play"][title="Play"]').waitFor()
  await test$(page, 'listen-voice-oliver').click()
  await test$(page, 'listen-voice').getByText('Oliver').waitFor()
  expect(await calls(page, 'listenSetVoice')).toEqual([['oliver']])
  const after = Number(await page.locator('[data-on][data-word]').getAttribute('data-word'))
  // The new voice may take up the reading one word off, but not at the start of the passage.
  expect(Math.abs(after - place)).toBeLessThanOrEqual(1)

  // A German voice reads German texts alone.
  await test$(page, 'listen-voice').click()
  await test$(page, 'listen-voice-hanna').click()
  await test$(page, 'listen-voice').getByText('Claire').waitFor()
})
