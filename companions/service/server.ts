import { createServer, type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Duplex } from 'node:stream'
import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { Database } from '@ravvel/database/sqlite'
import { WebSocketServer } from 'ws'
import { deleteWhatIsDue } from './accounts/deletions'
import { authenticate } from './accounts/sessions'
import { AREAS } from './areas'
import { befall, befallSocket, Faults } from './faults'
import type { LanguageModel } from './language-model/language-model'
import { TalkReader } from './language-model/talks'
import { migrations } from './migrations'
import { Refusal, refusalFrom, refuse } from './refusal'
import {
  type Call,
  type EventStream,
  Reply,
  type Route,
  Router,
  readBytes,
  readForm,
  readJson,
  sendEvents,
} from './router'
import type { Service } from './service'
import { Voices } from './speaking/voices'
import { Recogniser } from './speech/recogniser'
import { VoicePrints } from './speech/voice-prints'
import { Translator } from './translation/translator'

export interface ServiceOptions {
  /** The SQLite file; it is made when it isn't there. */
  dataFile: string
  /** 0 takes a free one. */
  port: number
  /** Opens the addresses under `/test`, which nothing but a test may reach. */
  testing?: boolean
  /** Loads at the start what the first recording and the first text read aloud need. */
  warm?: boolean
  /** Takes what a service with a mail server would send. */
  mail?: (address: string, text: string) => void
  /** Takes what would be posted in a connected tool. */
  post?: (place: string, text: string) => void
  now?: () => number
  /** Another way to understand speech, for a test. */
  recogniser?: Recogniser
  /** Another way to tell voices apart, for a test. */
  voicePrints?: VoicePrints
  languageModel?: LanguageModel
}

export interface RunningService {
  address: string
  close(): Promise<void>
}

export async function startService({
  dataFile,
  port,
  testing = false,
  warm = false,
  mail = () => {},
  post = () => {},
  now = Date.now,
  recogniser = new Recogniser(),
  voicePrints = new VoicePrints(),
  languageModel,
}: ServiceOptions): Promise<RunningService> {
  const db = new Database(dataFile)
  const router = new Router()
  const faults = new Faults()
  const translator = new Translator()
  const voices = new Voices(recogniser)
  const closing = [voices, recogniser, voicePrints, translator, db].map((it) => () => it.close())
  let address = ''

  const service: Service = {
    db,
    migrate: migrations(db),
    route: router.route.bind(router),
    socket: router.socket.bind(router),
    now,
    testing,
    warm,
    mail,
    post,
    recogniser,
    voicePrints,
    languageModel,
    talkReader: languageModel && new TalkReader(languageModel),
    translator,
    voices,
    address: () => address,
    every(ms, look) {
      const looking = setInterval(look, ms).unref()
      closing.unshift(() => clearInterval(looking))
    },
    onClose: (close) => closing.unshift(close),
  }
  for (const area of AREAS) area(service)
  // What a new version takes out of older data still stands in the file until then.
  db.emptyLog()
  if (testing) faults.area(service)
  if (warm) recogniser.warm()

  const server = createServer((request, response) => void answer(request, response))
  const sockets = new WebSocketServer({ noServer: true, maxPayload: 1024 * 1024, perMessageDeflate: false })
  /** The server loses sight of these, yet waits for them when it closes. */
  const upgraded = new Set<Duplex>()
  server.on('upgrade', (request, socket, head) => void upgrade(request, socket, head))
  // An application that has been busy for some seconds still finds its connection open.
  server.keepAliveTimeout = 60_000

  /** Who calls. What is due to be deleted by now goes first, so that nobody sees it again. */
  function callerOf({ headers }: IncomingMessage, { auth }: Route) {
    deleteWhatIsDue(service)
    return authenticate(service, headers, auth)
  }

  /** Finds the route and checks the caller: what has to hold before anything of the body is read. */
  function opened(request: IncomingMessage, signal: AbortSignal, upgrading = false) {
    refuseWebPages(request.headers)
    const [path = '', query] = (request.url ?? '').split(/\?(.*)/s)
    const { route, params } = router.find(request.method ?? 'GET', path, upgrading)
    const call: Call = {
      body: undefined,
      params,
      query: new URLSearchParams(query),
      caller: callerOf(request, route),
      header: (name) => request.headers[name.toLowerCase()]?.toString(),
      bytes: (limit) => readBytes(request, limit),
      form: (limit) => readForm(request, limit),
      signal,
    }
    return { route, call }
  }

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    // For the log, which must not hold an address: some carry a token.
    let what = `${request.method}`
    const hangUp = new AbortController()
    response.on('close', () => hangUp.abort())
    response.on('error', () => {})
    try {
      const { route, call } = opened(request, hangUp.signal)
      what = route.signature
      const fault = route.signature.includes(' /test/') ? undefined : faults.take(route.signature)
      if (fault) await befall(fault, response)
      const body = route.body && (await readJson(request, route.body, route.bodyLimit))
      // Whoever was signed out while the body came is refused like everybody else.
      const caller = route.body ? callerOf(request, route) : call.caller
      const given = await route.handle?.({ ...call, caller, body } as never)
      await reply(response, given instanceof Reply ? given : inJson(route, given), hangUp.signal, what)
    } catch (error) {
      if (hangUp.signal.aborted) return
      if (response.headersSent) return void response.destroy()
      const refusal = refusalFrom(error, what)
      response.writeHead(refusal.status, { ...INERT, 'Content-Type': 'application/json', ...refusal.headers })
      response.end(JSON.stringify(refusal.body()))
    }
  }

  async function upgrade(request: IncomingMessage, socket: Duplex, head: Buffer): Promise<void> {
    const hangUp = new AbortController()
    upgraded.add(socket)
    socket.on('close', () => {
      upgraded.delete(socket)
      hangUp.abort()
    })
    socket.on('error', () => socket.destroy())
    try {
      const { route, call } = opened(request, hangUp.signal, true)
      const fault = faults.take(route.signature)
      if (fault?.refuse) throw new Refusal(fault.refuse.code, fault.refuse.message, fault.refuse)
      sockets.handleUpgrade(request, socket, head, (open) => {
        open.on('error', () => open.terminate())
        if (fault) befallSocket(fault, open)
        route.connect?.(open, call as never)
      })
    } catch (error) {
      const refusal = refusalFrom(error, 'A socket')
      const body = JSON.stringify(refusal.body())
      const headers = {
        ...INERT,
        'Content-Type': 'application/json',
        'Content-Length': Buffer.byteLength(body),
        Connection: 'close',
        ...refusal.headers,
      }
      const lines = Object.entries(headers).map(([name, value]) => `${name}: ${value}\r\n`)
      socket.end(`HTTP/1.1 ${refusal.status} Refused\r\n${lines.join('')}\r\n${body}`)
      // It closes only once all that the caller has sent is read.
      socket.resume()
    }
  }

  await new Promise<void>((resolve, reject) => {
    server.once('error', reject)
    server.listen(port, '127.0.0.1', resolve)
  })
  address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`

  return {
    address,
    close: async () => {
      const closed = new Promise((resolve) => server.close(resolve))
      for (const socket of upgraded) socket.destroy()
      server.closeAllConnections()
      await closed
      for (const close of closing) close()
    },
  }
}

const THIS_COMPUTER = /^(127\.0\.0\.1|localhost)(:\d+)?$/

/**
 * Web pages in the person's browser reach this port as well. They say where they are from, and one that gave its own
 * name this computer's address calls us by that name.
 */
function refuseWebPages({ host = '', origin }: IncomingHttpHeaders): void {
  if (!THIS_COMPUTER.test(host) || (origin && origin !== `http://${host}`))
    refuse('forbidden', 'Only programs of this computer are answered')
}

/**
 * A browser may open any answer as a page, which would then act as the person's own application. Only pages of ours may
 * run anything, and what isn't one is never taken for it.
 */
const INERT = {
  'Content-Security-Policy': "default-src 'none'; sandbox",
  'X-Content-Type-Options': 'nosniff',
}
const isPage = (headers: Record<string, string>) => headers['Content-Type']?.startsWith('text/html')

/** An answer that breaks the contract is the service's fault, and must not reach the application. */
function inJson(route: Route, given: unknown): Reply {
  const answer = route.answer.parse(given ?? { ok: true })
  return new Reply(JSON.stringify(answer), { 'Content-Type': 'application/json' })
}

async function reply(
  response: ServerResponse,
  { status, headers, body }: Reply,
  signal: AbortSignal,
  what: string,
): Promise<void> {
  response.writeHead(status, isPage(headers) ? headers : { ...INERT, ...headers })
  if (body instanceof Readable) await pipeline(body, response)
  else if (typeof body === 'function') {
    await sendEvents(response, body as EventStream, signal, (error) => refusalFrom(error, what).body())
  } else response.end(body)
}
