/*
 * Tests the notes client against a local HTTP service with prepared replies, then the functions
 * that make sentences and chunk numbers of failures, and the cleaning of guests. A client test
 * gets its service from `clientOf`, reads what arrived from `service.requests`, and leaves the
 * stopping to `afterEach`. The write-ups are streamed as raw event text, so that the reading of
 * the stream is tested along with its result.
 */
import type { ServerResponse } from 'node:http'
import { AccountFailure } from '@ravvel/contract/errors'
import { afterEach, describe, expect, it } from 'vitest'
import { cleanGuests, parseAttendeeSend } from '../../shared/attendee-send'
import { startService, testAccess } from '../service/test-service'
import { HttpNotesApi, isEnhanceFallbackError, missingChunks, notesSentence, requestSentence } from './api'

let service: Awaited<ReturnType<typeof startService>>

/**
 * The client gets this through a function, so that a test can change it after the client has been
 * made.
 */
let language: string | null = null

async function clientOf(...replies: Parameters<typeof startService>) {
  service = await startService(...replies)
  return new HttpNotesApi(testAccess(service.url), () => language)
}
afterEach(() => service?.stop())

const sent = () => JSON.parse(service.requests.at(-1)!.body.toString())

it('sends no more than the service takes, and nothing that is empty', async () => {
  const api = await clientOf([200])
  const words = Array.from({ length: 600 }, (_, index) => `word ${index}`)
  // The space before the 300 letters shows that the title is trimmed before it is cut: 200 letters
  // remain, not a space and 199.
  await api.create('n1', 'w1', 7, words, ` ${'t'.repeat(300)}`)
  expect(sent()).toMatchObject({ title: 't'.repeat(200), words: words.slice(0, 500) })
  await api.create('n1', 'w1', 7, [], '  ')
  // Compared as a whole, since an empty list, a blank title and a null language must be absent
  // from the body, not sent as empty values.
  expect(sent()).toEqual({ id: 'n1', startedAt: 7 })
  language = 'de'
  await api.create('n1', 'w1', 7, [])
  expect(sent()).toEqual({ id: 'n1', startedAt: 7, language })
  // The text has 4,004 characters, of which the last 4,000 are sent, so that `old ` falls away.
  await api.didEnd('n1', 'w1', `old ${'x'.repeat(4000)}`)
  expect(sent().tailWords).toBe('x'.repeat(4000))
  expect(service.requests.at(-1)!.headers['x-workspace-id']).toBe('w1')
})

it('lets no id lead to another path', async () => {
  const api = await clientOf([200])
  await api.getShare('a/../b?c', 'w1')
  expect(service.requests[0]!.path).toBe('/v1/notes/a%2F..%2Fb%3Fc/share')
  // Two dots have nothing that encoding would change, so that such an id is refused instead. The
  // error is thrown at once, not through a promise, hence the function around the call.
  expect(() => api.getShare('..', 'w1')).toThrow(AccountFailure)
})

describe('a streamed write-up', () => {
  const line = (text: string, more = {}) => ({ kind: 'bullet', text, from: 'transcript', ...more })
  const event = (name: string, data: object) => `event: ${name}\r\ndata: ${JSON.stringify(data)}\r\n\r\n`
  const streaming = (text: string) => (response: ServerResponse) => {
    response.writeHead(200, { 'content-type': 'text/event-stream' })
    // Cut in the middle of a character.
    const bytes = Buffer.from(text)
    // The first event is sent in two parts, 5 ms apart, so that the client has to join them before
    // it can read the line.
    response.write(bytes.subarray(0, 40))
    setTimeout(() => response.end(bytes.subarray(40)), 5)
  }
  const lines = event('line', line('Día uno')) + event('line', line('Two', { kind: 'quote', from: 'model' }))

  // The lines of the closing event replace the streamed ones, unless there are none. Comments,
  // data that isn't JSON, lines without text and events of other names are skipped.
  it.each([
    ['ends as it says', lines + event('done', { enhancedLines: [line('All')], shareUrl: null }), ['All']],
    ['without a last word has its lines', lines, ['Día uno', 'Two']],
    ['with an empty one, too', lines + event('done', { enhancedLines: [] }), ['Día uno', 'Two']],
    [
      'may hold anything',
      `: hello\n\ndata: [DONE]\n\ndata: {"x\n\n${event('line', line(''))}${event('odd', {})}${lines}`,
      ['Día uno', 'Two'],
    ],
  ])('that %s', async (_name, text, expected) => {
    const api = await clientOf(streaming(text))
    const { enhancedLines } = await api.enhance('n1', 'w1', {})
    expect(enhancedLines.map((it) => it.text)).toEqual(expected)
    // The second line was sent as a `quote` from the `model`, and comes out with the same kind and
    // source as the others.
    expect(enhancedLines.every(({ kind, from }) => kind === 'bullet' && from === 'transcript')).toBe(true)
  })

  // The last column tells whether the failure allows the fallback: a reply without any event does,
  // while an error told in the stream or a broken connection doesn't.
  it.each([
    ['ends with nothing', streaming(': nothing\n\n'), { code: 'non_sse' }, true],
    [
      'fails',
      streaming(lines + event('error', { error: { code: 'internal', message: 'no' } })),
      { status: 500 },
      false,
    ],
    ['is a page', (it: ServerResponse) => it.end('<html>'), { status: 501 }, true],
    [
      'breaks off',
      (it: ServerResponse) => it.writeHead(200, { 'content-length': 9 }).write('x') && it.destroy(),
      { code: 'offline' },
      false,
    ],
  ])('that %s is a failure', async (_name, reply, failure, isFallback) => {
    const api = await clientOf(reply)
    const error = await api.enhance('n1', 'w1', {}).catch((it) => it)
    expect(error).toMatchObject(failure)
    expect(isEnhanceFallbackError(error)).toBe(isFallback)
  })
})

// Null means that the refusal isn't about chunks, and an empty list that it is but names none. The
// second case has no reason and is known by its message, whatever the capitals; the last fails on
// its status.
it.each([
  [409, 'missing_chunks', 'not received: 3, 5', [3, 5]],
  [409, undefined, 'Chunks were Not Received', []],
  [409, 'conflict', 'busy', null],
  [500, 'missing_chunks', 'not received: 3', null],
])('a refusal %s, %s, "%s" misses the chunks %j', (status, reason, message, expected) => {
  expect(missingChunks(new AccountFailure(status, 'conflict', message, reason))).toEqual(expected)
})

it('says what went wrong, and where the recording is', () => {
  const failure = (code: string, reason?: string, retryAfter?: number) =>
    new AccountFailure(0, code, 'no', reason, retryAfter)
  // The platform decides what the machine is called, and a known time to wait adds when to try
  // again.
  expect(notesSentence(failure('offline'), 'linux')).toContain('kept on this computer')
  expect(notesSentence(failure('x', 'meeting_limit'), 'darwin')).toContain('kept on this Mac')
  expect(notesSentence(failure('x', 'storage_limit', 3600), 'win32')).toMatch(/this PC — try again after /)
  expect(notesSentence(new Error('boom'))).toBeTruthy()
  expect(requestSentence(failure('offline'))).toBe('Could not reach Ravvel right now.')
})

it('keeps only guests that mail can reach, each once', () => {
  const guests = [
    { email: ' Ana@x.org ', name: 'ana@x.org' },
    { email: 'ANA@X.ORG' },
    { email: 'no' },
    7,
    { name: 'Ben' },
  ]
  // The first two are one address once trimmed and in lower case, and a name that only repeats the
  // address is left out. The others have no address that mail can reach.
  expect(cleanGuests(guests)).toEqual([{ email: 'ana@x.org' }])
  expect(parseAttendeeSend({ status: 'queued' })).toBeNull()
  const mail = { status: 'sent', count: 1, recipients: ['Ana', ' ', 'Ben'], linksOn: 'yes' }
  // The count comes out as 2, for the recipients that aren't blank, and not as the 1 that was
  // given. A `linksOn` that isn't a boolean reads as false.
  expect(parseAttendeeSend(mail)).toMatchObject({ count: 2, linksOn: false, sendAt: null })
})
