import { ApiError } from '@ravvel/contract/errors'
import { notRegisteredSentence } from '../../shared/hotkey-texts'
import { messageOf } from '../message-of'
import { type ServiceAuth, withRecovery } from './auth'
import { failureFor, ServiceFailed } from './failure'

/** The platform's network stack, or the runtime's own. */
export type Fetch = (url: string, init?: RequestInit) => Promise<Response>

/** The service's address as the settings hold it, ready for a path. */
export const serviceRoot = (url: string): string => url.trim().replace(/\/+$/, '')

/** The body as JSON; undefined when it is none, or was cut off. */
export const readJson = (response: Response): Promise<unknown> => response.json().catch(() => undefined)

/** The service's own word for why it refused. */
export function refusalReason(body: unknown): string | undefined {
  const refusal = ApiError.safeParse(body)
  return refusal.success ? refusal.data.error.reason : undefined
}

export interface ServiceCall<T> {
  fetch: Fetch
  auth: ServiceAuth
  url: string
  method: string
  headers?: Record<string, string>
  /** Made afresh for every attempt. */
  body?: () => RequestInit['body'] | Promise<RequestInit['body']>
  timeoutMs: number
  signal?: AbortSignal
  /** Reads a 2xx answer, within the time limit too. */
  read: (response: Response) => Promise<T>
}

/** One call of the dictation clients. It fails with `ServiceFailed`, unless making the body failed. */
export function askService<T>(call: ServiceCall<T>): Promise<T> {
  return withRecovery(call.auth, async () => {
    const credentials = await credentialsOf(call.auth)
    const body = await call.body?.()
    return withinTime(call.timeoutMs, call.signal, async (signal) => {
      const headers = { ...credentials, ...call.headers }
      const response = await call.fetch(call.url, { method: call.method, headers, body, signal })
      if (!response.ok) throw refused(response.status, await readJson(response))
      return call.read(response)
    })
  })
}

async function credentialsOf(auth: ServiceAuth): Promise<Record<string, string>> {
  const headers = await auth.headers()
  if (!isEmpty(headers)) return headers
  throw new ServiceFailed('offline', notRegisteredSentence(process.platform))
}

function refused(status: number, body: unknown): ServiceFailed {
  const refusal = ApiError.safeParse(body)
  if (!refusal.success) return new ServiceFailed('service', `HTTP ${status}`, status)
  const { code, message, reason } = refusal.data.error
  return new ServiceFailed(failureFor(code), message, status, reason)
}

export interface ServiceAccess {
  baseUrl: string
  auth: Pick<ServiceAuth, 'headers' | 'recover'>
  fetchImpl?: Fetch
  timeoutMs?: number
}

/** One signed request of a background call. It answers whatever status came, and fails without any answer. */
export async function authedFetch(
  { baseUrl, auth, fetchImpl = fetch, timeoutMs = 8000 }: ServiceAccess,
  path: string,
  body?: object,
): Promise<Response> {
  const attempt = async () => {
    const credentials = await auth.headers()
    if (isEmpty(credentials)) throw new Error('unauthenticated')
    const signal = AbortSignal.timeout(timeoutMs)
    const headers = { ...credentials, ...(body && { 'content-type': 'application/json' }) }
    return fetchImpl(`${serviceRoot(baseUrl)}${path}`, {
      method: body ? 'POST' : 'GET',
      body: body && JSON.stringify(body),
      headers,
      signal,
    })
  }
  const answer = await attempt()
  if (answer.status !== 401) return answer
  const reason = refusalReason(await readJson(answer))
  return (await auth.recover(reason)) ? attempt() : answer
}

export const isEmpty = (headers: object): boolean => Object.keys(headers).length === 0

/** Gives the work a signal that aborts with the caller's or when the time is over. */
async function withinTime<T>(
  limitMs: number,
  caller: AbortSignal | undefined,
  work: (signal: AbortSignal) => Promise<T>,
): Promise<T> {
  const abort = new AbortController()
  let late = false
  const timer = setTimeout(() => {
    late = true
    abort.abort()
  }, limitMs)
  const follow = () => abort.abort(caller?.reason)
  if (caller?.aborted) follow()
  caller?.addEventListener('abort', follow)
  try {
    const result = await work(abort.signal)
    if (!late) return result
  } catch (error) {
    if (!late && error instanceof ServiceFailed) throw error
    if (!late) throw new ServiceFailed('offline', `Could not reach the service: ${messageOf(error)}`)
  } finally {
    clearTimeout(timer)
    caller?.removeEventListener('abort', follow)
  }
  throw new ServiceFailed('timeout', 'The service did not answer in time')
}
