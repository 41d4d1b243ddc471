import type { IncomingMessage, ServerResponse } from 'node:http'
import type { Readable } from 'node:stream'
import { Ok } from '@ravvel/contract/account'
import type { WebSocket } from 'ws'
import type * as z from 'zod'
import { refuse } from './refusal'

/** Who makes a call: a device, and the person who is signed in on it. */
export interface Caller {
  deviceId: string
  person: { id: string; email: string } | null
  /** The person's own workspace; null while nobody is signed in. */
  workspaceId: string | null
}

export type SignedIn = { [K in keyof Caller]: NonNullable<Caller[K]> }

/** What a route asks of its caller. */
export interface Callers {
  /** A signed-in person; the usual case. */
  person: SignedIn
  /** A person, or a device that nobody has signed in on. */
  device: Caller
  /** No credentials needed, though wrong ones are refused. */
  anyone: Caller | null
}

export interface Terms<Body, Answer extends z.ZodType, Who extends keyof Callers> {
  /** The JSON body. Absent: the handler reads it with `bytes` or `form`, if there is one. */
  body?: z.ZodType<Body>
  /** The most bytes that it may have, where it isn't the usual. */
  bodyLimit?: number
  /** The JSON answer. Absent: `{ ok: true }`. */
  answer?: Answer
  auth?: Who
}

type Names<Path> = Path extends `${string}:${infer Name}/${infer Rest}`
  ? Name | Names<Rest>
  : Path extends `${string}:${infer Name}`
    ? Name
    : never

export interface Call<Body = undefined, Name extends string = string, Who = Caller | null> {
  body: Body
  params: Record<Name, string>
  query: URLSearchParams
  caller: Who
  header(name: string): string | undefined
  bytes(limit?: number): Promise<Buffer>
  form(limit?: number): Promise<FormData>
  /** Aborted when the caller hangs up before the answer is complete. */
  signal: AbortSignal
}

/** An answer other than one JSON value. */
export class Reply {
  constructor(
    readonly body: string | Uint8Array | Readable | EventStream,
    readonly headers: Record<string, string>,
    readonly status = 200,
  ) {}
}

type Send = (event: string, data: unknown) => void
export type EventStream = (send: Send, signal: AbortSignal) => Promise<void>

/** Answers server-sent events until the function ends; a refusal inside becomes the last event, `error`. */
export const events = (stream: EventStream): Reply =>
  new Reply(stream, { 'Content-Type': 'text/event-stream', 'Cache-Control': 'no-cache' })

export const bytes = (
  body: Uint8Array | Readable,
  type: string,
  headers: Record<string, string> = {},
): Reply => new Reply(body, { 'Content-Type': type, ...headers })

export const page = (html: string): Reply => new Reply(html, { 'Content-Type': 'text/html; charset=utf-8' })

export const wantsEvents = (call: Pick<Call, 'header'>): boolean =>
  call.header('accept')?.includes('text/event-stream') ?? false

type AnyCall = Call<never, string, never>

export interface Route {
  signature: string
  method: string
  path: string[]
  body?: z.ZodType
  bodyLimit?: number
  answer: z.ZodType
  auth: keyof Callers
  handle?: (call: AnyCall) => unknown
  connect?: (socket: WebSocket, call: AnyCall) => void
}

export class Router {
  private readonly routes: Route[] = []

  route<
    const Signature extends string,
    Body = undefined,
    Answer extends z.ZodType = z.ZodType,
    Who extends keyof Callers = 'person',
  >(
    signature: Signature,
    terms: Terms<Body, Answer, Who>,
    handle: (
      call: Call<Body, Names<Signature>, Callers[Who]>,
    ) => z.input<Answer> | Reply | Promise<z.input<Answer> | Reply>,
  ): void {
    this.add(signature, { ...terms, handle: handle as Route['handle'] })
  }

  /** A WebSocket: its credentials are checked before it opens. */
  socket<const Signature extends string, Who extends keyof Callers = 'person'>(
    signature: Signature,
    terms: { auth?: Who },
    connect: (socket: WebSocket, call: Call<undefined, Names<Signature>, Callers[Who]>) => void,
  ): void {
    this.add(signature, { ...terms, connect: connect as Route['connect'] })
  }

  private add(signature: string, terms: Partial<Route>): void {
    const [method = '', path = ''] = signature.split(' ')
    this.routes.push({ answer: Ok, auth: 'person', ...terms, signature, method, path: path.split('/') })
  }

  /** The first route that fits, a fixed path before one with parameters. */
  find(method: string, pathname: string, upgrade = false): { route: Route; params: Record<string, string> } {
    const parts = pathname.split('/')
    const fitting = this.routes.filter(
      (route) =>
        route.method === method &&
        Boolean(route.connect) === upgrade &&
        route.path.length === parts.length &&
        route.path.every((part, at) => part === parts[at] || (part.startsWith(':') && parts[at])),
    )
    const route =
      fitting.find((it) => !it.path.some((part) => part.startsWith(':'))) ??
      fitting[0] ??
      refuse('not_found', `No route for ${pathname}`)
    const named = route.path.flatMap((part, at) =>
      part.startsWith(':') ? [[part.slice(1), decoded(parts[at] ?? '')]] : [],
    )
    return { route, params: Object.fromEntries(named) }
  }
}

function decoded(part: string): string {
  try {
    return decodeURIComponent(part)
  } catch {
    return refuse('bad_request', 'The address is malformed')
  }
}

/** The largest body that is read without a limit of the route's own. */
const BODY_LIMIT = 16 * 1024 * 1024

export async function readBytes(request: IncomingMessage, limit = BODY_LIMIT): Promise<Buffer> {
  const tooLarge = () => refuse('payload_too_large', `The body is larger than ${limit} bytes`)
  if (Number(request.headers['content-length']) > limit) tooLarge()
  const pieces: Buffer[] = []
  let size = 0
  for await (const piece of request as AsyncIterable<Buffer>) {
    size += piece.length
    if (size > limit) tooLarge()
    pieces.push(piece)
  }
  return Buffer.concat(pieces)
}

export async function readForm(request: IncomingMessage, limit?: number): Promise<FormData> {
  const type = request.headers['content-type'] ?? ''
  const body = await readBytes(request, limit)
  try {
    return await new Response(new Uint8Array(body), { headers: { 'Content-Type': type } }).formData()
  } catch {
    return refuse('bad_request', 'The body is no form')
  }
}

export async function readJson<T>(
  request: IncomingMessage,
  schema: z.ZodType<T>,
  limit?: number,
): Promise<T> {
  const body = await readBytes(request, limit)
  return parsed(schema, body.length > 0 ? body.toString('utf8') : '{}')
}

/** Reads JSON text as a record, or refuses with what is wrong about it. */
export function parsed<T>(schema: z.ZodType<T>, json: string): T {
  let value: unknown
  try {
    value = JSON.parse(json)
  } catch {
    return refuse('bad_request', 'The body is not JSON')
  }
  const result = schema.safeParse(value)
  if (result.success) return result.data
  const [issue] = result.error.issues
  const where = issue?.path.length ? `${issue.path.join('.')}: ` : ''
  return refuse('bad_request', `${where}${issue?.message ?? 'Not allowed'}`)
}

/** Sends events while the stream runs, and a comment now and then so that both ends know the line is alive. */
export async function sendEvents(
  response: ServerResponse,
  stream: EventStream,
  signal: AbortSignal,
  refused: (error: unknown) => unknown,
): Promise<void> {
  const send: Send = (event, data) => {
    const name = event === 'message' ? '' : `event: ${event}\n`
    response.write(`${name}data: ${JSON.stringify(data)}\n\n`)
  }
  response.flushHeaders()
  response.write(':\n\n')
  const beat = setInterval(() => response.write(':\n\n'), 15_000)
  try {
    await stream(send, signal)
  } catch (error) {
    if (!signal.aborted) send('error', refused(error))
  } finally {
    clearInterval(beat)
  }
  response.end()
}
