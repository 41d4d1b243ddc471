import type { IncomingMessage, ServerResponse } from 'node:http'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import type { ReadableStream } from 'node:stream/web'

import { platform, refuseBeforeReady } from './ready'

type Handler = (request: Request) => Response | Promise<Response>

const handlers = new Map<string, Handler>()
/** The schemes that pages may load from; settled before the application is ready. */
export const schemes: string[] = []

export const protocol = {
  registerSchemesAsPrivileged(custom: Electron.CustomScheme[]): void {
    if (platform.isReady)
      throw new Error('protocol.registerSchemesAsPrivileged should be called before app is ready')
    // Each call takes the place of the last.
    schemes.splice(0, schemes.length, ...custom.map(({ scheme }) => scheme))
  },

  handle(scheme: string, handler: Handler): void {
    refuseBeforeReady('protocol.handle is not a function')
    if (!schemes.includes(scheme)) throw new Error(`The scheme '${scheme}' was not registered as privileged`)
    if (handlers.has(scheme)) throw new Error(`The scheme '${scheme}' is handled already`)
    handlers.set(scheme, handler)
  },

  unhandle(scheme: string): void {
    handlers.delete(scheme)
  },

  isProtocolHandled(scheme: string): boolean {
    return handlers.has(scheme)
  },
}

/** Answers an address of one of the application's schemes as it arrives, so that sound plays while it loads. */
export async function answerScheme(
  url: string,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  const handler = handlers.get(new URL(url).protocol.slice(0, -1))
  try {
    if (!handler) return void response.writeHead(404).end()
    const answer = await handler(await requestFor(url, request))
    response.writeHead(answer.status, Object.fromEntries(answer.headers))
    if (answer.body) await pipeline(Readable.fromWeb(answer.body as ReadableStream), response)
    else response.end()
  } catch {
    // The page went on to something else, or the application's answer broke off: the page sees a failed load.
    response.destroy()
  }
}

/** Its signal never tells that the page has stopped: what is answered is cancelled then. */
async function requestFor(url: string, request: IncomingMessage): Promise<Request> {
  const { method = 'GET' } = request
  const headers = new Headers(Object.entries(request.headers).map(([name, value]) => [name, String(value)]))
  for (const name of ['host', 'connection', 'origin', 'referer']) headers.delete(name)
  if (method === 'GET' || method === 'HEAD') return new Request(url, { method, headers })
  const chunks: Buffer[] = []
  for await (const chunk of request) chunks.push(chunk)
  return new Request(url, { method, headers, body: Buffer.concat(chunks) })
}
