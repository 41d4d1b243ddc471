/*
 * Carries a dictation session over HTTP: it is started, receives its recordings as numbered
 * segments, and is finished for the text. Calls under the session path go through `sessionCall`,
 * which adds the path's root and counts the bytes, and then through one `ServiceClient`, which
 * signs them, limits their time and turns refusals into failures. The finish is read as an event
 * stream or as a single record, and yields a result or throws. Cancelling and warming up swallow
 * their failures.
 */
import { readFile } from 'node:fs/promises'
import { ApiError } from '@ravvel/contract/errors'
import {
  type CreateDictationSession,
  DictationSession,
  DictationSessionResult,
  SegmentReceived,
} from '@ravvel/contract/segments'
import { readJson, type ServiceAccess, type ServiceCall, ServiceClient } from './client'
import { readEvents } from './event-stream'
import { dictationFailures, failureFor, ServiceFailed } from './failure'
import { countTraffic } from './traffic'
import { audioType, isM4a } from './upload'

/** The answer to a finish as it streams: the text in pieces, then the whole. */
export type FinishEvent = { type: 'delta'; text: string } | { type: 'result'; result: DictationSessionResult }

/**
 * Takes the place of the JSON body of a finish. The ending of `path` decides the content type, and
 * whether the length is sent.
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
   * `durationMs` matters for AAC files only; for others it is ignored.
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

/**
 * Leaves out `json` and narrows `body` to text or a buffer, so that the size is known before
 * sending and can be counted.
 */
type SessionCall = Omit<ServiceCall, 'json' | 'body'> & { body?: () => string | Promise<Buffer> }

/**
 * Holds no state of a session: the caller passes the id each time and keeps track of the segments.
 */
export class HttpSessionApi implements SessionApi {
  private readonly client: ServiceClient

  constructor(private readonly service: ServiceAccess) {
    this.client = new ServiceClient(service, service.auth, dictationFailures)
  }

  start(meta: CreateDictationSession, signal?: AbortSignal): Promise<DictationSession> {
    // Asked when the body is made, so a second attempt after a 401 takes the wish as it stands
    // then. The wish can only add the flag: a `noLog` that `meta` already carries stays when the
    // service's own answer is false.
    const body = () => JSON.stringify(this.service.auth.noLog() ? { ...meta, noLog: true } : meta)
    const headers = { 'content-type': 'application/json' }
    const call = sessionCall({ method: 'POST', path: '', headers, body, timeoutMs: 10_000, signal })
    return this.client.json(call, DictationSession)
  }

  putSegment(
    sessionId: string,
    index: number,
    path: string,
    signal?: AbortSignal,
    durationMs?: number,
  ): Promise<SegmentReceived> {
    const call = sessionCall({
      method: 'PUT',
      path: `/${sessionId}/segments/${index}${lengthQuery(path, durationMs, '?')}`,
      headers: { 'content-type': audioType(path) },
      // Read anew for each attempt. A file that can't be read fails with its own error, not with a
      // `ServiceFailed`, because the client makes the body before it starts to translate failures.
      body: () => readFile(path),
      timeoutMs: 20_000,
      signal,
    })
    return this.client.json(call, SegmentReceived)
  }

  get(sessionId: string, signal?: AbortSignal): Promise<DictationSession> {
    const call = sessionCall({ path: `/${sessionId}`, timeoutMs: 10_000, signal })
    return this.client.json(call, DictationSession)
  }

  finish(
    sessionId: string,
    segments: number,
    onEvent: (event: FinishEvent) => void,
    signal?: AbortSignal,
    riding?: RidingSegment,
  ): Promise<DictationSessionResult> {
    // With 2 segments and a riding AAC file of 2000 ms this gives `?segments=2&durationMs=2000`.
    // Without a riding segment the query is empty and the count goes into the JSON body.
    const query = riding ? `?segments=${segments}${lengthQuery(riding.path, riding.durationMs, '&')}` : ''
    const type = riding ? audioType(riding.path) : 'application/json'
    const call = sessionCall({
      method: 'POST',
      path: `/${sessionId}/finish${query}`,
      headers: { 'content-type': type, accept: 'text/event-stream' },
      body: riding ? () => readFile(riding.path) : () => JSON.stringify({ segments }),
      timeoutMs: 60_000,
      signal,
    })
    // `read` keeps the limit of 60 s running until the stream has been read to its end, not just
    // until the headers arrive.
    return this.client.read(call, (response) => readFinish(response, onEvent))
  }

  async cancel(sessionId: string): Promise<void> {
    const call = sessionCall({ method: 'DELETE', path: `/${sessionId}`, timeoutMs: 10_000 })
    await this.client.json(call).catch(() => {})
  }

  async warm(): Promise<void> {
    // Has no credentials, so it works before anyone is signed in and never sets off a recovery. It
    // also bypasses `sessionCall`: the path lies outside the sessions, and nothing is counted.
    const client = new ServiceClient(this.service, null)
    await client.bytes({ path: '/health', timeoutMs: 5000 }).catch(() => {})
  }
}

/** Counts what is sent, each time. */
const sessionCall = ({ path, body, ...rest }: SessionCall): ServiceCall => ({
  ...rest,
  path: `/v1/dictation-sessions${path}`,
  // The client calls this once per attempt, so a body sent again after a 401 counts twice. The
  // size is in bytes, not characters: "Ça" counts 3. A call without a body counts 0.
  async body() {
    const content = await body?.()
    countTraffic(content === undefined ? 0 : Buffer.byteLength(content))
    return content
  },
})

/** The service measures WAV itself, but can't measure AAC. */
const lengthQuery = (path: string, durationMs: number | undefined, lead: '?' | '&'): string =>
  isM4a(path) && durationMs ? `${lead}durationMs=${Math.round(durationMs)}` : ''

/**
 * Passes on the pieces of text as they come and returns the last valid result. The stream is read
 * to its end before success or failure is decided, so a result wins even if an error event came as
 * well.
 */
async function readFinish(
  response: Response,
  onEvent: (event: FinishEvent) => void,
): Promise<DictationSessionResult> {
  let result: DictationSessionResult | undefined
  // Stands unless an error event replaces it, and so also covers a stream that just ends and a
  // result that doesn't fit the schema.
  let failure = new ServiceFailed('service', 'The session ended without a result')
  // Without an event stream the answer has to be the whole result as one record, and `onEvent` is
  // then never called.
  if (!response.headers.get('content-type')?.includes('text/event-stream')) {
    const whole = DictationSessionResult.safeParse(await readJson(response))
    if (whole.success) return whole.data
    throw failure
  }
  await readEvents(response, (event, data) => {
    const body = parseJson(data) as { text?: unknown } | null | undefined
    if (event === 'delta' && typeof body?.text === 'string') onEvent({ type: 'delta', text: body.text })
    // Data that is no JSON leaves the general failure in place; JSON of an unexpected shape is
    // left to `finishFailure`.
    if (event === 'error' && body !== undefined) failure = finishFailure(body)
    const whole = event === 'result' ? DictationSessionResult.safeParse(body) : undefined
    if (!whole?.success) return
    result = whole.data
    onEvent({ type: 'result', result })
  })
  if (!result) throw failure
  return result
}

/** Without a status: the finish itself was taken, so it may be asked again. */
function finishFailure(body: unknown): ServiceFailed {
  // The service's code picks the kind of failure, and its message and reason are kept. A body that
  // isn't in the service's error format becomes a plain `service` failure.
  const refusal = ApiError.safeParse(body)
  if (!refusal.success) return new ServiceFailed('service', 'The session failed')
  const { code, message, reason } = refusal.data.error
  return new ServiceFailed(failureFor(code), message, undefined, reason)
}

/**
 * JSON has no `undefined`, so that answer marks unreadable text and stays distinct from a valid
 * `null`.
 */
function parseJson(text: string): unknown {
  try {
    return JSON.parse(text)
  } catch {
    return undefined
  }
}
