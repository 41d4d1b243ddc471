/*
 * Runs `ServiceClient` against a local server that gives scripted replies. The tests follow a call
 * through its signing, headers, time limit and failures, and look both at what the caller gets and
 * at what the server received. `serve` starts the server and leaves its `stop` in a shared
 * variable, which is called after each test.
 */
import { afterEach, expect, it } from 'vitest'
import { personOnly } from './auth'
import { type ServiceCall, ServiceClient } from './client'
import { type Reply, refusal, startService, testAccess, testAuth } from './test-service'

/**
 * Does nothing until `serve` replaces it, so the hook also works after a test that failed before
 * its server was up.
 */
let stop: () => unknown = () => {}
afterEach(() => stop())

async function serve(auth = testAuth(), ...replies: Reply[]) {
  const service = await startService(...replies)
  stop = service.stop
  return { client: new ServiceClient(testAccess(service.url), auth), requests: service.requests }
}

const path = '/v1/listen/items'

it('sends what a call says over its own headers, and answers bytes', async () => {
  const { client, requests } = await serve(testAuth(), (it) => it.end(Buffer.of(1, 2, 255)))
  const headers = { authorization: 'Bearer other', 'Content-Type': 'application/pdf' }
  // The lower-case `authorization` still replaces the credentials' header, because `Headers`
  // ignores case. The byte 255 in the answer is no valid UTF-8 and would be lost if the answer
  // were read as text.
  const bytes = await client.bytes({ method: 'POST', path, headers, body: () => Buffer.from('%PDF') })
  expect([...bytes]).toEqual([1, 2, 255])
  expect(requests[0]).toMatchObject({
    path,
    headers: { authorization: 'Bearer other', 'content-type': 'application/pdf', 'content-length': '4' },
    body: Buffer.from('%PDF'),
  })
})

// Silence and the caller's own signal both end after 50 ms, yet differ: the client's limit becomes
// `offline` with status 0, while the caller gets its own signal's `TimeoutError` back. The default
// limit of 20 s is far off in that last row.
it.each<[string, Reply, Partial<ServiceCall>, object]>([
  [
    'a refusal, with all that it says',
    (it) =>
      it.writeHead(409, { 'retry-after': '30' }).end(JSON.stringify(refusal('conflict', 'missing_chunks'))),
    {},
    { status: 409, reason: 'missing_chunks', retryAfter: 30, detail: refusal('conflict', 'missing_chunks') },
  ],
  ['a lost connection', (it) => it.destroy(), {}, { status: 0, code: 'offline' }],
  ['silence', () => {}, { timeoutMs: 50 }, { status: 0, code: 'offline' }],
  ['its caller’s own reason', () => {}, { signal: AbortSignal.timeout(50) }, { name: 'TimeoutError' }],
])('fails for %s', async (_, reply, call, failure) => {
  const { client } = await serve(testAuth(), reply)
  await expect(client.json({ path, ...call })).rejects.toMatchObject(failure)
})

it('asks nothing in the name of a device alone where a person must be signed in', async () => {
  const device = testAuth({ headers: async () => ({ Authorization: 'Device x' }) })
  // `personOnly` turns the device's header into an empty record, which the client treats as a 401
  // before it sends anything. That 401 still passes through `recover`, hence the one recorded call
  // and no request.
  const { client, requests } = await serve({ ...device, ...personOnly(device) }, [200])
  await expect(client.json({ path })).rejects.toMatchObject({ status: 401, message: 'Sign in first' })
  expect(device.calls).toEqual(['recover sign_in_required'])
  expect(requests).toEqual([])
})

// The server writes one piece and never ends the answer, so only the limit or the caller can end
// the second read.
it('hands over an open answer, whose body ends with its time or its caller', async () => {
  const { client } = await serve(testAuth(), (it) => it.write('first'))
  async function begin(limit: Partial<ServiceCall>) {
    const reader = (await client.open({ path, ...limit })).body!.getReader()
    expect(String(Buffer.from((await reader.read()).value!))).toBe('first')
    return reader
  }
  // The time has to be long enough for the first piece to arrive, as the same limit covers the
  // headers and the body.
  const late = await begin({ timeoutMs: 500 })
  await expect(late.read()).rejects.toThrow()
  const caller = new AbortController()
  const stopped = await begin({ signal: caller.signal })
  caller.abort()
  await expect(stopped.read()).rejects.toThrow()
})
