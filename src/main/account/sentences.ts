/*
 * Turns a failed account call into one translated sentence, and decides whether a failed sign-in
 * is worth a report. sentenceFor tries three tables in turn: no answer at all, then the reason,
 * then the code, with a general sentence at the end. refusal wraps the result for a page, and
 * formatResetAt supplies the moment at which a limit ends, both to sentenceFor and to the sync
 * notice. The message inside an AccountFailure isn't shown.
 */
import { AccountFailure } from '@ravvel/contract/errors'
import { localeTag, type MessageKey, t } from '../../shared/i18n'
import type { Refusal } from '../../shared/records/result'

type Sentences = Record<string, MessageKey>

/** Where no answer came, or the browser was left. */
const WITHOUT_ANSWER: Sentences = {
  offline: 'workspace.error.offline',
  timeout: 'workspace.auth.error.browserTimeout',
  browser_unavailable: 'workspace.auth.error.browserUnavailable',
  cancelled: 'workspace.auth.error.cancelled',
}

/**
 * A reason that is missing here isn't an error: sentenceFor goes on to the code, so an unknown
 * reason with the code conflict still gets the sentence for conflict.
 */
const BY_REASON: Sentences = {
  code_invalid: 'workspace.auth.error.codeInvalid',
  code_expired: 'workspace.auth.error.codeExpired',
  invalid_credentials: 'workspace.auth.error.invalidCredentials',
  password_not_set: 'workspace.auth.error.passwordNotSet',
  password_locked: 'workspace.auth.error.passwordLocked',
  password_weak: 'workspace.auth.error.passwordWeak',
  identity_provider: 'workspace.auth.error.signInDidNotFinish',
  mail: 'workspace.auth.error.mailFailed',
  sign_in_required: 'workspace.auth.error.signInRequired',
  session_expired: 'workspace.auth.error.signedOut',
  refresh_reused: 'workspace.auth.error.signedOut',
  device_adopted: 'workspace.auth.error.signedOut',
  device_revoked: 'workspace.auth.error.signedOut',
  anonymous_limit: 'workspace.auth.error.anonymousLimit',
  storage_limit: 'workspace.limits.storageFairUse',
  workspace_limit: 'workspace.limits.workspaceLimit',
  invite_limit: 'workspace.limits.inviteLimit',
  code_limit: 'workspace.limits.codeLimit',
  workspace_deleted: 'workspace.error.workspaceDeleted',
  workspace_deleting: 'workspace.error.workspaceDeleting',
  photo_too_large: 'workspace.photo.error.overServerLimit',
  photo_type: 'workspace.photo.error.invalidType',
  photo_too_small: 'workspace.photo.error.tooSmall',
  photo_invalid: 'workspace.photo.error.unreadable',
  role: 'workspace.error.roleRequired',
}

const BY_CODE: Sentences = {
  rate_limited: 'workspace.error.rateLimited',
  bad_request: 'workspace.error.badRequest',
  not_configured: 'workspace.error.notConfigured',
  unauthorized: 'workspace.auth.error.signedOut',
  gone: 'workspace.error.gone',
  conflict: 'workspace.error.conflict',
  provider_timeout: 'workspace.error.providerTimeout',
  not_found: 'workspace.error.notFound',
}

/**
 * A plain lookup of 'constructor' would find what objects inherit and hand t something that is no
 * key. hasOwn lets only listed names through.
 */
const find = (sentences: Sentences, name = ''): MessageKey | undefined =>
  Object.hasOwn(sentences, name) ? sentences[name] : undefined

/** What went wrong, in one sentence for the person. */
export function sentenceFor(error: unknown): string {
  if (!(error instanceof AccountFailure)) return t('workspace.error.generic')
  const { code, reason, retryAfter } = error
  // The code decides here before the reason is looked at: offline with the reason role tells of
  // the connection, not of a missing role.
  const unanswered = find(WITHOUT_ANSWER, code)
  if (unanswered) return t(unanswered)
  // Has to come before the tables, where identity_provider alone would say that the sign-in didn't
  // finish.
  if (reason === 'identity_provider' && code === 'not_configured') {
    return t('workspace.auth.error.providersOpenSoon')
  }
  const until = formatResetAt(retryAfter)
  // Without a usable time, storage_limit falls through to its sentence in BY_REASON, which needs
  // no moment.
  if (reason === 'storage_limit' && until) return t('workspace.limits.storageFairUseWithReset', { until })
  return t(find(BY_REASON, reason) ?? find(BY_CODE, code) ?? 'workspace.error.server')
}

/** The refusal as a page gets it. */
export function refusal(error: unknown, message = sentenceFor(error)): Refusal & { reason?: string } {
  const reason = error instanceof AccountFailure ? error.reason : undefined
  return { ok: false, message, ...(reason && { reason }) }
}

/** "after Dec 5 at 4:30 PM": the moment itself, so that a notice which is read later still tells the truth. */
export function formatResetAt(seconds: number | undefined, now = Date.now()): string | undefined {
  const moment = new Date(now + (seconds ?? 0) * 1000)
  // The first check catches undefined, 0 and NaN; the last one a moment beyond the range of Date,
  // on which format would throw a RangeError.
  if (!seconds || seconds <= 0 || Number.isNaN(moment.getTime())) return undefined
  const shown = (parts: Intl.DateTimeFormatOptions) =>
    new Intl.DateTimeFormat(localeTag(), parts).format(moment)
  return t('workspace.limits.afterDateTime', {
    date: shown({ month: 'short', day: 'numeric' }),
    time: shown({ hour: 'numeric', minute: '2-digit' }),
  })
}

/** The notice for a sync that was refused because of its size, from the words in which the core module tells it. */
export function syncFairUseSentence(error: string | null | undefined, now?: number): string | undefined {
  if (!error?.includes('storage_limit')) return undefined
  // 'Retry-After=600' gives 600, so ten minutes from now. Without a match the number is NaN,
  // formatResetAt returns undefined, and the notice without a time is used.
  const until = formatResetAt(Number(/retry-after=(\d+)/i.exec(error)?.[1]), now)
  return until ? t('workspace.limits.syncFairUseWithReset', { until }) : t('workspace.limits.syncFairUse')
}

/** What the person typed or chose; nobody needs a report of it. */
const PERSON_CAUSED = new Set([
  'cancelled',
  'code_invalid',
  'code_expired',
  'invalid_credentials',
  'password_not_set',
  'password_too_short',
  'password_weak',
  'email_invalid',
  'too_many_attempts',
  'bad_request',
  'rate_limited',
])

/** Whether a step of signing in failed through a fault of ours. */
export function reportableSignIn(error: unknown): boolean {
  if (!(error instanceof AccountFailure)) return true
  const { status, code, reason = '' } = error
  // Comes before the status, or cancelled, which arrives with status 0, would be taken for a fault
  // of ours.
  if (PERSON_CAUSED.has(code) || PERSON_CAUSED.has(reason)) return false
  // Below 400 lies the status 0 of offline and timeout, which is reported like a 5xx; a 404 isn't.
  return status < 400 || status >= 500
}
