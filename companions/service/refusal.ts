import { randomUUID } from 'node:crypto'
import type { ApiError, ErrorCode, ErrorReason } from '@ravvel/contract/errors'

const STATUS: Record<ErrorCode, number> = {
  bad_request: 400,
  unauthorized: 401,
  forbidden: 403,
  not_found: 404,
  payload_too_large: 413,
  unsupported_format: 415,
  no_speech: 422,
  rate_limited: 429,
  provider_error: 502,
  provider_timeout: 504,
  internal: 500,
  conflict: 409,
  gone: 410,
  quota_exceeded: 402,
  not_configured: 501,
}

export interface RefusalDetails {
  /** Notes and Listen have reasons of their own besides the common list. */
  reason?: ErrorReason | (string & {})
  /** Seconds, for the `Retry-After` header. */
  retryAfter?: number
  /** Where another status than the code's usual one is promised. */
  status?: number
}

/** Thrown anywhere in a call: becomes the answer's error body. */
export class Refusal extends Error {
  readonly status: number
  readonly retryAfter?: number
  readonly reason?: string

  constructor(
    readonly code: ErrorCode,
    message: string,
    { reason, retryAfter, status = STATUS[code] }: RefusalDetails = {},
  ) {
    super(message)
    this.status = status
    this.reason = reason
    this.retryAfter = retryAfter
  }

  get headers(): Record<string, string> {
    return this.retryAfter ? { 'Retry-After': String(Math.ceil(this.retryAfter)) } : {}
  }

  body(): ApiError {
    const { code, message, reason } = this
    return { error: { code, message, requestId: randomUUID(), ...(reason && { reason }) } }
  }
}

export const refuse = (code: ErrorCode, message: string, details?: RefusalDetails): never => {
  throw new Refusal(code, message, details)
}

export const tooLong = (): Refusal =>
  new Refusal('quota_exceeded', 'A dictation takes 30 minutes at most', { reason: 'session_limit' })

/** Anything that isn't a refusal is a fault of the service: it is logged, and the caller learns no details. */
export function refusalFrom(error: unknown, what: string): Refusal {
  if (error instanceof Refusal) return error
  console.error(`${what}:`, error)
  return new Refusal('internal', 'The service failed')
}
