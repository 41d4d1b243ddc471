/** Why a call that carries a dictation failed; each has its own message on the bar. */
export type FailureKind =
  | 'offline'
  | 'timeout'
  | 'unauthorized'
  | 'anonymous_limit'
  | 'workspace'
  | 'gone'
  | 'unavailable'
  | 'no_speech'
  | 'rate_limited'
  | 'bad_request'
  | 'service'

export class ServiceFailed extends Error {
  override readonly name = 'ServiceFailed'

  constructor(
    readonly failure: FailureKind,
    message: string,
    /** The HTTP status; absent when there was no answer. */
    readonly status?: number,
    /** The service's own word for the exact case. */
    readonly reason?: string,
  ) {
    super(message)
  }
}

const KIND_BY_CODE = new Map<string, FailureKind>([
  ['provider_timeout', 'timeout'],
  ['unauthorized', 'unauthorized'],
  ['forbidden', 'unauthorized'],
  ['quota_exceeded', 'anonymous_limit'],
  ['conflict', 'workspace'],
  ['gone', 'gone'],
  ['not_configured', 'unavailable'],
  ['no_speech', 'no_speech'],
  ['rate_limited', 'rate_limited'],
  ['bad_request', 'bad_request'],
  ['unsupported_format', 'bad_request'],
  ['payload_too_large', 'bad_request'],
])

/** The failure that a refusal's `code` means to the person. */
export const failureFor = (code: string): FailureKind => KIND_BY_CODE.get(code) ?? 'service'
