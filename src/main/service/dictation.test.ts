/*
 * Sends dictations and edits over HTTP to a local test service and checks both sides: what the
 * request carried, and what the client made of the reply. Each test scripts its replies through
 * `serve`, which also stores how to stop that service for `afterEach`. A reply is either a status
 * with a body or a function that writes to the response itself, which is how broken and silent
 * answers are made. The metadata and timeout checks need no service and call their functions
 * directly.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { DictationRequest } from '@ravvel/contract/dictation'
import { afterAll, afterEach, beforeAll, describe, expect, it } from 'vitest'
import { type DictationInput, HttpDictationService, metadataFor, timeoutFor } from './dictation'
import { editMetadata, HttpEditService } from './edit'
import { type Reply, refusal, startService, testAccess, testAuth } from './test-service'
import { traffic } from './traffic'

const requestId = 'b1f7a9f4-0a5e-4a3c-9a39-0d5a1b0c7a11'
const answer = {
  requestId,
  raw: 'hello there',
  formatted: 'Hello there.',
  language: 'en',
  durationMs: 900,
  style: { kind: 'email', tone: 'neutral' },
  fallback: false,
  timings: { recognitionMs: 1, formattingMs: 1, totalMs: 2 },
}

let dir: string
let wavPath: string
/**
 * Does nothing until the first `serve`, so that `afterEach` can call it after a test without a
 * service.
 */
let stop: () => unknown = () => {}
/**
 * A function, because `wavPath` gets its value only in `beforeAll`, after this line has run.
 */
const input = (over: Partial<DictationInput> = {}): DictationInput => ({
  requestId,
  wavPath,
  durationMs: 900,
  ...over,
})

beforeAll(() => {
  dir = mkdtempSync(join(tmpdir(), 'ravvel-upload-'))
  wavPath = join(dir, 'a.wav')
  // Ten bytes, which the traffic count below relies on.
  writeFileSync(wavPath, 'RIFF-sound')
})
afterEach(() => stop())
afterAll(() => rmSync(dir, { recursive: true }))

async function serve(...replies: Reply[]) {
  const service = await startService(...replies)
  stop = service.stop
  return service
}

describe('HttpDictationService', () => {
  it('sends the recording with its metadata and answers the text', async () => {
    const service = await serve([200, { ...answer, ownStyle: true }])
    // A copy, as the counters are shared and go on counting in the same object.
    const before = { ...traffic }
    // The slashes at the end of the address must not show up in the request's path.
    const client = new HttpDictationService(testAccess(`${service.url}//`, testAuth({ noLog: () => true })))
    // Spanish was asked for, but the reply names no translation, so `translatedTo` is null: the
    // result follows the answer and not the request.
    expect(await client.dictate(input({ translateTo: 'es' }))).toEqual({
      formatted: 'Hello there.',
      raw: 'hello there',
      language: 'en',
      styleKind: 'email',
      ownStyle: true,
      translatedTo: null,
    })
    const [request] = service.requests
    expect(request).toMatchObject({ method: 'POST', path: '/v1/dictations' })
    expect(request!.headers.authorization).toBe('Bearer token')
    // The original content type is needed to parse the form, since it holds the boundary between
    // the parts.
    const form = await new Response(new Uint8Array(request!.body), {
      headers: { 'content-type': request!.headers['content-type']! },
    }).formData()
    expect(JSON.parse(String(form.get('metadata')))).toMatchObject({
      requestId,
      translateTo: 'es',
      noLog: true,
    })
    const audio = form.get('audio') as File
    expect([audio.name, audio.type, await audio.text()]).toEqual(['audio.wav', 'audio/wav', 'RIFF-sound'])
    // Only the audio's 10 bytes count, without the metadata or the form around them.
    expect(traffic).toEqual({ requests: before.requests + 1, bytes: before.bytes + 10 })
  })

  // Each row gives the replies, the expected failure and the calls made on the sign-in. When the
  // connection breaks matters: before any headers it is 'offline', but after a 200 that promised
  // 99 bytes and sent 6 it is 'service'.
  it.each<[string, Reply[], object, string[]]>([
    [
      'a refusal',
      [[402, refusal('quota_exceeded', 'anonymous_limit')]],
      { failure: 'anonymous_limit', status: 402 },
      [],
    ],
    [
      'a page instead of a refusal',
      [(it) => it.writeHead(500).end('<html>')],
      { failure: 'service', message: 'HTTP 500' },
      [],
    ],
    [
      'an unknown shape',
      [[200, { text: 'Hi' }]],
      { failure: 'service', message: 'The service answered an unknown shape' },
      [],
    ],
    [
      'an answer that is cut off',
      [(it) => it.writeHead(200, { 'content-length': 99 }).write('{"raw"', () => it.destroy())],
      { failure: 'service' },
      [],
    ],
    ['a dropped connection', [(it) => it.destroy()], { failure: 'offline', status: undefined }, []],
    ['a deleted workspace', [[410, refusal('gone')]], { failure: 'gone', status: 410 }, ['gone']],
    [
      'credentials refused twice',
      [[401, refusal('unauthorized', 'session_expired')]],
      { failure: 'unauthorized' },
      ['recover session_expired'],
    ],
  ])('fails for %s', async (_, replies, failure, calls) => {
    const service = await serve(...replies)
    const auth = testAuth()
    const client = new HttpDictationService(testAccess(service.url, auth))
    await expect(client.dictate(input())).rejects.toMatchObject({ name: 'ServiceFailed', ...failure })
    expect(auth.calls).toEqual(calls)
    // Refused credentials are renewed and the request is sent a second time; every other failure
    // here is final after one request.
    expect(service.requests).toHaveLength(calls[0]?.startsWith('recover') ? 2 : 1)
  })

  // The second reply sends its headers and one byte before it falls silent, so the time limit has
  // to cover reading the body as well.
  it.each<[string, Reply]>([
    ['silence', () => {}],
    ['silence in the middle of the answer', (it) => it.writeHead(200).write('{')],
  ])('gives up after %s', async (_, reply) => {
    const service = await serve(reply)
    await expect(
      new HttpDictationService(testAccess(service.url), 100).dictate(input()),
    ).rejects.toMatchObject({
      failure: 'timeout',
      message: 'The service did not answer in time',
    })
  })

  it('tries once more with new credentials, and asks nothing without any', async () => {
    const service = await serve([401, refusal('unauthorized')], [200, answer])
    expect(await new HttpDictationService(testAccess(service.url)).dictate(input())).toMatchObject({
      raw: 'hello there',
    })
    const stranger = new HttpDictationService(
      testAccess(service.url, testAuth({ headers: async () => ({}) })),
    )
    await expect(stranger.dictate(input())).rejects.toMatchObject({ failure: 'offline' })
    // Both requests belong to the first client, the refused one and its repeat. The one without
    // credentials fails before it sends anything.
    expect(service.requests).toHaveLength(2)
  })

  it('stops when the caller gives up', async () => {
    const service = await serve(() => {})
    const caller = new AbortController()
    const text = new HttpDictationService(testAccess(service.url)).dictate(input(), caller.signal)
    // Put off to a later turn, so that the abort meets a dictation already begun and not a signal
    // aborted from the start.
    setImmediate(() => caller.abort())
    await expect(text).rejects.toMatchObject({ failure: 'offline' })
  })
})

it('describes a dictation within the limits of the contract', () => {
  const words = Array.from({ length: 2500 }, (_, index) => `word ${index}`)
  const long = metadataFor(
    input({
      durationMs: 400_000,
      locale: 'zh-Hant-TW',
      m4aPath: 'a.m4a',
      app: { name: 'N'.repeat(250), bundleId: 'b'.repeat(300) },
      words,
    }),
  )
  // Parsing throws on values beyond the contract's limits, and the equality shows that it had
  // nothing to drop or change either.
  expect(DictationRequest.parse(long)).toEqual(long)
  expect(long).toMatchObject({ audio: { format: 'm4a', durationMs: 300_000 }, locale: 'zh-Hant-TW' })
  // The other end of the range: 0.4 ms becomes 1 and not 0, and an empty word list, language or
  // app name is left out, the app together with its bundle id.
  expect(
    metadataFor(input({ durationMs: 0.4, words: [], app: { name: '', bundleId: 'x' }, language: '' })),
  ).toEqual({
    requestId,
    audio: { format: 'wav', sampleRateHz: 16_000, durationMs: 1 },
  })
})

it('waits longer for recordings that are recognised in pieces', () => {
  // 90 seconds of audio get 30 seconds, 300 get 110. With 120,000 as second argument the wait for
  // the same 300 seconds rises to 120.
  expect([timeoutFor(90_000), timeoutFor(300_000), timeoutFor(300_000, 120_000)]).toEqual([
    30_000, 110_000, 120_000,
  ])
})

describe('HttpEditService', () => {
  const edit = { requestId, durationMs: 75_000, selection: 'Dear Sir', words: [] }
  const edited = { requestId, language: 'en', timings: { recognitionMs: 1, editingMs: 1, totalMs: 2 } }

  // The summary is the instruction without its polite wrapping, with a capital first letter. An
  // unchanged text gives the service's reason instead, its doubled full stop cut to one, or a
  // standard sentence when the reason is null.
  it.each([
    [
      {
        changed: true,
        reason: null,
        instruction: 'Can you make it more formal please?',
        text: 'Esteemed Sir',
      },
      { summary: 'More formal' },
    ],
    [
      { changed: false, reason: 'It is formal already..', instruction: 'more formal', text: 'Dear Sir' },
      { unchanged: 'It is formal already.' },
    ],
    [
      { changed: false, reason: null, instruction: 'hm', text: 'Dear Sir' },
      { unchanged: 'Nothing needed changing' },
    ],
  ])('answers the text and what became of it: %o', async (result, outcome) => {
    const service = await serve([200, { ...edited, ...result }])
    const text = await new HttpEditService(testAccess(service.url)).edit({ ...edit, wavPath })
    expect(text).toEqual({ formatted: result.text, raw: result.instruction, language: 'en', ...outcome })
  })

  it('keeps the selection out of its messages, and refuses one that is too long', async () => {
    const service = await serve([404, refusal('not_found')])
    const client = new HttpEditService(testAccess(service.url))
    await expect(client.edit({ ...edit, wavPath })).rejects.toMatchObject({
      failure: 'service',
      message: 'HTTP 404',
    })
    await expect(client.edit({ ...edit, wavPath, selection: 'x'.repeat(20_001) })).rejects.toThrow(
      'too long to send',
    )
    // Only the 404 reached the service: the selection of 20,001 characters was refused before a
    // request was made.
    expect(service.requests).toHaveLength(1)
    // The 75 seconds given are reported as 60, where a dictation may go up to 300.
    expect(editMetadata({ ...edit, wavPath }).audio.durationMs).toBe(60_000)
  })
})
