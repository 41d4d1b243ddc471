import { AccountFailure, offlineFailure, RawBody } from '@ravvel/contract/errors'
import { type Method, ServiceClient, type ServicePlace } from '../service/client'

export type { Method }

export interface CallOptions {
  /** Sent as JSON, unless it is a `RawBody`. */
  body?: unknown
  headers?: Record<string, string>
  /** Ends the call earlier than the usual limit. */
  signal?: AbortSignal
}

/**
 * One request to the service, which fails with an `AccountFailure`. It answers the body as JSON, undefined when there
 * is none or it was cut off. Credentials are the caller's business.
 */
export function callService(
  service: ServicePlace,
  method: Method,
  path: string,
  { body, headers, signal }: CallOptions = {},
): Promise<unknown> {
  const client = new ServiceClient(service, null)
  if (!(body instanceof RawBody)) return client.json({ method, path, headers, signal, json: body })
  const { bytes, type } = body
  const typed = { 'content-type': type, ...headers }
  return client.json({ method, path, headers: typed, signal, body: () => new Uint8Array(bytes) })
}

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
