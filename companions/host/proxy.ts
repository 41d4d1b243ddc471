import { getProxyForUrl } from 'proxy-from-env'
import type { Dispatcher, ProxyAgent } from 'undici'

/** As Chromium has it, an address on this computer is never asked of a proxy. */
const OWN = /^(localhost|.*\.localhost|127(\.\d+){3}|\[::1\])$/

/** The proxy that the environment names for an address, or nothing. */
const proxyFor = (url: string): string => (OWN.test(new URL(url).hostname) ? '' : getProxyForUrl(url))

const agents = new Map<string, ProxyAgent>()

/** Undici takes its time to load, and most runs have no proxy. */
async function through(proxy: string) {
  const { ProxyAgent, fetch } = await import('undici')
  const dispatcher = agents.get(proxy) ?? new ProxyAgent(proxy)
  agents.set(proxy, dispatcher)
  return { fetch, dispatcher }
}

let direct: Dispatcher | undefined

/** Chromium opens six connections to a server without HTTP/2, and whoever comes later waits. */
function sixConnections(): Dispatcher {
  if (direct) return direct
  // Node's own undici has no other door; it is there since the request was made.
  const { constructor: Agent } = Reflect.get(globalThis, Symbol.for('undici.globalDispatcher.1'))
  direct = new Agent({ connections: 6 })
  return direct!
}

/** The way to an address, in the words of a proxy script. */
export function wayTo(url: string): string {
  const proxy = proxyFor(url)
  if (!proxy) return 'DIRECT'
  const { protocol, host } = new URL(proxy)
  return `${protocol === 'http:' ? 'PROXY' : protocol.slice(0, -1).toUpperCase()} ${host}`
}

/** Chromium sets these itself, and refuses a request that brings them along. */
const UNSAFE_HEADERS = ['content-length', 'host', 'te', 'trailer', 'transfer-encoding', 'upgrade']

/** A request that takes the proxy of its address; like Electron's, it holds a body in memory before it is sent. */
export async function fetchByProxy(input: string | Request, init?: RequestInit): Promise<Response> {
  const request = new Request(input, init)
  const { url, method, redirect } = request
  // The request's own signal only follows this one, and stops doing so once nobody holds the request any more.
  const signal = init?.signal ?? (input instanceof Request ? input.signal : undefined)
  if (UNSAFE_HEADERS.some((name) => request.headers.has(name))) throw new Error('net::ERR_INVALID_ARGUMENT')
  const proxy = proxyFor(url)
  if (!proxy) return fetch(request, { signal, dispatcher: sixConnections() } as object)
  const { fetch: fetchThrough, dispatcher } = await through(proxy)
  const { status, statusText, headers, body } = await fetchThrough(url, {
    method,
    headers: [...request.headers],
    body: request.body && new Uint8Array(await request.arrayBuffer()),
    signal,
    redirect,
    dispatcher,
  })
  return new Response(body as ReadableStream | null, { status, statusText, headers: [...headers] })
}
