import { AccountFailure } from '@ravvel/contract/errors'
import type { ZodType } from 'zod'
import { type Credentials, type ServiceAuth, withRecovery } from './auth'
import { accountFailures, type Failures, ServiceFailed } from './failure'
import type { Network } from './network'

/** Where the service is, and the way there. */
export interface ServicePlace {
  /** As the settings hold it; asked at every call. */
  serviceUrl(): string
  network: Network
}

/** What the clients that carry the person's words are built with. */
export interface ServiceAccess extends ServicePlace {
  auth: ServiceAuth
}

export type Method = 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE'

export interface ServiceCall {
  method?: Method
  /** With its query. */
  path: string
  /** They win over the credentials and over our own, however they are written. */
  headers?: Record<string, string>
  /** Sent as JSON. */
  json?: unknown
  /** Anything else to send: bytes, a form, `openAsBlob` for a file that isn't read at once. Made for each attempt. */
  body?: () => Body | Promise<Body>
  /** For the whole exchange, the answer's body included; 20 s unless it says otherwise. */
  timeoutMs?: number
  signal?: AbortSignal
}

type Body = RequestInit['body']

const TIME_LIMIT_MS = 20_000

/** The service's address as the settings hold it, ready for a path. */
export const serviceRoot = (url: string): string => url.trim().replace(/\/+$/, '')

/** The body as JSON; undefined when it is none, or was cut off. */
export const readJson = (response: Response): Promise<unknown> => response.json().catch(() => undefined)

export const isEmpty = (headers: object): boolean => Object.keys(headers).length === 0

/**
 * The one way to call the service. Every call is signed, unless `auth` is null, and made once more after a 401 whose
 * credentials could be renewed. It ends when its time is over, and whatever goes wrong is one of the `failures`.
 *
 * `json` answers a record and `bytes` a file. `read` reads the answer in a way of the caller's own: `readEvents` for
 * an event stream. `open` leaves the body to the caller, for audio that is played while it comes.
 */
export class ServiceClient {
  constructor(
    private readonly service: ServicePlace,
    private readonly auth: Credentials | null,
    private readonly failures: Failures = accountFailures,
  ) {}

  /** Without a schema, the answer is taken as it comes: undefined when it is no JSON. */
  async json<T = unknown>(call: ServiceCall, schema?: ZodType<T>): Promise<T> {
    const answer = await this.read(call, readJson)
    if (!schema) return answer as T
    const record = schema.safeParse(answer)
    if (record.success) return record.data
    throw this.failures.unreadable(answer, record.error)
  }

  bytes(call: ServiceCall): Promise<Uint8Array> {
    return this.read(call, async (response) => new Uint8Array(await response.arrayBuffer()))
  }

  /** `read` is given a successful answer, and the time limit holds for it too. */
  read<T>(call: ServiceCall, read: (response: Response) => Promise<T>): Promise<T> {
    return this.signed(call, async (response, limit) => {
      const result = await read(response)
      limit.end()
      return result
    })
  }

  /** Answers as soon as the headers are there. Time limit and signal go on to hold for the body. */
  open(call: ServiceCall): Promise<Response> {
    return this.signed(call, async (response) => response)
  }

  private signed<T>(call: ServiceCall, take: Take<T>): Promise<T> {
    const { auth } = this
    if (!auth) return this.attempt(call, {}, take)
    return withRecovery(auth, async () => {
      const credentials = await auth.headers()
      if (isEmpty(credentials)) throw this.failures.unsigned()
      return this.attempt(call, credentials, take)
    })
  }

  /** What goes wrong while the body is made is the caller's own fault, and passed on as it is. */
  private async attempt<T>(
    call: ServiceCall,
    credentials: Record<string, string>,
    take: Take<T>,
  ): Promise<T> {
    const { serviceUrl, network } = this.service
    const { path, json, timeoutMs = TIME_LIMIT_MS, signal } = call
    const body = json === undefined ? await call.body?.() : JSON.stringify(json)
    const headers = new Headers(credentials)
    if (json !== undefined) headers.set('content-type', 'application/json')
    for (const [name, value] of Object.entries(call.headers ?? {})) headers.set(name, value)

    const limit = new TimeLimit(timeoutMs, signal)
    try {
      const method = call.method ?? 'GET'
      const url = serviceRoot(serviceUrl()) + path
      const response = await network.fetch(url, { method, headers, body, signal: limit.signal })
      if (!response.ok) throw await this.failures.refused(response)
      const result = await take(response, limit)
      // Whoever reads an answer may take its sudden end for an empty one.
      limit.signal.throwIfAborted()
      return result
    } catch (error) {
      limit.end()
      throw limit.isOver ? this.failures.late() : this.told(error, signal)
    }
  }

  private told(error: unknown, caller: AbortSignal | undefined): unknown {
    if (error instanceof AccountFailure || error instanceof ServiceFailed) return error
    return caller?.aborted ? this.failures.stopped(caller.reason) : this.failures.unreachable(error)
  }
}

type Take<T> = (response: Response, limit: TimeLimit) => Promise<T>

/** Aborts a call when its time is over, or when its caller gives up. */
class TimeLimit {
  isOver = false
  private readonly abort = new AbortController()
  private readonly timer: NodeJS.Timeout
  private readonly follow = () => this.abort.abort(this.caller?.reason)

  constructor(
    ms: number,
    private readonly caller: AbortSignal | undefined,
  ) {
    this.timer = setTimeout(() => {
      this.isOver = true
      this.end()
      this.abort.abort()
    }, ms).unref()
    if (caller?.aborted) this.follow()
    caller?.addEventListener('abort', this.follow)
  }

  get signal(): AbortSignal {
    return this.abort.signal
  }

  end(): void {
    clearTimeout(this.timer)
    this.caller?.removeEventListener('abort', this.follow)
  }
}
