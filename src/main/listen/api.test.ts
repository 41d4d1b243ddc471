/*
 * Runs HttpListenApi against a small HTTP service that is started with the answers a test needs,
 * and checks both what is sent and what comes back. The service records the requests it gets,
 * which the tests read through asked. The cases cover links, large files sent in parts, refused
 * downloads, word timings in front of a sound, and speech that can be read while it arrives.
 */
import type { ServerResponse } from 'node:http'
import { afterEach, expect, it } from 'vitest'
import { testAccess, testAuth } from '../service/test-service'
import { HttpListenApi, splitListenDownload } from './api'
import { json, refused, startListenService, timingsOf } from './testing/listen-service'

type Service = Awaited<ReturnType<typeof startListenService>>
/**
 * Set by open and closed after each test, so a test has to call open even if it sends nothing.
 */
let service: Service

async function open(answers: Service['answers'] = {}, auth = testAuth()): Promise<HttpListenApi> {
  service = await startListenService(answers)
  return new HttpListenApi(testAccess(service.url, auth))
}
afterEach(() => service.close())

it('adds a link in the person’s name, and says which sounds this computer can make', async () => {
  const api = await open()
  for (const link of ['example.com/a', ' HTTP://example.com/b ']) await api.addLink(link, 'claire')
  // A link without a scheme gets https; one that has a scheme keeps it, in capitals or not. Blanks
  // around it are dropped.
  expect(service.asked.map(({ body }) => JSON.parse(String(body)).url)).toEqual([
    'https://example.com/a',
    'HTTP://example.com/b',
  ])
  expect(service.asked[0]!.headers).toMatchObject({
    authorization: 'Bearer token',
    'x-listen-engines': 'cloud, device, device-books, cloud-languages',
  })
  // This access has no authorization header to send and can't recover one. The count of two
  // requests below, both from the links above, shows that the call is refused before it reaches
  // the service.
  const device = testAuth({ headers: async () => ({ 'X-Device': 'this one' }), recover: async () => false })
  const stranger = new HttpListenApi(testAccess(service.url, device))
  await expect(stranger.voices()).rejects.toMatchObject({ status: 401, reason: 'sign_in_required' })
  expect(service.asked).toHaveLength(2)
})

const LARGE = 50 * 1024 * 1024 + 1
/**
 * With one byte over 50 MB, the three parts are 20 MB, 20 MB and the remaining 10,485,761 bytes.
 */
const UPLOAD = { id: 'u', uploadId: 'a/b', partBytes: 20 * 1024 * 1024, parts: 3 }

/** Takes a file in parts, of which the second fails a number of times. */
function takeParts(failures: number): Service['answers'] {
  return {
    'POST /v1/listen/uploads': json(UPLOAD),
    'PUT /v1/listen/uploads/u/parts': (response, asked) => {
      const partNumber = Number(asked.url.pathname.split('/').at(-1))
      // Only requests for part 2 use up a failure, since the count is lowered after the number has
      // matched. With two failures, the third try gets through.
      if (partNumber === 2 && failures-- > 0) return refused(500, 'internal')(response, asked)
      // The etag carries the size of the body, so the closing request, which lists the etags,
      // shows how the file was cut.
      return json({ partNumber, etag: `${asked.body.length}` })(response, asked)
    },
    'POST /v1/listen/uploads/u/complete': json({ title: 'Long' }),
    'DELETE /v1/listen/uploads/u': json({}),
  }
}

it('sends a file over 50 MB in parts, each up to three times', async () => {
  const api = await open(takeParts(2))
  expect(await api.addFile(new Uint8Array(LARGE), 'long.pdf', 'claire')).toEqual({ title: 'Long' })
  // The request that completes the upload comes last, once the parts have gone through.
  const { parts, name } = JSON.parse(String(service.asked.at(-1)!.body))
  const sizes = parts.map(({ etag }: { etag: string }) => Number(etag))
  expect([name, sizes]).toEqual([
    'long.pdf',
    [UPLOAD.partBytes, UPLOAD.partBytes, LARGE - 2 * UPLOAD.partBytes],
  ])
})

it('takes back a file whose part doesn’t get through, and sends the others no further', async () => {
  let waiting: ServerResponse | undefined
  const api = await open({
    ...takeParts(0),
    'PUT /v1/listen/uploads/u/parts/2': async (response, asked) => {
      // The refusal waits until all three parts have arrived. Otherwise part 3 might not be under
      // way yet, and there would be nothing to break off.
      await expect.poll(() => service.namesOf('PUT')).toEqual(expect.arrayContaining(['1', '2', '3']))
      refused(500, 'internal')(response, asked)
    },
    'PUT /v1/listen/uploads/u/parts/3': (response) => {
      // Part 3 gets no answer, so its response stays open until the client drops the connection;
      // the last check waits for that.
      waiting = response
    },
  })
  await expect(api.addFile(new Uint8Array(LARGE), 'long.pdf')).rejects.toMatchObject({ status: 500 })
  await expect.poll(() => service.asked.at(-1)!.route).toBe('DELETE /v1/listen/uploads/u')
  // The slash in the upload's id has to survive the trip through the query.
  expect(service.asked.at(-1)!.url.searchParams.get('uploadId')).toBe('a/b')
  await expect.poll(() => waiting!.closed).toBe(true)
})

// The first three refusals end with a reason that tells them apart; the 500 stays a general
// failure that carries its status.
it.each([
  [429, 'rate_limited', 'listen_limit', { reason: 'limit' }],
  [404, 'not_found', undefined, { reason: 'gone' }],
  [401, 'unauthorized', undefined, { reason: 'signed_out' }],
  [500, 'internal', undefined, { name: 'AccountFailure', status: 500 }],
])('a download refused with %s %s %s ends or is tried again', async (status, code, reason, failure) => {
  const api = await open({ 'GET /v1/listen/download': refused(status, code, reason) })
  await expect(api.downloadChunk('a'.repeat(32), 'claire')).rejects.toMatchObject(failure)
})

it('finds the word timings at the front of a downloaded sound', async () => {
  // Splitting needs no service, but afterEach closes one.
  await open()
  const timings = timingsOf('a'.repeat(32))
  const front = JSON.stringify(timings)
  // The length comes as text or null and tells how many bytes in front of the sound belong to the
  // timings.
  const split = (head: string, length: string | null) => {
    const { audio, timings } = splitListenDownload(Buffer.from(`${head}sound`), length)
    return [String(audio), timings]
  }
  expect(split(front, String(front.length))).toEqual(['sound', timings])
  // The front is 12 bytes long and is cut off even though it yields no timings.
  expect(split('{"words":[]}', '12')).toEqual(['sound', null])
  // Without a usable length nothing is cut off, and the whole download is sound.
  for (const length of [null, '0', 'abc', '-3']) expect(split('', length)).toEqual(['sound', null])
  // A length beyond the five bytes that are there leaves no sound at all.
  expect(split('', '99')).toEqual(['', null])
})

it('plays a spoken text while it arrives, with or without a list of its chunks', async () => {
  const id = 'a'.repeat(32)
  const speak = (headers: object) => (response: ServerResponse) =>
    response.writeHead(200, { ...headers }).end('sound')
  const api = await open({
    'POST /v1/listen/speak': speak({ 'x-listen-chunks': JSON.stringify([id]), 'x-listen-voice': 'lucia' }),
  })
  const { chunks, voice, response } = await api.speakStream('Hola', 'claire')
  // The voice named in the answer wins over the one asked for. The only chunk gets all four
  // characters of 'Hola', and its seconds are 0.
  expect([chunks, voice, await response.text()]).toEqual([[{ id, chars: 4, seconds: 0 }], 'lucia', 'sound'])
  // Replaces the answer while the service runs, so the next call gets it. A list that can't be
  // parsed gives no chunks instead of a failure, and without a voice header the voice asked for is
  // reported.
  service.answers['POST /v1/listen/speak'] = speak({ 'x-listen-chunks': 'no list' })
  expect(await api.speakStream('Hola', 'claire')).toMatchObject({ chunks: [], voice: 'claire' })
})
