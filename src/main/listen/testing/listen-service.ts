/*
 * Runs a local HTTP server that plays the Listen service for tests. Chunks, timings and sound are
 * computed from the text or id in the request, so a test can work out what to expect. Each request
 * is read whole and recorded in `asked`, then answered by the last entry whose name begins its
 * route, or with a 404.
 */
import { createHash } from 'node:crypto'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { buffer } from 'node:stream/consumers'
import type { ListenChunk } from '@ravvel/contract/listen'

interface Asked {
  /** "GET /v1/listen/voices", without the query. */
  route: string
  url: URL
  headers: IncomingMessage['headers']
  body: Buffer
}

type Answer = (response: ServerResponse, asked: Asked) => unknown

/** The chunks that a text has at the service: its sentences. */
export function chunksOf(text: string, language = 'en'): ListenChunk[] {
  // "One. Two." gives "One." from 0 to 4 and " Two." from 4 to 9; the space stays with the second,
  // so the two ranges meet. The third parameter is the array of all matches, from which the
  // current one is taken for its index. Ids come from the text alone, so equal sentences share an
  // id.
  return [...text.matchAll(/[^.]+\.?/g)].map(([sentence], index, { [index]: match }) => ({
    id: createHash('md5').update(sentence).digest('hex'),
    index,
    start: match!.index,
    end: match!.index + sentence.length,
    words: sentence.trim().split(/\s+/).length,
    seconds: 1,
    language,
  }))
}

export const timingsOf = (chunkId: string) => ({
  chunkId,
  voice: 'claire',
  durationMs: 1000,
  source: 'asr' as const,
  words: [{ w: 'Word', s: 0, e: 500, cs: 0, ce: 4 }],
})

/**
 * The id is in the bytes, so a test can see whose sound it got.
 */
const soundOf = (chunkId: string): Buffer => Buffer.from(`the sound of ${chunkId}`)

export const json =
  (body: unknown, status = 200, headers = {}): Answer =>
  (response) =>
    response.writeHead(status, { 'content-type': 'application/json', ...headers }).end(JSON.stringify(body))

/**
 * A missing reason is left out of the body, since JSON drops undefined fields.
 */
export const refused = (status: number, code: string, reason?: string, message = 'No.') =>
  json({ error: { code, reason, message } }, status)

const VOICES = {
  voices: [{ id: 'claire', name: 'Claire', language: 'en', model: 'one', wordsPerMinute: 150 }],
  defaults: { en: 'claire', es: 'lucia' },
}

const last = ({ url }: Asked): string => url.pathname.split('/').at(-1)!

/**
 * The names are beginnings of routes: `GET /v1/listen/audio` also answers the paths below it,
 * whose last part is the chunk id.
 */
const USUAL: Record<string, Answer> = {
  'POST /v1/listen/items': (response, { body }) => {
    const {
      text = 'An article. It has two sentences.',
      url: sourceUrl = null,
      title,
    } = JSON.parse(String(body))
    const draft = {
      title: title ?? text.slice(0, 20),
      text,
      sourceUrl,
      voice: 'claire',
      chunks: chunksOf(text),
    }
    // Answers made by `json` never look at the request, so an empty one will do.
    json(draft)(response, {} as Asked)
  },
  'POST /v1/listen/chunks': (response, { body }) =>
    json({ chunks: chunksOf(JSON.parse(String(body)).text), language: 'en' })(response, {} as Asked),
  'GET /v1/listen/voices': json(VOICES),
  'GET /v1/listen/audio': (response, asked) => response.end(soundOf(last(asked))),
  'GET /v1/listen/timings': (response, asked) => json(timingsOf(last(asked)))(response, asked),
  'GET /v1/listen/download': (response, asked) => {
    // Timings and sound share one body, timings first. The header tells where to cut, in bytes, so
    // the length is taken from the buffer and not from the string.
    const timings = Buffer.from(JSON.stringify(timingsOf(last(asked))))
    response.writeHead(200, { 'x-listen-timings-length': timings.length })
    response.end(Buffer.concat([timings, soundOf(last(asked))]))
  },
}

/** The Listen half of a service, with sentences for chunks and made-up sound. `answers` takes the place of its own. */
export async function startListenService(answers: Record<string, Answer> = {}) {
  const asked: Asked[] = []
  const server = createServer(async (request, response) => {
    const url = new URL(request.url ?? '', 'http://service')
    const route = `${request.method} ${url.pathname}`
    const seen = { route, url, headers: request.headers, body: await buffer(request) }
    asked.push(seen)
    // Merged anew for each request, so a test can change `answers` while the service runs.
    const all = { ...USUAL, ...answers }
    // An answer under a usual name replaces it. A new name comes after the usual ones, so
    // `findLast` prefers it even where a shorter usual name fits too.
    const [, answer] = Object.entries(all).findLast(([name]) => route.startsWith(name)) ?? []
    if (answer) answer(response, seen)
    else refused(404, 'not_found')(response, seen)
  })
  // Port 0 lets the system pick a free one, so services can run side by side.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve))
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    asked,
    /** The last parts of what was asked by a route. */
    namesOf: (route: string) => asked.filter((it) => it.route.startsWith(route)).map(last),
    answers,
    // Lets a replacement fall back on the answer it replaced.
    usual: (route: string): Answer => USUAL[route]!,
    close() {
      // `close` waits for open connections, so an answer left hanging would keep it from ending.
      server.closeAllConnections()
      return new Promise((resolve) => server.close(resolve))
    },
  }
}
