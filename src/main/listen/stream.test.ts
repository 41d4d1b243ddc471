/*
 * Drives the stream cache with a fake `fetch` whose bodies are fed by hand, so that each test
 * decides when bytes arrive, end or break off. A sound has to be asked for before `send` or `end`,
 * because both act on the newest source. The tests cover shared reading, ranges, failures,
 * fetching ahead and refused ids.
 */
import { AccountFailure } from '@ravvel/contract/errors'
import { expect, it, vi } from 'vitest'
import { ListenStreamCache, type ListenStreamDeps } from './stream'

const ID = 'a'.repeat(32)
const idOf = (n: number) => n.toString(16).padStart(32, '0')

/** A cache whose sounds arrive as the test sends them. */
function openCache(length?: number) {
  const sources: ReadableStreamDefaultController<Uint8Array>[] = []
  const fetch = vi.fn<ListenStreamDeps['fetch']>(async () => {
    // `start` runs while the stream is being built, so its controller is in `sources` before the
    // response is handed out.
    const body = new ReadableStream({ start: (source) => void sources.push(source) })
    return new Response(body, { headers: length ? { 'content-length': String(length) } : {} })
  })
  // Two sentences are enough to tell a broken connection from a refusal by the service.
  const sentence = (error: unknown) =>
    error instanceof AccountFailure && error.code === 'offline' ? 'Nobody answers.' : 'It is refused.'
  const cache = new ListenStreamCache({ fetch, sentence, log() {} })
  const send = (text: string, source = sources.at(-1)!) => source.enqueue(new TextEncoder().encode(text))
  const end = () => sources.at(-1)!.close()
  const ask = (range?: string, id = ID) => cache.respond(id, 'claire', [], range)
  return { cache, fetch, sources, send, end, ask }
}

const rangeOf = ({ status, headers }: Response) => [status, headers.get('content-range')]

it('is heard from its first byte on, by every reader, with one request', async () => {
  const { ask, send, end, fetch } = openCache()
  // No length is known yet, so the range can't be honoured and the second reader gets everything
  // with status 200.
  const [one, other] = await Promise.all([ask(), ask('bytes=2-')])
  expect([one.status, other.status, one.headers.get('content-length')]).toEqual([200, 200, null])
  const reader = one.body!.getReader()
  send('abc')
  expect(new TextDecoder().decode((await reader.read()).value)).toBe('abc')
  // One reader leaving must not stop the sound for the other.
  await reader.cancel()
  send('def')
  end()
  expect(await other.text()).toBe('abcdef')
  // The end of the body has set the length to 6, so the same kind of range is now answered.
  expect(await (await ask('bytes=2-3')).text()).toBe('cd')
  expect(fetch).toHaveBeenCalledOnce()
})

// An end past the sound is cut to its last byte, and a start past it gives 416. A reversed range,
// one without a first byte and a list of ranges are not parsed, so the whole sound is the answer.
it.each([
  ['bytes=0-', 206, 'bytes 0-5/6', 'abcdef'],
  ['bytes=2-3', 206, 'bytes 2-3/6', 'cd'],
  ['bytes=4-99', 206, 'bytes 4-5/6', 'ef'],
  ['bytes=6-', 416, 'bytes */6', ''],
  ['bytes=5-2', 200, null, 'abcdef'],
  ['bytes=-2', 200, null, 'abcdef'],
  ['bytes=0-1,3-4', 200, null, 'abcdef'],
])('answers %s while the rest arrives, and afterwards', async (range, status, told, text) => {
  // The length comes with the headers, so status and range are settled before any byte is sent.
  const { ask, send, end } = openCache(6)
  const early = await ask(range)
  expect(rangeOf(early)).toEqual([status, told])
  const heard = early.text()
  send('abc')
  send('def')
  end()
  expect(await heard).toBe(text)
  const late = await ask(range)
  expect([...rangeOf(late), await late.text()]).toEqual([status, told, text])
})

it('tells of a failure, and tries again the next time', async () => {
  const { cache, ask, send, sources, fetch } = openCache()
  const begun = await ask()
  send('abc')
  // The answer has begun with 200, so the failure can only show while its body is read.
  sources[0]!.error(new Error('cut'))
  await expect(begun.text()).rejects.toThrow('Nobody answers.')
  expect(cache.lastError(ID, 'claire')).toBe('Nobody answers.')

  fetch.mockRejectedValueOnce(new AccountFailure(429, 'rate_limited', 'Slowly'))
  const refused = await ask()
  expect([refused.status, await refused.text()]).toEqual([429, 'It is refused.'])
  // Status 0 is no HTTP status, so it becomes 503, whereas the 429 above is passed on.
  fetch.mockRejectedValueOnce(new AccountFailure(0, 'offline', 'No network'))
  expect((await ask()).status).toBe(503)
  // A failed sound leaves the cache, which is why each new request fetches again; a new fetch also
  // clears the last error.
  expect((await ask()).status).toBe(200)
  expect(cache.lastError(ID, 'claire')).toBeNull()
})

it('fetches the next chunk ahead, keeps the last eight, and takes over one that is spoken already', async () => {
  const { cache, fetch } = openCache()
  // Only the first of the next chunks is fetched ahead, and it is told of the rest.
  await cache.respond(idOf(1), 'claire', [idOf(2), idOf(3)])
  expect(fetch.mock.calls.map(([id, , next]) => [id, next])).toEqual([
    [idOf(1), [idOf(2), idOf(3)]],
    [idOf(2), [idOf(3)]],
  ])
  cache.ingest(idOf(3), 'claire', new Response('spoken'))
  expect(await (await cache.respond(idOf(3), 'claire')).text()).toBe('spoken')
  // The chunk is kept already, so the second answer is cancelled instead of being left open.
  const cancel = vi.fn()
  cache.ingest(idOf(3), 'claire', new Response(new ReadableStream({ cancel })))
  expect(cancel).toHaveBeenCalledOnce()

  // Two fetches so far and six here make eight. Chunk 3 was taken over without one, so nine chunks
  // have come by and the oldest, 1, is dropped. Chunk 2 is still there; asking for 1 is the ninth
  // fetch.
  for (let n = 4; n <= 9; n++) cache.warm(idOf(n), 'claire')
  expect(fetch).toHaveBeenCalledTimes(8)
  cache.warm(idOf(2), 'claire')
  cache.warm(idOf(1), 'claire')
  expect(fetch).toHaveBeenCalledTimes(9)
})

it('asks for nothing that is no chunk or no voice', async () => {
  const { cache, fetch } = openCache()
  const wrong = [
    ['../../secret', 'claire'],
    [ID, '../x'],
    [ID.toUpperCase(), 'claire'],
  ] as const
  for (const [id, voice] of wrong) {
    expect((await cache.respond(id, voice)).status).toBe(400)
    cache.warm(id, voice)
    cache.ingest(id, voice, new Response('x'))
  }
  expect(fetch).not.toHaveBeenCalled()
})
