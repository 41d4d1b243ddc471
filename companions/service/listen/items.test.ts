/*
 * Runs the listening routes against a started service, mostly as a signed-in person, and checks
 * how texts are added, asked about, forgotten and exported. The tests share one service and its
 * database file, so rows of earlier tests are still there; they tell their own by book id, item id
 * or the word "secret". Where the routes can't show what is left, a test opens the SQLite file
 * itself. The last two need no service and cut texts with spansOf directly.
 */
import { randomUUID } from 'node:crypto'
import type { ListenDraft } from '@ravvel/contract/listen'
import type { ListenAskAnswer, ListenFileDraft } from '@ravvel/contract/listen-books'
import { Database } from '@ravvel/database/sqlite'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { Meetings } from '../notes/testing'
import { spansOf } from './chunks'

let meetings: Meetings
beforeAll(async () => {
  meetings = await Meetings.start()
})
afterAll(() => meetings.service.close())

it('reads a note to everybody who may open it', async () => {
  const anna = await meetings.service.signIn('anna@example.com')
  const id = await meetings.record(anna, ['We decided to launch on the fourth of March.'])
  const note = { source: 'note', noteId: id }
  const draft = await anna.call<ListenDraft>('POST /v1/listen/items', note)
  expect(draft).toMatchObject({ kind: 'note', source: 'Meeting note', sourceUrl: `ravvel:note/${id}` })
  expect(draft.text).toContain('We decided to launch')
  const stranger = await meetings.service.signIn('stranger@example.com')
  // Somebody who may not open the note gets the same kind of answer as for one that doesn't exist.
  expect(await stranger.refusal('POST /v1/listen/items', note)).toMatch(/^404/)
})

it('answers questions with their place in the whole text', async () => {
  const anna = await meetings.service.signIn('anna@example.com')
  const text = 'The bridge is very old. It was built by a miller named Thomas. The river is deep.'
  // The text stands for a piece that begins at character 1000 of a longer one. Leaving out the
  // question asks for a summary.
  const ask = (question?: string) =>
    anna.call<ListenAskAnswer>('POST /v1/listen/ask', { text, offset: 1000, question })
  const { answer, sources } = await ask('Which miller built the bridge?')
  expect(answer).toContain('Thomas')
  // Places count from the start of the whole text: "It was built" is at 24 here, so a source that
  // begins there has start 1024, and the offset has to come off again before slicing.
  for (const { start, end, quote } of sources) expect(text.slice(start - 1000, end - 1000)).toBe(quote)
  expect(await ask()).toMatchObject({ kind: 'summary' })
  expect(await anna.refusal('GET /v1/listen/inbox')).toBe('501 not_configured')
})

it('forgets a book whose item was removed on a computer that was offline', async () => {
  const anna = await meetings.service.signIn('anna@example.com')
  // 13 characters 12,000 times make 156,000, too long for a row, so the answer carries a book.
  const text = 'An old book. '.repeat(12_000)
  const { book } = await anna.call<ListenFileDraft>('POST /v1/listen/items', { source: 'text', text })
  const itemId = randomUUID()
  await anna.call('POST /v1/listen/marks', { itemId, kind: 'bookmark', start: 5, end: 5, text: 'old book' })
  const row = { title: '', body_text: '', source_url: `ravvel:book/txt/${book.id}` }
  // This is the first the service hears of the item, and it is already deleted. With title and
  // body empty, only source_url still leads to the book, and only the item id to the bookmark.
  await meetings.push(anna, 'listen_item', itemId, { ...row, deleted_at: meetings.service.now() })
  expect(await anna.refusal(`GET /v1/listen/books/${book.id}`)).toBe('404 not_found')
  expect(await anna.call(`GET /v1/listen/marks?item=${itemId}`)).toEqual({ marks: [] })
})

it('forgets what it read aloud of an item that is deleted', async () => {
  const anna = await meetings.service.signIn('anna@example.com')
  const add = (text: string) => anna.call<ListenFileDraft>('POST /v1/listen/items', { source: 'text', text })
  // Tells which texts still have chunks, by their first sentence. SQLite's LIKE ignores the case
  // of ASCII letters, and the set folds the many chunks of the long text into one entry.
  const known = () => {
    const db = new Database(meetings.service.dataFile)
    const texts = db.all<{ text: string }>("SELECT text FROM listen_chunk WHERE text LIKE '%secret%'")
    db.close()
    return new Set(texts.map(({ text }) => text.split('.')[0]))
  }
  const [id, text] = [randomUUID(), 'A short secret. It has two sentences.']
  await add(text)
  await add('A kept secret.')
  const { book } = await add('A long secret.\n'.repeat(12_000))
  await anna.call(`GET /v1/listen/books/${book.id}/sections/1`)
  expect(known()).toEqual(new Set(['A short secret', 'A kept secret', 'A long secret']))

  await anna.call(`DELETE /v1/listen/books/${book.id}`)
  await meetings.push(anna, 'listen_item', id, { title: 'Secret', body_text: text })
  // The deleting row has an empty body, so the words to forget have to be known from the push
  // before it. "A kept secret" was never pushed as an item and has to stay.
  await meetings.push(anna, 'listen_item', id, {
    title: '',
    body_text: '',
    deleted_at: meetings.service.now(),
  })
  expect(known()).toEqual(new Set(['A kept secret']))
})

it('hands out what a person listens to, and forgets it with their account', async () => {
  const email = 'leaving@example.com'
  const leaving = await meetings.service.signIn(email)
  const text = 'A text that is too long for a row. '.repeat(4000)
  const { book } = await leaving.call<ListenFileDraft>('POST /v1/listen/items', { source: 'text', text })
  // No item row with this id exists; a mark is kept and exported all the same.
  await leaving.call('POST /v1/listen/marks', { itemId: 'item', kind: 'bookmark', start: 5, end: 5 })
  expect(await leaving.call('GET /v1/me/export')).toMatchObject({
    listen: { books: [{ id: book.id, text }], marks: [{ itemId: 'item' }] },
  })

  const stranger = await meetings.service.signIn('stranger@example.com')
  expect(await stranger.refusal(`GET /v1/listen/books/${book.id}`)).toBe('404 not_found')

  await leaving.call('POST /v1/me/deletion', { confirm: email })
  // Deletion is expected to be complete once the service's clock has moved on by 48 hours and the
  // same address has signed in again. The rows are then looked for under the id of the first
  // sign-in.
  meetings.service.pass(48 * 60 * 60_000)
  await meetings.service.signIn(email)
  const db = new Database(meetings.service.dataFile)
  const left = ['listen_chunk', 'listen_book', 'listen_mark'].map((table) =>
    db.all(`SELECT 1 FROM ${table} WHERE person_id = ?`, leaving.id),
  )
  // Sections are found by their book, not by a person, so they need a query of their own.
  const sections = db.all('SELECT 1 FROM listen_section WHERE book_id = ?', book.id)
  db.close()
  expect([...left, sections].flat()).toEqual([])
})

// The third column holds the expected spans; undefined stands for the whole text as a single span,
// line break included. Signs without a letter or digit, such as "* * *", get no span.
it.each([
  ['keeps a short title with its name', 'Dr. Smith came. He sat.', ['Dr. Smith came. He sat.']],
  ['goes on in the next line of a broken sentence', `${'word '.repeat(10)}\nand more.`, undefined],
  ['says nothing where there is nothing to say', '* * *\n\nHello.\n\n—', ['Hello.']],
])('cuts a text so that it %s', (_, text, spans = [text]) => {
  expect(spansOf(text).map(({ start, end }) => text.slice(start, end))).toEqual(spans)
})

it('cuts a long text into chunks at once, in whatever language', () => {
  for (const text of [
    'Ein Satz — mit Strich. '.repeat(5000),
    '这是一个句子。'.repeat(15_000),
    'x'.repeat(120_000),
    `First.${'\n'.repeat(100_000)}Last.`,
  ]) {
    // Counts processor time in microseconds, not time on the clock, so a busy machine doesn't fail
    // the test; the limit is two seconds.
    const started = process.cpuUsage()
    const spans = spansOf(text)
    expect(process.cpuUsage(started).user / 1000).toBeLessThan(2000)
    // No span may be longer than 600 characters, even where nothing offers a place to cut: 120,000
    // times "x" needs at least 200 spans.
    expect(Math.max(...spans.map(({ start, end }) => end - start))).toBeLessThanOrEqual(600)
    // Spans may leave out white space between them, but nothing else may be lost, doubled or out
    // of order.
    expect(
      spans
        .map(({ start, end }) => text.slice(start, end))
        .join('')
        .replace(/\s/g, ''),
    ).toBe(text.replace(/\s/g, ''))
  }
})
