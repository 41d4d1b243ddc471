import { AccountFailure, offlineFailure, RawBody, refusalOf } from '@ravvel/contract/errors'
import { readJson, serviceRoot } from '../service/request'

export type Method = 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE'

export interface CallOptions {
  /** Sent as JSON, unless it is a `RawBody`. */
  body?: unknown
  headers?: Record<string, string>
  /** Ends the call earlier than the usual limit. */
  signal?: AbortSignal
}

const TIME_LIMIT_MS = 20_000

/**
 * One request to the service. It answers the body as JSON, undefined when there is none or it was cut off, and fails
 * with an `AccountFailure`. Credentials are the caller's business.
 */
export async function callService(
  baseUrl: string,
  method: Method,
  path: string,
  { body, headers, signal = AbortSignal.timeout(TIME_LIMIT_MS) }: CallOptions = {},
): Promise<unknown> {
  const response = await fetch(serviceRoot(baseUrl) + path, {
    method,
    headers: { ...contentType(body), ...lowerCased(headers) },
    body: body instanceof RawBody ? new Uint8Array(body.bytes) : JSON.stringify(body),
    signal,
  }).catch((error) => {
    throw offlineFailure(error)
  })
  if (!response.ok) throw await refusalOf(response)
  return readJson(response)
}

function contentType(body: unknown): Record<string, string> {
  if (body === undefined) return {}
  return { 'content-type': body instanceof RawBody ? body.type : 'application/json' }
}

/** So that a header of the caller takes the place of ours, however it is written. */
const lowerCased = (headers: Record<string, string> = {}) =>
  Object.fromEntries(Object.entries(headers).map(([name, value]) => [name.toLowerCase(), value]))

export const isOffline = (error: unknown): boolean =>
  error instanceof AccountFailure && error.code === 'offline'

/** The record that an answer must hold. A success whose body never came whole counts as no answer. */
export function recordIn<T>(schema: { parse(value: unknown): T }, answer: unknown): T {
  if (answer === undefined) throw offlineFailure('the answer was cut off')
  return schema.parse(answer)
}

/** A path whose pieces come from elsewhere: none of them can lead to another place. */
export function servicePath(texts: TemplateStringsArray, ...pieces: string[]): string {
  for (const piece of pieces) {
    // An address drops these by itself, however they are encoded.
    if (/^\.{0,2}$/.test(piece)) throw new AccountFailure(400, 'bad_request', 'This is no id')
  }
  return String.raw(texts, ...pieces.map(encodeURIComponent))
}
