/*
 * Tests `fetchByProxy` against local servers that accept connections but never answer, so a
 * request stays pending until its signal ends it. One test collects garbage while a request waits
 * and then aborts it, directly and through a proxy. The other counts the connections that eight
 * requests to one server open.
 */
import { once } from 'node:events'
import { type AddressInfo, createServer, type Socket } from 'node:net'
import { setTimeout as pause } from 'node:timers/promises'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { expect, test, vi } from 'vitest'
import { fetchByProxy } from './proxy'

setFlagsFromString('--expose-gc')
/**
 * The flag shows `gc` only in contexts made after it was set, so it is taken from a new one.
 */
const collectGarbage: () => void = runInNewContext('gc')

test.each(['without a proxy', 'through a proxy'])(
  '%s, a request ends with its signal, whatever was collected meanwhile',
  async (way) => {
    const silent = createServer().listen(0, '127.0.0.1')
    await once(silent, 'listening')
    const address = `http://127.0.0.1:${(silent.address() as AddressInfo).port}`
    process.env.http_proxy = address
    try {
      const abort = new AbortController()
      const url = way === 'through a proxy' ? 'http://service.test/' : address
      const ended = fetchByProxy(url, { method: 'POST', body: 'x', signal: abort.signal }).then(
        () => 'answered',
        (error: Error) => error.name,
      )
      const [socket] = (await once(silent, 'connection')) as [Socket]
      socket.on('error', () => {})
      for (let times = 0; times < 3; times++) {
        await pause(20)
        collectGarbage()
      }
      abort.abort()
      expect(await Promise.race([ended, pause(5000, 'still waiting')])).toBe('AbortError')
    } finally {
      delete process.env.http_proxy
      silent.close()
    }
  },
)

test('as Chromium does, it opens six connections to a server, and whoever comes later waits', async () => {
  let connections = 0
  const silent = createServer(() => connections++).listen(0, '127.0.0.1')
  await once(silent, 'listening')
  const abort = new AbortController()
  const url = `http://127.0.0.1:${(silent.address() as AddressInfo).port}`
  for (let times = 0; times < 8; times++) {
    void fetchByProxy(url, { signal: abort.signal }).catch(() => {})
  }
  await vi.waitFor(() => expect(connections).toBe(6))
  // Gives a seventh connection time to appear; having reached six doesn't show that the others
  // wait.
  await pause(50)
  expect(connections).toBe(6)
  abort.abort()
  silent.close()
})
