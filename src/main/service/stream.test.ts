/*
 * Runs the stream client against a real WebSocket server on this machine, so that the order of
 * frames, the close reasons and the credentials are seen from the service's side. `serve` starts
 * that server and returns its notes together with a maker of clients, while a step function
 * scripts the replies to each text message. The server sits in a shared variable that is torn down
 * after each test. The last two tests check the limits for context and waiting time without a
 * connection.
 */
import type { AddressInfo } from 'node:net'
import { StreamClientMessage } from '@ravvel/contract/stream'
import { afterEach, describe, expect, it } from 'vitest'
import { type WebSocket, WebSocketServer } from 'ws'
import { until } from '../dictation/testing/until'
import { cleanContext, DictationStreamClient, finalizeTimeoutFor, type StreamOptions } from './stream'
import { refusal, testAccess, testAuth } from './test-service'
import { traffic } from './traffic'

const sessionId = '4c8e3df0-8f8a-4f0e-bd07-3f1c2f9f4a55'
const text = { raw: 'hello there', formatted: 'Hello there.' }
const final = { type: 'final', ...text }

let service: WebSocketServer | undefined
// Open sockets are cut as well, since closing the server mainly stops new connections and a
// leftover one could outlive its test.
afterEach(() => {
  for (const socket of service?.clients ?? []) socket.terminate()
  service?.close()
})

type Step = (socket: WebSocket, message: { type: string }) => void

/** A service that notes what it hears, names frames by their text, and does a step for each message. */
async function serve(step: Step, verify?: (token: string | undefined) => number) {
  // Audio and message types share this list, which makes their order testable; `messages` keeps
  // the parsed JSON alone, for its content.
  const heard: string[] = []
  const messages: object[] = []
  service = new WebSocketServer({
    host: '127.0.0.1',
    port: 0,
    // Decides during the HTTP upgrade. A status other than 200 refuses the handshake, with a body
    // from which the client reads the reason `session_expired`.
    verifyClient: ({ req }, answer) => {
      const status = verify?.(req.headers.authorization) ?? 200
      answer(status === 200, status, JSON.stringify(refusal('unauthorized', 'session_expired')))
    },
  })
  // With port 0 the system picks a free port, which can be read only once the server listens.
  await new Promise((resolve) => service!.once('listening', resolve))
  service.on('connection', (socket) => {
    socket.on('message', (data, isBinary) => {
      if (isBinary) {
        heard.push(String(data))
        return
      }
      // Throws when the client sends something that the contract doesn't allow.
      const message = StreamClientMessage.parse(JSON.parse(String(data)))
      messages.push(message)
      heard.push(message.type)
      step(socket, message)
    })
    socket.on('close', (code, reason) => heard.push(`closed ${code} ${reason}`))
  })
  const url = `http://127.0.0.1:${(service.address() as AddressInfo).port}/`
  const auth = testAuth()
  const client = (over: Partial<StreamOptions> = {}) =>
    new DictationStreamClient({
      service: testAccess(url, auth),
      sessionId,
      meta: async () => ({ encoding: 'pcm16', words: ['Ravvel'] }),
      ...over,
    })
  return { heard, messages, auth, client }
}

const send = (socket: WebSocket, message: object) => socket.send(JSON.stringify(message))

/**
 * Sends no `ready`, which the client doesn't need before it sends audio or the end.
 */
const answerAtEnd: Step = (socket, { type }) => {
  if (type === 'endStream') send(socket, final)
}

describe('DictationStreamClient', () => {
  it('sends the start, then what was held, then the rest in order, and answers the final text', async () => {
    const { heard, messages, client } = await serve((socket, { type }) => {
      if (type === 'start') {
        send(socket, { type: 'ready', sessionId, asrMode: 'stream-buffer' })
        // Unreadable text must be passed over without failing the stream.
        socket.send('not JSON')
        send(socket, { type: 'ack', audioReceivedMs: 30 })
        send(socket, { type: 'partial', text: 'hello' })
      }
      answerAtEnd(socket, { type })
    })
    const stream = client()
    // The counter is shared by the whole module, so only the difference is checked.
    const before = traffic.requests
    stream.open()
    // The socket isn't open yet, so both frames are held. With `c` they make 3 bytes and 3 × 20 =
    // 60 ms.
    for (const frame of ['a', 'b']) stream.pushFrame(Buffer.from(frame), 20)
    // Only one context waits during the connect: `new` replaces `old`, and the empty one is
    // cleaned to nothing and leaves `new` in place.
    stream.sendContextUpdate({ beforeText: 'old' })
    stream.sendContextUpdate({ beforeText: 'new' })
    stream.sendContextUpdate({ beforeText: '' })
    // The partial answers the start message, so the client has started by now and `c` goes out
    // directly.
    await until(() => stream.lastPartial === 'hello')
    stream.pushFrame(Buffer.from('c'), 20)
    expect(await stream.finish(60_000.4)).toMatchObject({
      ...text,
      language: 'en',
      sessionId,
    })
    await until(() => heard.length === 7)
    expect(heard).toEqual(['start', 'a', 'b', 'context_update', 'c', 'endStream', 'closed 1000 done'])
    expect(messages).toMatchObject([
      { sessionId, sampleRateHz: 16_000, words: ['Ravvel'] },
      { context: { beforeText: 'new' } },
      { durationMs: 60_000 },
    ])
    expect(stream).toMatchObject({ audioSentMs: 60, audioSentBytes: 3, audioAckedMs: 30, isReady: true })
    // The start, the context update and the end count one each; audio frames aren't counted.
    expect(traffic.requests - before).toBe(3)
  })

  it('takes a final that comes before the end is asked for, and opens by itself', async () => {
    const early = await serve((socket) =>
      send(socket, { ...final, style: { kind: 'email' }, translatedTo: 7 }),
    )
    // Metadata that can't be had must not stop the stream.
    const stream = early.client({ meta: () => Promise.reject(new Error('no Library')) })
    stream.open()
    // The final has settled the stream by now, so `finish` answers at once and sends no end.
    await until(() => early.heard.includes('closed 1000 done'))
    expect(await stream.finish(0)).toMatchObject({
      style: { kind: 'email', tone: 'neutral' },
      translatedTo: null,
    })
  })

  // Each row gives the service's step, the options that differ and the expected failure. Where the
  // start never gets ready, `meta` stays pending: the socket opens, but nothing can be sent before
  // the connect limit of 50 ms.
  it.each<[string, Step, Partial<StreamOptions>, object]>([
    [
      'a refusal',
      (socket) => send(socket, { type: 'error', code: 'quota_exceeded' }),
      {},
      { failure: 'anonymous_limit', message: 'Stream error (quota_exceeded)' },
    ],
    [
      'an unreadable final',
      (socket) => send(socket, { type: 'final', raw: 'x' }),
      {},
      { failure: 'service' },
    ],
    ['a dropped connection', (socket) => socket.terminate(), {}, { failure: 'offline' }],
    [
      'a service that closes',
      (socket) => socket.close(1012, 'restart'),
      {},
      { failure: 'offline', message: 'WebSocket closed before final result: 1012 restart' },
    ],
    ['a service that stays silent', () => {}, { finalizeTimeoutMs: 50 }, { failure: 'timeout' }],
    [
      'a start that never gets ready',
      () => {},
      { connectTimeoutMs: 50, meta: () => new Promise(() => {}) },
      { failure: 'timeout' },
    ],
    [
      'credentials that ran out, for the next route to use the new ones',
      (socket) => send(socket, { type: 'error', code: 'unauthorized' }),
      {},
      { failure: 'offline', message: 'Auth refreshed after stream 401; falling back' },
    ],
  ])('fails at the finish after %s', async (_, step, options, failure) => {
    const { client } = await serve(step)
    const stream = client(options)
    await expect(stream.finish(1000)).rejects.toMatchObject(failure)
    expect(stream.failed).toBe(true)
    // The outcome is kept, so asking again gives the same failure.
    await expect(stream.finish(1000)).rejects.toMatchObject(failure)
  })

  it('connects again once when its credentials were refused', async () => {
    let refusals = 1
    // Each handshake takes one off the count: the first meets 401, the second 200.
    const { client, auth } = await serve(answerAtEnd, () => (refusals-- > 0 ? 401 : 200))
    expect(await client().finish(10)).toMatchObject({ raw: text.raw })
    expect(auth.calls).toEqual(['recover session_expired'])

    refusals = 9
    await expect(client().finish(10)).rejects.toMatchObject({ failure: 'offline' })
    // Two handshakes, 9 to 7, show that the stream renews its credentials once and then gives up.
    expect(refusals).toBe(7)
  })

  it('leaves the credentials alone when they were not refused', async () => {
    const { client, auth } = await serve(answerAtEnd, () => 410)
    // First the handshake is refused with 410, then no connection is expected to come about at
    // all.
    for (const options of [{}, { service: testAccess('http://127.0.0.1:9', auth) }]) {
      await expect(client(options).finish(10)).rejects.toMatchObject({ failure: 'offline' })
    }
    expect(auth.calls).toEqual([])
  })

  it('holds a limited amount of audio', async () => {
    const { client } = await serve(answerAtEnd)
    // Four bytes fill the limit exactly and are still held; the fifth one breaks it. The failure
    // waits for `finish`, though the stream was never opened.
    const stream = client({ maxHeldBytes: 4 })
    stream.pushFrame(Buffer.alloc(4))
    expect(stream).toMatchObject({ failed: false, heldFrameCount: 1 })
    stream.pushFrame(Buffer.alloc(1))
    await expect(stream.finish(10)).rejects.toThrow('pre-connect buffer overflowed')
  })

  it('tells the service that the person cancelled, whenever that is', async () => {
    const { heard, client } = await serve(() => {})
    const stream = client()
    const answer = stream.finish(10)
    // The first cancel thus comes while the final text is awaited. The second finds the stream
    // settled and sends nothing.
    await until(() => heard.includes('endStream'))
    stream.cancel()
    stream.cancel()
    await expect(answer).rejects.toThrow('Dictation stream was cancelled')
    await until(() => heard.includes('closed 1000 cancelled'))
    expect(heard.filter((it) => it === 'cancel')).toHaveLength(1)

    const connecting = client()
    // Here the cancel comes before a socket exists, so the connect has to stop by itself.
    connecting.open()
    connecting.cancel()
    await expect(connecting.finish(10)).rejects.toThrow('Dictation stream was cancelled')
  })
})

it('keeps the context within the limits of the contract, nearest to the cursor', () => {
  // The text before the cursor loses its beginning and the text after it loses its end. The
  // address has 8 + 2048 = 2056 characters, over the limit of 2048, and is dropped whole.
  const context = cleanContext({
    beforeText: `${'a'.repeat(10)}${'b'.repeat(4000)}`,
    afterText: `${'b'.repeat(4000)}c`,
    windowTitle: 't'.repeat(600),
    url: `https://${'u'.repeat(2048)}`,
  })
  expect(context).toEqual({
    beforeText: 'b'.repeat(4000),
    afterText: 'b'.repeat(4000),
    windowTitle: 't'.repeat(500),
  })
})

it('waits for the text as long as its recording needs', () => {
  // One minute adds a tenth of itself: 14,000 + 6,000. The last length would give 214,000 and
  // meets the cap.
  expect([0, 60_000, 2_000_000].map(finalizeTimeoutFor)).toEqual([14_000, 20_000, 120_000])
})
