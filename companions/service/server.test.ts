/*
 * Exercises the HTTP server from outside: which origins and hosts it answers, which headers make
 * an answer inert, how it closes with a socket still open, and when it checks the caller. Most
 * tests share one service; the one that closes it starts its own.
 */
import { once } from 'node:events'
import { connect } from 'node:net'
import { Readable } from 'node:stream'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { TestService } from './accounts/testing'

let service: TestService
beforeAll(async () => {
  service = await TestService.start()
})
afterAll(() => service.close())

it.each([
  ['a page on another site', { Origin: 'https://evil.example' }],
  ['a page on another port', { Origin: 'http://127.0.0.1:1' }],
  ['a page without a site', { Origin: 'null' }],
  ['a page whose name leads here', { Host: 'evil.example:80', Origin: 'http://evil.example:80' }],
])('answers nothing to %s', async (_, headers) => {
  // In the last case Host and Origin agree with each other, so comparing them is not enough: the
  // Host itself must name this computer.
  const start = () => service.refusal('POST /v1/auth/email/start', { email: 'anna@example.com' }, headers)
  expect(await start()).toBe('403 forbidden')
})

it('answers its own pages, and programs by either name of this computer', async () => {
  expect(await service.refusal('GET /health', undefined, { Origin: service.address })).toBe('accepted')
  // The port in Host is not compared with the real one.
  expect(await service.refusal('GET /health', undefined, { Host: 'localhost:8790' })).toBe('accepted')
})

it('lets a browser run nothing that is no page of ours', async () => {
  const policyOf = async (path: string) => {
    const { headers } = await fetch(service.address + path)
    return [headers.get('content-security-policy'), headers.get('x-content-type-options')]
  }
  const inert = ["default-src 'none'; sandbox", 'nosniff']
  expect(await policyOf('/health')).toEqual(inert)
  // This path has no route, so it shows that error answers carry the same headers.
  expect(await policyOf('/v1/<script>')).toEqual(inert)
  expect(await policyOf('/download/linux')).toEqual([null, null])
})

it('closes though a refused socket has sent more, and stays open at its other end', async () => {
  const short = await TestService.start()
  const { port } = new URL(short.address)
  // With allowHalfOpen the client keeps its side open after the server has ended, so close()
  // finishes only if the server destroys the socket itself.
  const socket = connect({ port: Number(port), host: '127.0.0.1', allowHalfOpen: true })
  const headers = 'Upgrade: websocket\r\nConnection: Upgrade\r\n'
  socket.write(`GET /v1/none HTTP/1.1\r\nHost: 127.0.0.1:${port}\r\n${headers}\r\n${'x'.repeat(100_000)}`)
  const [answer] = await once(socket, 'data')
  expect(String(answer)).toMatch(/^HTTP\/1.1 404/)
  await short.close()
  socket.destroy()
})

it('refuses a person who was signed out while their call arrived', async () => {
  const anna = await service.signIn('anna@example.com')
  // The session ends between the two halves of the JSON, so the caller check made after the body
  // is read has to refuse the call.
  async function* body() {
    yield Buffer.from('{"name":')
    await anna.call('POST /v1/auth/sign-out')
    yield Buffer.from('"Anna"}')
  }
  const answer = await fetch(`${service.address}/v1/me`, {
    method: 'PATCH',
    headers: anna.headers,
    body: Readable.toWeb(Readable.from(body())) as ReadableStream,
    duplex: 'half',
  })
  expect(answer.status).toBe(401)
})
