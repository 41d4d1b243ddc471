/*
 * Runs the listen channels against a local service for tests: `open` starts that service, builds
 * an engine on its address and returns `ask`, which calls a channel by name with arguments of any
 * shape. Tests look at the answer a page would get, or at `service.asked` for the requests that
 * went out. `service` and `engine` are module variables that `open` fills, so a test has to call
 * it before it touches either, and the hook after each test closes both.
 */
import { afterEach, expect, it, vi } from 'vitest'
import * as core from '../../../companions/core'
import { setLocale } from '../../shared/i18n'
import { refused, startListenService } from '../listen/testing/listen-service'
import { openForTest } from '../listen/testing/open'
import { listenAnswers } from './listen'

// The channels' imports reach electron, which has no running application here, so an empty module
// takes its place.
vi.mock('electron', () => ({}))

type Service = Awaited<ReturnType<typeof startListenService>>
let service: Service
let engine: ReturnType<typeof openForTest>

/** Channels are called with whatever a page sends. */
type Loose = Record<string, (asker: unknown, ...given: unknown[]) => Promise<unknown>>

/**
 * `answers` replaces what the service says, keyed by method and path such as 'POST
 * /v1/listen/items'; `deps` goes to the engine, as in the last test, which takes its store away.
 */
async function open(answers: Service['answers'] = {}, deps = {}) {
  service = await startListenService(answers)
  engine = openForTest(core, service.url, deps)
  const setVoice = vi.fn(async () => {})
  // `followPlayback` is there for the type alone, since `listenAnswers` never calls it.
  const listen = { ...engine, followPlayback() {} }
  const channels = listenAnswers({
    listen,
    setVoice,
    windows: { app: null },
    launch: { testing: false },
    log() {},
  }) as unknown as Loose
  // The asker can be null because none of these channels reads it.
  return { setVoice, ask: (name: string, ...given: unknown[]) => channels[name]!(null, ...given) }
}
afterEach(() => {
  // The promise of `service.close()` is returned so that the next test waits until the service has
  // stopped.
  engine.hub.close()
  return service.close()
})

const GENERIC = 'Something went wrong on our side. Try again.'
const LOCKED = 'This book is locked by its shop.'

// Each row holds a channel, the arguments for `refused` and the sentence a page gets. The 'drm'
// refusal stands here twice: added as a link it gives the generic sentence, added as a file it
// passes on the shop's own, because `listenAddFile` words its refusals with `fileSentenceOf`.
it.each([
  [
    'listenAdd',
    [400, 'bad_request', 'url_blocked'],
    'Listen opens public web pages only. Check the link, or paste the text.',
  ],
  ['listenAdd', [422, 'bad_request', 'not_readable', 'That page needs a login.'], 'That page needs a login.'],
  ['listenAdd', [422, 'bad_request', 'drm', LOCKED], GENERIC],
  ['listenAddFile', [422, 'bad_request', 'drm', LOCKED], LOCKED],
  ['listenAdd', [429, 'rate_limited'], 'Too many requests right now. Wait a moment and try again.'],
  ['listenAdd', [500, 'internal'], GENERIC],
] as const)('%s refused with %j says why', async (channel, refusal, message) => {
  const [status, code, reason, told] = refusal as readonly [number, string, string?, string?]
  const answer = refused(status, code, reason, told)
  // Both routes get the same refusal, so one body serves rows of either channel.
  const { ask } = await open({ 'POST /v1/listen/items': answer, 'POST /v1/listen/files': answer })
  expect(await ask(channel, 'example.com', new Uint8Array(3))).toEqual({ ok: false, message })
})

it('never answers in English where people read another language', async () => {
  setLocale('de')
  const { ask } = await open({ 'POST /v1/listen/files': refused(422, 'bad_request', 'drm', LOCKED) })
  expect(await ask('listenAddFile', 'book.epub', new Uint8Array(3))).not.toMatchObject({ message: LOCKED })
  // The locale is shared state, and the tests below compare English sentences.
  setLocale('en')
})

it('checks what pages send', async () => {
  const { ask, setVoice } = await open()
  expect(await ask('listenAdd', '  ')).toMatchObject({ message: 'Paste a link or the text itself.' })
  expect(await ask('listenAsk', { text: ' ' })).toMatchObject({ message: 'There is no text to read here.' })
  expect(await ask('listenPreview', 'x')).toMatchObject({ ok: false })
  expect(await ask('listenAudio', '../../secret', 'claire')).toMatchObject({ ok: false })
  expect(await ask('listenCover', '../secret')).toBeNull()
  await ask('listenSetVoice', '../x')
  // Everything above has to be turned down before a request leaves or a voice is saved.
  expect([service.asked, setVoice.mock.calls]).toEqual([[], []])

  // 12.6 rounds to 13 and serves as both start and end. In the next call 'there' is no number and
  // 7 is no string, so they become 0 and an empty text.
  await ask('listenAddMark', 'item', 12.6, 'Marked')
  await ask('listenAddMark', 'item', 'there', 7)
  // Offset 0, a blank question and a title that is no string are left out of the request
  // altogether.
  await ask('listenAsk', { text: 'Text', offset: 0, question: ' ', title: 7 })
  expect(service.asked.map(({ body }) => JSON.parse(String(body)))).toEqual([
    { itemId: 'item', kind: 'bookmark', start: 13, end: 13, text: 'Marked' },
    { itemId: 'item', kind: 'bookmark', start: 0, end: 0, text: '' },
    { text: 'Text' },
  ])
})

it('renames, finishes, starts over and removes an item, and says when it is gone', async () => {
  const { ask } = await open()
  const { id } = (await ask('listenAdd', 'Some text.')) as { id: string }
  const groups = async () =>
    ((await ask('listenPage', {})) as { rows: { group: string }[] }).rows.map(({ group }) => group)
  expect(await ask('listenRename', id, 'Mine')).toEqual({
    ok: true,
    title: 'Mine',
    originalTitle: 'Some text.',
  })
  // The string 'true' doesn't finish an item, only the boolean does, so the place stays at 4 until
  // the call after.
  await ask('listenProgress', id, 4, 'true')
  expect([await groups(), await ask('listenPlace', id)]).toEqual([['In progress'], 4])
  await ask('listenProgress', id, 4, true)
  expect(await ask('listenPlace', id)).toBe(0)
  expect(await groups()).toEqual(['Finished'])
  await ask('listenRestart', id)
  expect(await groups()).toEqual(['Not started'])
  expect(await ask('listenRemove', id)).toEqual({ ok: true })
  expect([await groups(), await ask('listenPlace', id)]).toEqual([[], null])
  // `listenOpen` looks the item up itself and the others go through `onItem`, yet a page must get
  // the same sentence from all of them.
  for (const channel of ['listenOpen', 'listenRename', 'listenRestart', 'listenRemove', 'listenDownload']) {
    expect(await ask(channel, id), channel).toEqual({ ok: false, message: 'This item is gone.' })
  }
})

it('what the service makes for one person never lands with the next', async () => {
  const { ask } = await open()
  const usual = service.usual('POST /v1/listen/items')
  // Another person signs in while the request is under way, and only then does the usual answer go
  // out, so it arrives when the asker is no longer the one signed in.
  service.answers['POST /v1/listen/items'] = (response, asked) => {
    engine.hub.signIn('0a1b2c3d-0000-4000-8000-00000000000b')
    usual(response, asked)
  }
  expect(await ask('listenAdd', 'A private text.')).toMatchObject({ ok: false })
  expect(await ask('listenPage', {})).toMatchObject({ rows: [] })
})

it('says that it has nowhere to keep items without a database', async () => {
  const { ask } = await open({}, { store: () => null, longJob: () => null })
  expect(await ask('listenPage', {})).toMatchObject({ available: false, rows: [], nextCursor: null })
  expect(await ask('listenAdd', 'Text')).toEqual({ ok: false, message: GENERIC })
  expect(await ask('listenRemove', 'some-item')).toMatchObject({ ok: false })
  // Without a store, adding has to fail before the service is asked, or it would make an item that
  // nothing here can hold.
  expect(service.asked).toEqual([])
})
