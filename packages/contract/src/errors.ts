import * as z from 'zod'
import { record } from './values'

/** The exact cases of a refusal. */
export const ErrorReason = z.enum([
  'role',
  'code_invalid',
  'code_expired',
  'refresh_reused',
  'session_expired',
  'device_adopted',
  'device_revoked',
  'owner_must_transfer',
  'last_workspace',
  'last_owner',
  'already_member',
  'already_requested',
  'email_mismatch',
  'invitation_expired',
  'invitation_cancelled',
  'invitation_used',
  'invitation_declined',
  'workspace_deleting',
  'workspace_deleted',
  'confirm_mismatch',
  'domain_mismatch',
  'join_rule',
  'not_member',
  'anonymous_limit',
  'identity_provider',
  'mail',
  'invitation_pending',
  'already_asked',
  'code_locked',
  'code_limit',
  'invalid_credentials',
  'password_not_set',
  'password_locked',
  'password_weak',
  'invite_limit',
  'workspace_limit',
  'storage_limit',
  'sign_in_required',
  'session_open',
  'session_limit',
  'segments_missing',
  'session_closed',
  'photo_invalid',
  'photo_too_large',
  'photo_type',
  'photo_too_small',
  'account_deleted',
  'account_deleting',
])
export type ErrorReason = z.infer<typeof ErrorReason>

/** The broad kinds of refusal. */
export const ErrorCode = z.enum([
  'bad_request',
  'unauthorized',
  'forbidden',
  'not_found',
  'payload_too_large',
  'unsupported_format',
  'no_speech',
  'rate_limited',
  'provider_error',
  'provider_timeout',
  'internal',
  'conflict',
  'gone',
  'quota_exceeded',
  'not_configured',
])
export type ErrorCode = z.infer<typeof ErrorCode>

/** The body of every answer that is not a success, and the data of the event that ends a failed stream. */
export const ApiError = record(() => ({
  error: z.object({
    code: ErrorCode,
    message: z.string().min(1),
    requestId: z.string().optional(),
    // Free text: a reason that the service learns later must not make a client refuse the body.
    reason: z.string().optional(),
  }),
}))
export type ApiError = z.infer<typeof ApiError>

/** A call that the service refused or never answered. */
export class AccountFailure extends Error {
  override readonly name = 'AccountFailure'

  constructor(
    /** The answer's status, 0 when none came. */
    readonly status: number,
    readonly code: string,
    message: string,
    readonly reason?: string,
    /** Seconds to wait before trying again. */
    readonly retryAfter?: number,
    /** The whole body of the refusal, for what only one route tells. */
    readonly detail?: unknown,
  ) {
    super(message)
  }
}

/** A request body that is sent as it is instead of as JSON, a photo for example. */
export class RawBody {
  constructor(
    readonly bytes: Uint8Array,
    readonly type: string,
  ) {}
}

/** What these functions read of a fetch `Response`. */
interface Answer {
  readonly status: number
  readonly headers: { get(name: string): string | null }
  json(): Promise<unknown>
}

/** The failure of a call that got no answer. */
export function offlineFailure(cause: unknown): AccountFailure {
  const description = cause instanceof Error ? cause.message : String(cause)
  return new AccountFailure(0, 'offline', `Could not reach the service: ${description}`)
}

/** The failure told by an answer whose status is not 2xx. */
export async function refusalOf(answer: Answer): Promise<AccountFailure> {
  const retryAfter = parseRetryAfter(answer)
  const detail = await answer.json().catch(() => undefined)
  const body = ApiError.safeParse(detail)
  const { code, message, reason } = body.data?.error ?? {
    code: 'internal',
    message: `HTTP ${answer.status}`,
  }
  return new AccountFailure(answer.status, code, message, reason, retryAfter, detail)
}

/** The seconds that the service asks to wait; undefined when it gives none, or a date. */
export function parseRetryAfter(answer: Pick<Answer, 'headers'>): number | undefined {
  const value = answer.headers.get('retry-after')?.trim() ?? ''
  if (!/^\d+$/.test(value)) return undefined
  const seconds = Number(value)
  return seconds > 0 && Number.isFinite(seconds) ? seconds : undefined
}
