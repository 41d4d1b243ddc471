/*
 * Runs a dictation as a session over HTTP: it is created, receives its audio segments by number
 * and is finished for the text. Apart from the health check, the requests go through the private
 * `call`, which counts the bytes sent and leaves credentials, time limit and failure mapping to
 * `askService`. Plain answers are read as JSON and then checked against the contract's schemas.
 * The finish asks for an event stream instead, hands text pieces to the caller as they arrive and
 * still settles with one whole result.
 */
import { readFile } from 'node:fs/promises'
import { ApiError } from '@ravvel/contract/errors'
import {
  type CreateDictationSession,
  DictationSession,
  DictationSessionResult,
  SegmentReceived,
} from '@ravvel/contract/segments'
import type { ServiceAuth } from './auth'
import { sseParser } from './event-stream'
import { failureFor, ServiceFailed } from './failure'
import { askService, type Fetch, readJson, serviceRoot } from './request'
import { countTraffic } from './traffic'
import { audioType, isM4a } from './upload'

/** The answer to a finish as it streams: the text in pieces, then the whole. */
export type FinishEvent = { type: 'delta'; text: string } | { type: 'result'; result: DictationSessionResult }

/**
 * A recorded segment whose audio travels as the body of the finish request.
 */
export interface RidingSegment {
  index: number
  path: string
  durationMs: number
}

/** The service's segment sessions. A refusal fails with `ServiceFailed`, which carries the status. */
export interface SessionApi {
  start(meta: CreateDictationSession, signal?: AbortSignal): Promise<DictationSession>
  /**
   * The length goes out only with an M4A file; for other files it is ignored.
   */
  putSegment(
    sessionId: string,
    index: number,
    path: string,
    signal?: AbortSignal,
    durationMs?: number,
  ): Promise<SegmentReceived>
  get(sessionId: string, signal?: AbortSignal): Promise<DictationSession>
  /** The last segment may ride along, which saves the person its upload's wait. */
  finish(
    sessionId: string,
    segments: number,
    onEvent: (event: FinishEvent) => void,
    signal?: AbortSignal,
    riding?: RidingSegment,
  ): Promise<DictationSessionResult>
  /** Never fails. */
  cancel(sessionId: string): Promise<void>
  /** Keeps the shared connection open; never fails. */
  warm?(): Promise<void>
}

interface SessionCall<T> {
  method: string
  path: string
  /** Made afresh for every attempt. */
  body?: () => string | Promise<Buffer>
  type?: string
  accept?: string
  timeoutMs: number
  signal?: AbortSignal
  read: (response: Response) => Promise<T>
}

export class HttpSessionApi implements SessionApi {
  private readonly root: string

  constructor(
    serviceUrl: string,
    private readonly auth: ServiceAuth,
    private readonly fetchImpl: Fetch = fetch,
  ) {
    // A trailing slash is cut here because the paths below bring their own leading one.
    this.root = serviceRoot(serviceUrl)
  }

  async start(meta: CreateDictationSession, signal?: AbortSignal): Promise<DictationSession> {
    const answer = await this.call({
      method: 'POST',
      path: '',
      // The setting is asked inside the function, so a repeated attempt sends its present value.
      // When it is off, `meta` goes out unchanged.
      body: () => JSON.stringify(this.auth.noLog() ? { ...meta, noLog: true } : meta),
      type: 'application/json',
      timeoutMs: 10_000,
      signal,
      read: readJson,
    })
    // An answer that doesn't fit throws the schema's own error instead of `ServiceFailed`, and
    // does so after `askService` is done, so it causes no new attempt.
    return DictationSession.parse(answer)
  }

  async putSegment(
    sessionId: string,
    index: number,
    path: string,
    signal?: AbortSignal,
    durationMs?: number,
  ): Promise<SegmentReceived> {
    const answer = await this.call({
      method: 'PUT',
      path: `/${sessionId}/segments/${index}${lengthQuery(path, durationMs, '?')}`,
      // The file is read again for a repeated attempt and is held in memory whole while it is
      // sent.
      body: () => readFile(path),
      type: audioType(path),
      timeoutMs: 20_000,
      signal,
      read: readJson,
    })
    return SegmentReceived.parse(answer)
  }

  async get(sessionId: string, signal?: AbortSignal): Promise<DictationSession> {
    const answer = await this.call({
      method: 'GET',
      path: `/${sessionId}`,
      timeoutMs: 10_000,
      signal,
      read: readJson,
    })
    return DictationSession.parse(answer)
  }

  finish(
    sessionId: string,
    segments: number,
    onEvent: (event: FinishEvent) => void,
    signal?: AbortSignal,
    riding?: RidingSegment,
  ): Promise<DictationSessionResult> {
    // With a riding segment the body is audio, so the segment count moves from the JSON body to
    // the query. Three segments, the last an M4A of 1200.4 ms, give `?segments=3&durationMs=1200`.
    const query = riding ? `?segments=${segments}${lengthQuery(riding.path, riding.durationMs, '&')}` : ''
    return this.call({
      method: 'POST',
      path: `/${sessionId}/finish${query}`,
      body: riding ? () => readFile(riding.path) : () => JSON.stringify({ segments }),
      type: riding ? audioType(riding.path) : 'application/json',
      accept: 'text/event-stream',
      timeoutMs: 60_000,
      signal,
      // The events are read inside the time limit, so the 60 s cover the whole stream and not just
      // the wait for its first piece.
      read: (response) => readFinish(response, onEvent),
    })
  }

  async cancel(sessionId: string): Promise<void> {
    // No caller's signal is taken, so a dictation that was aborted can still tell the service to
    // drop its session.
    await this.call({
      method: 'DELETE',
      path: `/${sessionId}`,
      timeoutMs: 10_000,
      read: readJson,
    }).catch(() => {})
  }

  /**
   * Goes past `call`: the request carries no credentials and isn't counted as traffic.
   */
  async warm(): Promise<void> {
    const signal = AbortSignal.timeout(5000)
    // The body is read to its end because a connection can be used again only once its answer has
    // been consumed.
    await this.fetchImpl(`${this.root}/health`, { signal })
      .then((answer) => answer.arrayBuffer())
      .catch(() => {})
  }

  private call<T>({ path, body, type, accept, ...rest }: SessionCall<T>): Promise<T> {
    return askService({
      ...rest,
      fetch: this.fetchImpl,
      auth: this.auth,
      url: `${this.root}/v1/dictation-sessions${path}`,
      headers: { ...(type && { 'content-type': type }), ...(accept && { accept }) },
      body: async () => {
        const bytes = await body?.()
        // Runs for each attempt, so a repeated upload counts twice. Text is measured in UTF-8
        // bytes, where `é` makes 2, and a call without a body reports 0.
        countTraffic(bytes === undefined ? 0 : Buffer.byteLength(bytes))
        return bytes
      },
    })
  }
}

/** The service measures WAV itself, but can't measure AAC. */
const lengthQuery = (path: string, durationMs: number | undefined, lead: '?' | '&'): string =>
  isM4a(path) && durationMs ? `${lead}durationMs=${Math.round(durationMs)}` : ''

/**
 * The parser's callbacks only note what came; the verdict falls once the stream has ended. A valid
 * result therefore wins over an error event, whichever of them came first.
 */
async function readFinish(
  response: Response,
  onEvent: (event: FinishEvent) => void,
): Promise<DictationSessionResult> {
  let result: DictationSessionResult | undefined
  // Stands until an error event puts a more exact failure in its place.
  let failure = new ServiceFailed('service', 'The session ended without a result')
  // An answer that isn't an event stream is accepted as one JSON result; `onEvent` is not called
  // then.
  if (!response.headers.get('content-type')?.includes('text/event-stream')) {
    const whole = DictationSessionResult.safeParse(await readJson(response))
    if (whole.success) return whole.data
    throw failure
  }
  const feed = sseParser((event, data) => {
    const body = parseJson(data) as { text?: unknown } | null | undefined
    if (event === 'delta' && typeof body?.text === 'string') onEvent({ type: 'delta', text: body.text })
    // Data that isn't JSON leaves the general failure standing.
    if (event === 'error' && body !== undefined) failure = finishFailure(body)
    const whole = event === 'result' ? DictationSessionResult.safeParse(body) : undefined
    // A result that breaks the schema is passed over, so without a valid one the finish fails.
    if (!whole?.success) return
    result = whole.data
    onEvent({ type: 'result', result })
  })
  // One decoder serves all pieces, since a character may be split between two: the bytes C3 and A9
  // of `é` are kept back until both are there.
  const decoder = new TextDecoder()
  for await (const piece of response.body ?? []) feed(decoder.decode(piece, { stream: true }))
  // The last event counts even when its closing blank line never came.
  feed(`${decoder.decode()}\n\n`)
  if (!result) throw failure
  return result
}

/** Without a status: the finish itself was taken, so it may be asked again. */
function finishFailure(body: unknown): ServiceFailed {
  const refusal = ApiError.safeParse(body)
  if (!refusal.success) return new ServiceFailed('service', 'The session failed')
  const { code, message, reason } = refusal.data.error
  return new ServiceFailed(failureFor(code), message, undefined, reason)
}

/**
 * Undefined can mark unreadable text because valid JSON may give null but never undefined.
 */
function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
