import { createServer, type IncomingHttpHeaders, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { ServiceAuth } from './auth'
import type { ServiceAccess } from './client'
import { plainNetwork } from './network'

interface SeenRequest {
  method: string
  /** With its query. */
  path: string
  headers: IncomingHttpHeaders
  body: Buffer
}

/** Answers one request: a status with a record, or whatever it does to the response. */
export type Reply = [status: number, body?: unknown] | ((response: ServerResponse) => void)

/** A service on loopback that gives the replies in order, the last one for ever, and keeps what it was asked. */
export async function startService(...replies: Reply[]) {
  const requests: SeenRequest[] = []
  const server = createServer(async (request, response) => {
    const chunks: Buffer[] = []
    for await (const chunk of request) chunks.push(chunk)
    const { method = '', url: path = '', headers } = request
    requests.push({ method, path, headers, body: Buffer.concat(chunks) })
    const reply = replies[Math.min(requests.length, replies.length) - 1]!
    if (typeof reply === 'function') reply(response)
    else
      response.writeHead(reply[0], { 'content-type': 'application/json' }).end(JSON.stringify(reply[1] ?? {}))
  })
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    server,
    requests,
    stop: () => {
      server.closeAllConnections()
      return new Promise((resolve) => server.close(resolve))
    },
  }
}

export const refusal = (code: string, reason?: string) => ({
  error: { code, message: `refused: ${code}`, reason },
})

/** Credentials that work, or that recover as told; `calls` names what the client asked of them. */
export function testAuth(over: Partial<ServiceAuth> = {}) {
  const calls: string[] = []
  const auth: ServiceAuth = {
    headers: async () => ({ Authorization: 'Bearer token' }),
    noLog: () => false,
    recover: async (reason) => {
      calls.push(`recover ${reason}`)
      return true
    },
    gone: () => calls.push('gone'),
    ...over,
  }
  return { ...auth, calls }
}

/** What a client needs to reach the service at `url`. */
export const testAccess = (url: string, auth: ServiceAuth = testAuth()): ServiceAccess => ({
  serviceUrl: () => url,
  network: plainNetwork,
  auth,
})
