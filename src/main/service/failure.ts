import { AccountFailure, ApiError, offlineFailure, refusalOf } from '@ravvel/contract/errors'
import { notRegisteredSentence } from '../../shared/hotkey-texts'
import { messageOf } from '../message-of'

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

/** The service's own word for why it refused. */
export const refusalReason = (body: unknown): string | undefined =>
  ApiError.safeParse(body).data?.error.reason

/** What a client of the service fails with. */
export interface Failures {
  /** There is nothing to sign the call with. */
  unsigned(): Error
  refused(answer: Response): Promise<Error>
  unreachable(cause: unknown): Error
  late(): Error
  /** The caller gave up. */
  stopped(reason: unknown): unknown
  /** A success whose body is no such record; undefined when it is no JSON, or was cut off. */
  unreadable(answer: unknown, misfit: Error): Error
}

const LATE = 'The service did not answer in time'

/** For all calls but those that carry a dictation: `AccountFailure`, which keeps what the service said. */
export const accountFailures: Failures = {
  unsigned: () => new AccountFailure(401, 'unauthorized', 'Sign in first', 'sign_in_required'),
  refused: refusalOf,
  unreachable: offlineFailure,
  late: () => offlineFailure(LATE),
  stopped: (reason) => reason,
  unreadable: (answer, misfit) => (answer === undefined ? offlineFailure('the answer was cut off') : misfit),
}

/** For calls that carry a dictation: `ServiceFailed`, which says what the bar tells the person. */
export const dictationFailures: Failures = {
  unsigned: () => new ServiceFailed('offline', notRegisteredSentence(process.platform)),
  async refused(answer) {
    const refusal = ApiError.safeParse(await answer.json().catch(() => undefined))
    if (!refusal.success) return new ServiceFailed('service', `HTTP ${answer.status}`, answer.status)
    const { code, message, reason } = refusal.data.error
    return new ServiceFailed(failureFor(code), message, answer.status, reason)
  },
  unreachable: (cause) => new ServiceFailed('offline', `Could not reach the service: ${messageOf(cause)}`),
  late: () => new ServiceFailed('timeout', LATE),
  stopped: (reason) => new ServiceFailed('offline', `The call was given up: ${messageOf(reason)}`),
  unreadable: () => new ServiceFailed('service', 'The service answered an unknown shape'),
}
