/*
 * Tests the segment sessions over a local server, and the event parser beneath them on its own.
 * Replies are either plain records or an event stream that trickles in byte by byte, so nothing
 * may depend on where a piece of the answer ends. The temporary folder with its two small
 * recordings is shared by all tests, while each server is stopped after its own test.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, afterEach, beforeAll, describe, expect, it } from 'vitest'
import { type FinishEvent, HttpSessionApi } from './dictation-session-api'
import { sseParser } from './event-stream'
import { type Reply, refusal, startService, testAccess } from './test-service'

const sessionId = '4c8e3df0-8f8a-4f0e-bd07-3f1c2f9f4a55'
const result = {
  requestId: sessionId,
  sessionId,
  segments: 2,
  raw: 'ça va',
  formatted: 'Ça va.',
  language: 'fr',
  durationMs: 9000,
  style: { kind: 'other', tone: 'neutral' },
  fallback: false,
  timings: { recognitionMs: 1, formattingMs: 1, totalMs: 2 },
}
/**
 * The index matches the segment that the test below sends; the other values only have to fit the
 * schema.
 */
const received = { sessionId, index: 3, isNew: true, receivedMs: 1, remainingMs: 1 }

let dir: string
let stop: () => unknown = () => {}

beforeAll(() => {
  dir = mkdtempSync(join(tmpdir(), 'ravvel-session-'))
  for (const name of ['seg.m4a', 'seg.wav']) writeFileSync(join(dir, name), 'sound')
})
afterEach(() => stop())
afterAll(() => rmSync(dir, { recursive: true }))

async function serve(...replies: Reply[]) {
  const service = await startService(...replies)
  stop = service.stop
  // The slash at the end is deliberate: `serviceRoot` must strip it, or the paths checked below
  // would begin with two.
  return { ...service, api: new HttpSessionApi(testAccess(`${service.url}/`)) }
}

/** Streams a text one byte at a time. */
const trickle =
  (text: string): Reply =>
  async (response) => {
    response.writeHead(200, { 'content-type': 'text/event-stream; charset=utf-8' })
    // Waiting for each write keeps the bytes in order and apart. A letter such as "Ç" takes two
    // bytes in UTF-8, so it can arrive in halves and must be put together again.
    for (const byte of Buffer.from(text)) await new Promise((sent) => response.write(Buffer.of(byte), sent))
    response.end()
  }

describe('sseParser', () => {
  // Holds the odd cases of the format: a comment, both kinds of line ends, a colon without a blank
  // after it, two data lines that join with a line break, an event without a name, which becomes
  // `message`, and an ending with no data, which yields nothing.
  const text = ': hello\r\n\r\nevent: delta\r\ndata: one\r\ndata:two\r\n\r\nid: 7\ndata: 3\n\nevent: half\n'

  // The first size feeds the text whole; size 1 parts every `\r` from its `\n`, which must not
  // count as two line ends.
  it.each([text.length, 1, 2, 3, 7])('hears the same events in pieces of %i characters', (size) => {
    const events: string[][] = []
    const feed = sseParser((event, data) => events.push([event, data]))
    for (let at = 0; at < text.length; at += size) feed(text.slice(at, at + size))
    expect(events).toEqual([
      ['delta', 'one\ntwo'],
      ['message', '3'],
    ])
  })
})

describe('HttpSessionApi', () => {
  // The first segment appears twice because its 401 is followed by a second attempt, whose body
  // has to be read from the file again. Its length of 7000.4 ms goes out as 7000; the WAV file's
  // length is left out.
  it('names the length of AAC segments only, and sends them again with new credentials', async () => {
    const { api, requests } = await serve([401, refusal('unauthorized')], [200, received])
    await api.putSegment(sessionId, 3, join(dir, 'seg.m4a'), undefined, 7000.4)
    await api.putSegment(sessionId, 3, join(dir, 'seg.wav'), undefined, 7000)
    const path = `/v1/dictation-sessions/${sessionId}/segments/3`
    expect(requests.map((it) => [it.path, it.headers['content-type'], String(it.body)])).toEqual([
      [`${path}?durationMs=7000`, 'audio/mp4', 'sound'],
      [`${path}?durationMs=7000`, 'audio/mp4', 'sound'],
      [path, 'audio/wav', 'sound'],
    ])
  })

  it('reads the streamed text of a finish, its last event unclosed', async () => {
    // The unknown `progress` event must pass unheard, and the result must count although no blank
    // line follows it.
    const stream = `event: delta\ndata: {"text":"Ça"}\n\nevent: progress\ndata: {}\n\nevent: result\ndata: ${JSON.stringify(result)}`
    const { api, requests } = await serve(trickle(stream))
    const events: FinishEvent[] = []
    const riding = { index: 1, path: join(dir, 'seg.m4a'), durationMs: 2000 }
    expect(await api.finish(sessionId, 2, (event) => events.push(event), undefined, riding)).toEqual(result)
    expect(events).toEqual([
      { type: 'delta', text: 'Ça' },
      { type: 'result', result },
    ])
    // The body is the recording itself, so the number of segments has to travel in the query.
    expect(requests[0]!.path).toBe(`/v1/dictation-sessions/${sessionId}/finish?segments=2&durationMs=2000`)
  })

  it('takes a finish that is one JSON record', async () => {
    const { api, requests } = await serve([200, result])
    expect(await api.finish(sessionId, 2, () => {})).toEqual(result)
    expect(JSON.parse(String(requests[0]!.body))).toEqual({ segments: 2 })
  })

  // These streams all come with a 200, so the failure can only be found while reading them. The
  // last two rows end in the same general failure: an unreadable result counts as none.
  it.each([
    ['an error event', `event: error\ndata: ${JSON.stringify(refusal('no_speech'))}\n\n`, 'no_speech'],
    ['no result', 'event: delta\ndata: {"text":"Ça"}\n\n', 'service'],
    ['an unreadable result', 'event: result\ndata: {"raw":"x"}\n\n', 'service'],
  ])('fails without a status for %s', async (_, stream, failure) => {
    const { api } = await serve(trickle(stream))
    const text = api.finish(sessionId, 2, () => {})
    await expect(text).rejects.toMatchObject({ failure, status: undefined })
  })

  it('tells why a call was refused, but never fails to cancel or to warm up', async () => {
    const { api } = await serve([409, refusal('conflict', 'session_open')])
    await expect(api.get(sessionId)).rejects.toMatchObject({
      status: 409,
      reason: 'session_open',
      failure: 'workspace',
    })
    // Neither call may throw, whatever the server answers.
    await api.cancel(sessionId)
    await api.warm()
  })
})
