/*
 * Checks when the service is asked to keep nothing, and that the wish reaches the service on each
 * route a dictation can take. The first test calls `noLog` on its own, with one reason at a time.
 * The second sends through the upload, the segments and the live stream to one local server, which
 * collects HTTP bodies and first socket messages alike, and looks for the flag in what arrived.
 */
import { randomUUID } from 'node:crypto'
import { fileURLToPath } from 'node:url'
import { expect, it } from 'vitest'
import { WebSocketServer } from 'ws'
import { serviceAuth } from './auth'
import type { ServiceAccess } from './client'
import { HttpDictationService } from './dictation'
import { HttpSessionApi } from './dictation-session-api'
import { DictationStreamClient } from './stream'
import { startService, testAccess, testAuth } from './test-service'

it.each([
  ['setup isn’t done', true, { setupDone: () => false }],
  ['setup is open', true, { setupOpen: () => true }],
  ['the service doesn’t know yet that the person said no', true, { optOutPending: () => true }],
  ['none of this holds', false, {}],
])('while %s, dictations ask the service to keep nothing: %s', (_, expected, state) => {
  // These defaults are the one state in which no reason holds, so each row turns on a single
  // reason and proves that it is enough alone.
  const auth = serviceAuth({
    account: () => null,
    setupDone: () => true,
    setupOpen: () => false,
    optOutPending: () => false,
    forgetWorkspace() {},
    ...state,
  })
  expect(auth.noLog()).toBe(expected)
})

const id = randomUUID()
/** Any file will do for a recording. */
const wavPath = fileURLToPath(new URL('wait.ts', import.meta.url))

/** Each way by which a dictation reaches the service. */
const ROUTES: Record<string, (service: ServiceAccess, noLog?: boolean) => Promise<unknown>> = {
  'an upload': (service, noLog) =>
    new HttpDictationService(service).dictate({ requestId: id, wavPath, durationMs: 1, noLog }),
  segments: (service, noLog) =>
    new HttpSessionApi(service).start({
      sessionId: id,
      audio: { format: 'wav', sampleRateHz: 16_000 },
      noLog,
    }),
  'a live stream': (service, noLog) =>
    new DictationStreamClient({
      service,
      sessionId: id,
      meta: async () => ({ encoding: 'pcm16', noLog }),
    }).finish(0),
}

it.each(Object.keys(ROUTES))(
  '%s asks for it, for the person’s sake or for a password field',
  async (route) => {
    // The sends are all meant to fail, by the 400 or by the closed socket: only what was sent
    // counts here.
    const { url, server, requests, stop } = await startService([400])
    const heard: string[] = []
    new WebSocketServer({ server }).on('connection', (socket) =>
      socket.once('message', (data) => {
        heard.push(String(data))
        socket.terminate()
      }),
    )
    // The pairs are the person's wish and the dictation's own flag: wish alone, password field
    // alone, neither. A flag left undefined must not cancel the wish, nor a wish of false cancel
    // the flag.
    for (const [wish, isPassword] of [[true], [false, true], [false]] as const) {
      const send = ROUTES[route]!(testAccess(url, testAuth({ noLog: () => wish })), isPassword)
      await expect(send).rejects.toThrow()
    }
    const sent = [...requests.map(({ body }) => String(body)), ...heard]
    // The list must have exactly three entries, so a send that went out twice or not at all fails
    // the test too.
    expect(sent.map((text) => text.includes('"noLog":true'))).toEqual([true, true, false])
    await stop()
  },
)
