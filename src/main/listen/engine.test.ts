/*
 * Runs the whole listening engine against a service started for each test, whose answers can be
 * replaced by route and whose requests are recorded. `start` has to come before `open`, which
 * takes the address from the shared `service`. Opening another engine on the same `dataDir` plays
 * the part of a restart, and closing the service first plays the part of a lost network. Most
 * checks compare what the engine shows with what the service was asked, so a needless request
 * fails a test as surely as a wrong answer.
 */
import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import type { ListenBook } from '@ravvel/contract/listen-books'
import { afterEach, expect, it, vi } from 'vitest'
import * as core from '../../../companions/core'
import { homeResume } from '../../shared/home/next-thing'
import { chunksOf, json, refused, startListenService } from './testing/listen-service'
import { openForTest } from './testing/open'

type Service = Awaited<ReturnType<typeof startListenService>>
type Opened = ReturnType<typeof openForTest>

let service: Service
const opened: Opened[] = []

async function start(answers?: Service['answers']): Promise<Service> {
  service = await startListenService(answers)
  return service
}

function open(deps?: Parameters<typeof openForTest>[2]): Opened {
  const engine = openForTest(core, service.url, deps)
  opened.push(engine)
  return engine
}

afterEach(async () => {
  // Some tests leave fake timers on, so the real ones come back before anything is closed. The
  // service may already be closed by the test itself, and is then closed a second time here.
  vi.useRealTimers()
  // `splice(0)` empties the list while handing it over, so no hub is closed again after the next
  // test.
  for (const { hub } of opened.splice(0)) hub.close()
  await service.close()
})

const TEXT = 'One is here. Two is here. Three is here. Four is here. Five is here. Six is here.'
const addText = ({ library, api }: Opened, text = TEXT) => library.add(() => api.addText(text))
const openItem = ({ library }: Opened, id: string, at?: number) => library.open(library.get(id)!, at, false)
const textOf = async (answer: Response | Promise<Response>) => (await answer).text()

it('opens an item where it was left, with its first sound on the way', async () => {
  await start()
  const engine = open()
  const { id } = await addText(engine)
  // The first sentence takes twelve characters, so place 14 lies in the second one, and
  // `chunks[1]` is the sound to expect first.
  await engine.library.saveProgress(id, 14, false)
  const { chunks, voice, entry } = await openItem(engine, id)
  expect([voice, entry.positionChars, chunks.length]).toEqual(['claire', 14, 6])
  await vi.waitFor(() => expect(service.namesOf('GET /v1/listen/timings')).toEqual([chunks[1]!.id]))
  expect(await textOf(engine.stream.respond(chunks[1]!.id, voice))).toBe(`the sound of ${chunks[1]!.id}`)
  // One request in all: the sound begun by the opening and the one played by the stream must not
  // be fetched separately.
  expect(service.namesOf('GET /v1/listen/audio')).toEqual([chunks[1]!.id])
})

it('plays the sample of a voice once, and again when something else speaks for it', async () => {
  await start({ 'GET /v1/listen/voices/claire/preview': (response) => response.end('Hello.') })
  const { previews, voices } = open()
  const hear = async () => {
    expect(await textOf(previews.respond('claire', null))).toBe('Hello.')
    return service.namesOf('GET /v1/listen/voices/claire/preview').length
  }
  await voices.list()
  expect([await hear(), await hear()]).toEqual([1, 1])
  const claire = { id: 'claire', name: 'Claire', language: 'en', model: 'two', wordsPerMinute: 150 }
  // The same voice id now comes with the model `two`, so a sample kept from before no longer fits
  // it.
  service.answers['GET /v1/listen/voices'] = json({
    voices: [claire],
    defaults: { en: 'claire', es: 'lucia' },
  })
  // Only the date is faked, since requests still need running timers. The jump is 3,700 seconds, a
  // little over an hour, after which the list of voices is expected to be asked for again.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 3_700_000 })
  await voices.list()
  expect([await hear(), await hear()]).toEqual([2, 2])
})

it('a download that was cut off fetches only the rest, and then plays without a network', async () => {
  let left = 3
  const usual = (await start()).usual('GET /v1/listen/download')
  // The counter lets three requests through and refuses each one after them, so three of the six
  // chunks arrive: 50 percent.
  service.answers['GET /v1/listen/download'] = (response, asked) =>
    left-- > 0 ? usual(response, asked) : refused(429, 'rate_limited', 'listen_limit')(response, asked)
  const first = open()
  const { id } = await addText(first)
  expect(await first.downloads.download(id)).toBe('limit')
  expect(first.downloads.stateOf(id)).toEqual({ state: 'paused', percent: 50, reason: 'limit' })

  left = 99
  service.asked.length = 0
  const second = open({ dataDir: first.dataDir })
  await second.downloads.resumeAll()
  // Three requests are the three missing sounds alone. The manifest on the disk still holds the
  // plan, so the text isn't cut again.
  expect(service.asked).toHaveLength(3)
  expect(second.downloads.stateOf(id)).toEqual({ state: 'downloaded', device: false })

  // This has to happen while the service still answers: the third engine starts without it and is
  // expected to know the name Claire.
  await second.voices.list()
  await service.close()
  // The setting asks for another voice, but the sounds on the disk are named after `claire`, so
  // the item has to open with the voice it was downloaded in.
  const third = open({ dataDir: first.dataDir, settings: () => ({ voice: 'other' }) })
  const { chunks, voice, voices } = await openItem(third, id)
  expect([chunks.length, voice, voices[0]?.name]).toEqual([6, 'claire', 'Claire'])
  expect(await textOf(third.stream.respond(chunks[5]!.id, voice))).toBe(`the sound of ${chunks[5]!.id}`)
  expect(await third.sounds.timings(chunks[5]!.id, voice)).toMatchObject({ status: 'ok' })
  await third.downloads.remove(id)
  expect([third.downloads.stateOf(id), readdirSync(join(first.dataDir, 'listen-downloads'))]).toEqual([
    null,
    [],
  ])
})

it('downloads are the person’s who made them, and go on when they are back', async () => {
  await start()
  const usual = service.usual('GET /v1/listen/download')
  let person: string | null = 'anna'
  let leave = () => {}
  // The person leaves in the middle of a request, which is then answered as usual. `signOut`
  // aborts with the reason `signed_out`, and that becomes the status of the download.
  service.answers['GET /v1/listen/download'] = (response, asked) => {
    leave()
    usual(response, asked)
  }
  const engine = open({ personId: () => person })
  const { downloads } = engine
  const { id } = await addText(engine)
  leave = () => {
    person = null
    downloads.signOut()
  }
  expect(await downloads.download(id)).toBe('signed_out')

  person = 'ben'
  // Without this reset, the next request would sign the person out again, and the last download
  // could not finish.
  leave = () => {}
  // Both calls look only at downloads of the current owner, so Ben neither continues nor deletes
  // what Anna has.
  await downloads.resumeAll()
  await downloads.removeAll()
  expect([downloads.stateOf(id), downloads.ids(), downloads.usedBytes()]).toEqual([null, [], 0])
  person = 'anna'
  expect(downloads.stateOf(id)).toMatchObject({ state: 'paused', reason: 'signed_out' })
  await downloads.resumeAll()
  expect(downloads.stateOf(id)).toMatchObject({ state: 'downloaded' })
})

it('a download doesn’t go on when another computer has deleted the item', async () => {
  await start({ 'GET /v1/listen/download': refused(429, 'rate_limited', 'listen_limit') })
  const engine = open()
  const { id } = await addText(engine)
  expect(await engine.downloads.download(id)).toBe('limit')
  engine.hub.listen()!.deleteListen(id)
  service.asked.length = 0
  // A download stopped by `limit` is normally resumed, but `resumeAll` first asks whether the item
  // is still there.
  await engine.downloads.resumeAll()
  expect(service.asked).toEqual([])
})

it('a download removed while it runs leaves nothing behind', async () => {
  await start()
  const engine = open()
  const { id } = await addText(engine)
  const usual = service.usual('GET /v1/listen/download')
  let removed: Promise<void> | undefined
  service.answers['GET /v1/listen/download'] = (response, asked) => {
    // Only the first request starts the removal; any further one waits for the same promise. The
    // answer is held until the folder is gone, so the sound arrives when `saveChunk` must no
    // longer write it.
    removed ??= engine.downloads.remove(id)
    void removed.then(() => usual(response, asked))
  }
  expect(await engine.downloads.download(id)).toBe('cancelled')
  expect(existsSync(join(engine.dataDir, 'listen-downloads', id))).toBe(false)
  expect(engine.downloads.stateOf(id)).toBeNull()
})

it('no id of the service leads out of the folder of a download', async () => {
  await start()
  const first = open()
  const { dataDir } = first
  const { id } = await addText(first)
  service.answers['GET /v1/listen/voices'] = json({ voices: [], defaults: { en: '../../evil' } })
  const second = open({ dataDir })
  await second.voices.list()
  expect(await second.downloads.download(id)).toBe('done')
  // With the manifest gone, the next engine has to ask for the chunks again and so meets the ids
  // below.
  await second.downloads.remove(id)

  // Joined to `listen-downloads/<id>`, a name such as `../../evil0` would land directly in
  // `dataDir`, which is why the search below covers that whole folder.
  const chunks = chunksOf(TEXT).map((chunk) => ({ ...chunk, id: `../../evil${chunk.index}` }))
  service.answers['POST /v1/listen/chunks'] = json({ chunks, language: 'en' })
  expect(await open({ dataDir }).downloads.download(id)).toBe('failed')
  const names = readdirSync(dataDir, { recursive: true, encoding: 'utf8' })
  expect(names.filter((name) => name.includes('evil'))).toEqual([])
})

it('while an item plays, sync takes its place once a minute, and at once when it pauses', async () => {
  await start()
  const engine = open()
  const { id } = await addText(engine)
  const { library, seen } = engine
  const save = (at: number) => library.saveProgress(id, at, false)
  vi.useFakeTimers()
  try {
    library.followPlayback({ id, title: '', status: 'playing' })
    for (let at = 1; at <= 30; at++) {
      await save(at)
      vi.advanceTimersByTime(5000)
    }
    // Thirty saves five seconds apart span 150 seconds, and by then only two syncs may have been
    // counted.
    expect(seen.syncs).toBe(2)
    library.followPlayback({ id, title: '', status: 'paused' })
    expect(seen.syncs).toBe(3)
    await save(31)
    // Once paused, a save no longer waits for the minute: the count rises from 3 to 4 with it.
    expect([seen.syncs, library.get(id)!.positionChars]).toEqual([4, 31])
  } finally {
    vi.useRealTimers()
  }
})

const BOOK = '3f1c0a52-7f0e-4a0b-9d51-0c2f6a7f8e11'
const SECTIONS = ['Chapter one. It begins. ', 'Chapter two. It ends.']

/** A book of two sections; while it is being read, only the first is known. */
function serveBook(facts: { processing?: true } = {}) {
  // The first text has 24 characters with its closing space, so the second section starts at 24
  // and the book ends at 45.
  const starts = [0, SECTIONS[0]!.length]
  service.answers[`GET /v1/listen/books/${BOOK}`] = (response, asked) => {
    const known = facts.processing ? SECTIONS.slice(0, 1) : SECTIONS
    const sections = known.map((text, at) => ({ start: starts[at]!, end: starts[at]! + text.length }))
    const chars = sections.at(-1)!.end
    const book: Partial<ListenBook> = {
      id: BOOK,
      title: 'A book',
      chars,
      words: 9000,
      minutes: 90,
      cover: true,
      sections,
      ...facts,
    }
    json(book)(response, asked)
  }
  for (const [index, text] of SECTIONS.entries()) {
    const start = starts[index]!
    // `chunksOf` counts from the start of its text, while the service counts from the start of the
    // book. The chunks of the second section therefore move on by 24.
    const chunks = chunksOf(text).map((it) => ({ ...it, start: it.start + start, end: it.end + start }))
    service.answers[`GET /v1/listen/books/${BOOK}/sections/${index}`] = json({ index, start, text, chunks })
  }
  // A draft carries the first section's text and no chunks. The book's id at the end of
  // `sourceUrl` is what leads to the rest.
  return {
    title: 'A book',
    text: SECTIONS[0],
    sourceUrl: `ravvel:book/epub/${BOOK}`,
    voice: 'claire',
    chunks: [],
  }
}

it('opens a book at the section of a place, and offline at any other', async () => {
  await start()
  const draft = serveBook()
  const engine = open()
  const { id } = await engine.library.add(async () => draft as never)
  const first = await openItem(engine, id)
  expect([first.entry.bodyText, first.book]).toMatchObject([
    SECTIONS[0],
    { sectionIndex: 0, positionChars: 0 },
  ])
  expect(await engine.downloads.download(id)).toBe('done')
  await service.close()

  const again = open({ dataDir: engine.dataDir })
  const second = await openItem(again, id, 9999)
  // Place 9999 lies beyond the 45 characters, so it becomes the last one: place 20 in the second
  // section, whose text has 21.
  expect(second.entry).toMatchObject({ bodyText: SECTIONS[1], positionChars: SECTIONS[1]!.length - 1 })
  // The places count from the section again, no longer from the book, and so do the indexes.
  expect(second.chunks.map(({ start, index }) => [start, index])).toEqual([
    [0, 0],
    [12, 1],
  ])
  expect((await again.library.list('')).rows).toMatchObject([{ left: '1 h 30 min', cover: true }])
})

it('the library is told once when the length of its books is known, and not when it can’t be', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  await start()
  const draft = serveBook()
  const engine = open()
  const { id } = await engine.library.add(async () => draft as never)
  const leftOf = async () => (await engine.library.list('')).rows[0]!.left
  const answer = service.answers[`GET /v1/listen/books/${BOOK}`]!
  service.answers[`GET /v1/listen/books/${BOOK}`] = refused(500, 'internal')
  const changes = engine.seen.changes
  // Three listings in a row may lead to only one request for the book's facts, even though that
  // request fails.
  for (let n = 0; n < 3; n++) await leftOf()
  await vi.waitFor(() => expect(service.namesOf('GET /v1/listen/books')).toEqual([BOOK]))
  vi.advanceTimersByTime(2000)
  expect([engine.seen.changes, await leftOf()]).toEqual([changes, ''])

  service.answers[`GET /v1/listen/books/${BOOK}`] = answer
  const later = open({ dataDir: engine.dataDir })
  expect((await later.library.list('')).rows[0]!.left).toBe('')
  await vi.waitFor(() => {
    // The request ends at an unknown moment and the notice waits for a faked timer, so each new
    // attempt moves the clock on.
    vi.advanceTimersByTime(2000)
    expect(later.seen.changes).toBe(1)
  })
  expect((await later.library.list('')).rows).toMatchObject([{ id, left: '1 h 30 min' }])
  // Home reads it there.
  const [row] = later.hub.listen()!.listenRows(null, null, 1).items
  // The draft's own text has 24 characters; a length of 45 shows that the facts of the book have
  // reached the stored row.
  expect(row).toMatchObject({ wordCount: 9000, bodyLength: SECTIONS.join('').length })
})

it('Home and the list say the same of what is left', async () => {
  await start()
  const draft = serveBook()
  const engine = open()
  const { library, books } = engine
  // Loads the facts of the book beforehand, for without them its row would show nothing left.
  await books.get(BOOK)
  const text = await addText(engine, 'Two words. '.repeat(1500))
  const book = await library.add(async () => draft as never)
  await library.saveProgress(text.id, 3300, false)
  await library.saveProgress(book.id, 20, false)
  const { rows } = await library.list('')
  // The text has 3,000 words in 16,500 characters. Place 3,300 is a fifth of it, which leaves
  // 2,400 words, or 16 minutes at 150 words a minute.
  expect(rows.find(({ id }) => id === text.id)!.left).toBe('16 min left')
  for (const item of await library.begun())
    expect(homeResume([item], Date.now())?.left).toBe(rows.find(({ id }) => id === item.id)!.left)
})

it('the computer reads what the service has no voice for, on and off the network', async () => {
  const czech = 'Dobrý den. Jak se máte?'
  await start({
    'POST /v1/listen/items': json({
      title: 'Czech',
      text: czech,
      sourceUrl: null,
      voice: '',
      chunks: chunksOf(czech, 'cs'),
    }),
  })
  const engine = open()
  const { id } = await addText(engine, czech)
  expect(await engine.downloads.download(id)).toBe('done')
  // Each chunk is read by the computer, so none is left to download: the total is 0, and `stateOf`
  // reports `device` as true.
  expect(engine.downloads.stateOf(id)).toEqual({ state: 'downloaded', device: true })
  await service.close()

  const again = open({ dataDir: engine.dataDir })
  const { chunks, voice } = await openItem(again, id)
  const wav = new Uint8Array(await (await again.stream.respond(chunks[0]!.id, voice)).arrayBuffer())
  expect(new TextDecoder().decode(wav.subarray(0, 4))).toBe('RIFF')
  const answer = await again.sounds.timings(chunks[0]!.id, voice)
  const timings = answer.status === 'ok' ? answer.timings : undefined
  expect(timings?.words.map(({ w, cs }) => [w, cs])).toEqual([
    ['Dobrý', 0],
    ['den', 6],
  ])
  expect(timings!.words[1]!.e).toBeLessThanOrEqual(timings!.durationMs)
})

it('a deleted note takes along what was made of it to be read aloud, and its sound', async () => {
  await start()
  const { library, downloads, api } = open()
  const keep = async (sourceUrl: string | null) => {
    const { id } = await library.add(async () => ({ ...(await api.addText(TEXT)), sourceUrl }))
    await downloads.download(id)
    return id
  }
  await keep('ravvel:note/n1')
  await keep('tovik:note/voice/n1')
  const others = [await keep('ravvel:note/n2'), await keep(null)]
  // `remove` uses `this`, so it is bound before the instance gets a replacement. That one deletes
  // and then throws, and `removeNote` still has to reach the second item made from the note.
  const remove = downloads.remove.bind(downloads)
  downloads.remove = async (id) => {
    await remove(id)
    throw new Error('a player has a file of it open')
  }
  await library.removeNote('n1')
  // `others.sort()` sorts the array in place, and the next check relies on that order.
  expect((await library.list('')).rows.map(({ id }) => id).sort()).toEqual(others.sort())
  expect(downloads.ids().sort()).toEqual(others)
})

it('pages through the groups, each from its own place', async () => {
  await start()
  const engine = open()
  const ids: string[] = []
  for (let n = 0; n < 52; n++) ids.push((await addText(engine, `Text ${n}.`)).id)
  await engine.library.saveProgress(ids[3]!, 2, true)
  const pages = []
  for (let cursor: string | null = ''; cursor !== null; ) {
    const page = await engine.library.page({ cursor })
    pages.push(page.rows.length)
    cursor = page.nextCursor
  }
  // Of 52 items one is finished. The 51 others fill a page of 50 and one of a single row, and the
  // finished one comes on a page of its own.
  expect(pages).toEqual([50, 1, 1])
  expect((await engine.library.page({ query: 'text 51' })).rows).toHaveLength(1)
  // A search isn't cut at 50 rows. None of the texts contains this word, so the match comes from
  // something else that the row carries.
  expect((await engine.library.page({ query: 'pasted' })).rows).toHaveLength(52)
  expect((await engine.library.page({ cursor: '7|' })).rows).toMatchObject([{ group: 'Finished' }])
})
