/*
 * Runs the app on a virtual desktop where the service can be reached by its name through a local
 * proxy alone. The proxy forwards plain requests, CONNECT tunnels and WebSocket upgrades, and
 * refuses other hosts. Setup follows a chain: the proxy needs the service's address, and the app
 * needs the proxy's port. The test then signs in, dictates over the stream and by upload, and asks
 * the service directly, as a second computer would, for the result.
 */
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { createServer, type IncomingMessage, request, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { missingPrograms, VirtualDesktop } from '../companions/helper/testing'
import { type RunningApp, startApp } from './control'
import { SpeakingService } from './service'

const EMAIL = 'ada@example.com'
const THANKS = 'Thank you for your help.'
const LATE = 'I will be ten minutes late.'
/** Nobody but the proxy knows where this is. */
const SERVICE = 'http://ravvel-service.test'

/** A proxy as companies have them: the only way to the service, and a way to nothing else. */
async function startProxy(service: string): Promise<Server> {
  const { hostname, port, host } = new URL(service)
  // A plain proxy request carries a whole URL and a tunnelled one just a path; resolved against
  // SERVICE, both give the same path. The request is returned open, so the caller has to end it or
  // pipe a body into it.
  const pass = ({ method, url = '', headers }: IncomingMessage) => {
    const { pathname, search } = new URL(url, SERVICE)
    return request({ hostname, port, method, path: pathname + search, headers: { ...headers, host } })
  }
  // A bare path takes its host from SERVICE and passes. An address that can't be parsed gives
  // null, hence undefined, and is refused.
  const isForService = (address = '') => URL.parse(address, SERVICE)?.hostname === new URL(SERVICE).hostname

  const proxy = createServer((asked, answer) => {
    if (!isForService(asked.url)) return void answer.writeHead(403).end()
    // `pipe` returns its destination, so the error handler sits on the outgoing request, which
    // ends along with the incoming body.
    const passed = asked.pipe(pass(asked)).on('error', () => answer.destroy())
    passed.on('response', (response) => {
      // Node would otherwise hold the headers back until the first piece of the body, and a client
      // would wait on a slow answer without knowing that it has begun.
      answer.writeHead(response.statusCode!, response.headers).flushHeaders()
      response.pipe(answer)
    })
    answer.on('close', () => passed.destroy())
  })
  proxy.on('connect', ({ url }, socket) => {
    // CONNECT names a host and port without a scheme, such as ravvel-service.test:80, which needs
    // the prefix to be parsed as a URL.
    if (!isForService(`http://${url}`)) return void socket.end('HTTP/1.1 403 Forbidden\r\n\r\n')
    socket.write('HTTP/1.1 200 Connection Established\r\n\r\n')
    // What comes through the tunnel is for the service, which wants to be called by its own name.
    proxy.emit('connection', socket)
  })
  proxy.on('upgrade', (asked, socket) => {
    const passed = pass(asked).on('error', () => socket.destroy())
    // An ordinary response means that the service declined the upgrade; the client then just loses
    // its connection.
    passed.on('response', () => socket.destroy())
    passed.on('upgrade', ({ rawHeaders }, other) => {
      // rawHeaders is a flat list of names and values in turn: `Upgrade`, `websocket` becomes
      // `Upgrade: websocket` and a line break. The empty line that ends the head follows below.
      const lines = rawHeaders.map((it, index) => it + (index % 2 ? '\r\n' : ': ')).join('')
      socket.write(`HTTP/1.1 101 Switching Protocols\r\n${lines}\r\n`)
      socket.pipe(other).pipe(socket)
      // A socket error without a listener would be thrown in the test process, so each side closes
      // the other instead.
      socket.on('error', () => other.destroy())
      other.on('error', () => socket.destroy())
    })
    passed.end()
  })
  // Port 0 lets the system choose a free port, which the setup reads back for http_proxy.
  await new Promise<void>((resolve) => proxy.listen(0, '127.0.0.1', resolve))
  return proxy
}

const missing = missingPrograms(['zenity', 'ffmpeg'])
if (missing.length > 0) console.warn(`The proxy is not tested: ${missing.join(', ')} not installed`)

describe.skipIf(missing.length > 0)('behind a proxy', () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'ravvel-proxy-'))
  let desktop: VirtualDesktop
  let service: SpeakingService
  let proxy: Server
  let app: RunningApp

  const ask = <T>(call: string, ...args: unknown[]) =>
    app.eval<T>('app', `ravvel.${call}(...${JSON.stringify(args)})`)

  /** Dictates into another program's window; answers the way that the words took. */
  async function routeOf(words: string): Promise<string> {
    const before = (await app.history()).length
    desktop.spawn('zenity', ['--entry', `--title=${words}`])
    await desktop.windowInFront(words)
    await app.dictate(desktop, words)
    await expect.poll(app.history).toHaveLength(before + 1)
    // The history has its newest entry first, while the report file has it last.
    expect((await app.history())[0]).toMatchObject({ formatted: words })
    const reports = () => readFileSync(join(dataDir, 'dictations.jsonl'), 'utf8').trim().split('\n')
    await expect.poll(() => reports().length).toBe(before + 1)
    return JSON.parse(reports().at(-1)!).route
  }

  beforeAll(async () => {
    ;[desktop, service] = await Promise.all([VirtualDesktop.start(), SpeakingService.start()])
    proxy = await startProxy(service.address)
    const env = { http_proxy: `http://127.0.0.1:${(proxy.address() as AddressInfo).port}` }
    app = await startApp({ desktop, dataDir, fake: false, env, settings: { serviceUrl: SERVICE } })
    await app.logged(/hotkey tap active/)
    await app.openApp('home')
  })

  afterAll(async () => {
    // The optional calls matter when the setup failed halfway. The folder goes last, once the app
    // has quit and no longer writes to it.
    await app?.quit()
    proxy?.closeAllConnections()
    proxy?.close()
    await service?.close()
    await desktop?.close()
    rmSync(dataDir, { recursive: true, force: true })
  })

  it('a person signs in and dictates, live and by upload, and their other computers hear of it', async () => {
    const { devCode } = await ask<{ devCode: string }>('account.emailStart', EMAIL)
    expect(await ask('account.emailVerify', EMAIL, devCode)).toEqual({ ok: true })

    expect(await routeOf(THANKS)).toBe('stream')
    // With the stream dropped, the words can still arrive by upload, which the report calls
    // `fallback`.
    await service.fault({ route: 'GET /v1/dictation/stream', drop: true })
    expect(await routeOf(LATE)).toBe('fallback')

    const post = async (path: string, body: object, token = '') => {
      const headers = { 'content-type': 'application/json', authorization: `Bearer ${token}` }
      const answer = await fetch(service.address + path, {
        method: 'POST',
        headers,
        body: JSON.stringify(body),
      })
      return answer.text()
    }
    const { accessToken } = JSON.parse(await post('/test/sign-in', { email: EMAIL }))
    // Goes past the proxy with a token from a sign-in of its own, so the text can't come from the
    // app's own session.
    const elsewhere = () => post('/v1/sync/pull', { cursors: {} }, accessToken)
    await expect.poll(elsewhere).toContain(LATE)
  })
})
