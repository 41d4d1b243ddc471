/*
 * Offers HTTP requests in two forms: `net.request` gives an emitter over Node's own client, and
 * `net.fetch` goes through `fetchByProxy`. A `ClientRequest` holds one Node request at a time and
 * puts a new one in its place for each redirect it follows, so its methods act on the current one.
 */
import { EventEmitter } from 'node:events'
import http from 'node:http'
import https from 'node:https'
import { networkInterfaces } from 'node:os'
import { fetchByProxy } from './proxy'
import { refuseBeforeReady } from './ready'

type Options = Electron.ClientRequestConstructorOptions

interface RequestEvents {
  response: [response: http.IncomingMessage]
  redirect: [status: number, method: string, url: string, headers: http.IncomingHttpHeaders]
  error: [error: Error]
  abort: []
}

class ClientRequest extends EventEmitter<RequestEvents> {
  #request: http.ClientRequest
  #aborted = false

  constructor(private readonly options: Options) {
    super()
    // Opening sends nothing yet, so headers can still be set until the first write or `end`.
    this.#request = this.#open(options.url)
  }

  setHeader(name: string, value: string): void {
    this.#request.setHeader(name, value)
  }

  write(chunk: string | Buffer): void {
    this.#request.write(chunk)
  }

  end(chunk?: string | Buffer): void {
    this.#request.end(chunk)
  }

  abort(): void {
    if (this.#aborted) return
    // Set before `destroy`, because the error that destroying may cause is silenced by this flag.
    this.#aborted = true
    this.#request.destroy()
    this.emit('abort')
  }

  #open(url?: string): http.ClientRequest {
    const { protocol, hostname, port, path, method, headers } = this.options
    const target = url ?? `${protocol ?? 'http:'}//${hostname}${port ? `:${port}` : ''}${path ?? '/'}`
    const { request } = target.startsWith('https:') ? https : http
    const opened = request(target, { method, headers: headers as http.OutgoingHttpHeaders })
    opened.on('response', (response) => this.#answered(response, target))
    // Without a listener for `error`, emitting it throws.
    opened.on('error', (error) => this.#aborted || this.emit('error', error))
    return opened
  }

  /** A listener of `redirect` may abort; otherwise the request goes where it was sent, unless told not to. */
  #answered(response: http.IncomingMessage, from: string): void {
    const { statusCode = 0, headers } = response
    // A 304 without a location is an ordinary response.
    if (statusCode < 300 || statusCode >= 400 || !headers.location)
      return void this.emit('response', response)
    const to = new URL(headers.location, from).href
    // Drains the unread body, which would otherwise hold the connection.
    response.resume()
    this.emit('redirect', statusCode, this.options.method ?? 'GET', to, headers)
    // Listeners have already run by now, so an abort from within `redirect` stops the request
    // here.
    if (this.#aborted || this.options.redirect === 'manual') return
    this.#request = this.#open(to)
    this.#request.end()
  }
}

export const net = {
  request: (options: Options | string) =>
    new ClientRequest(typeof options === 'string' ? { url: options } : options),

  async fetch(input: string | Request, init?: RequestInit): Promise<Response> {
    refuseBeforeReady('Session can only be received when app is ready')
    const answer = await fetchByProxy(input, init)
    const isRedirect = answer.status >= 300 && answer.status < 400 && answer.headers.has('location')
    if (isRedirect) throw new Error('Redirect was cancelled')
    // An own property hides the getter of `Response`, which has no setter to assign to.
    return Object.defineProperty(answer, 'url', { value: '' })
  },

  // True when an interface has an address beyond loopback; no connection is tried.
  isOnline: (): boolean =>
    Object.values(networkInterfaces()).some((addresses) => addresses?.some(({ internal }) => !internal)),
}
