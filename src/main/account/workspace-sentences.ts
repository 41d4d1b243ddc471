/*
 * Turns a failed account or workspace call into a translated sentence for the person. A refusal is
 * looked up by its reason first, then by the pairs that also need the code or the operation, and
 * the rest goes to `sentenceFor`. Reads take the same path, except that faults on the service's
 * side get the caller's fallback.
 */
import { AccountFailure } from '@ravvel/contract/errors'
import { type MessageKey, t } from '../../shared/i18n'
import { sentenceFor } from './sentences'

/**
 * The four ways in which an invitation can end share one sentence.
 */
const BY_REASON = new Map<string | undefined, MessageKey>([
  ['confirm_mismatch', 'workspace.error.confirmMismatch'],
  ['owner_must_transfer', 'workspace.error.ownerMustTransfer'],
  ['account_deleting', 'workspace.error.accountDeleting'],
  ['last_workspace', 'workspace.error.lastWorkspace'],
  ['role', 'workspace.error.roleRequired'],
  ['domain_mismatch', 'workspace.error.domainMismatch'],
  ['email_unproven', 'workspace.error.emailUnproven'],
  ['already_member', 'workspace.error.alreadyMember'],
  ['email_mismatch', 'workspace.error.emailMismatch'],
  ['invitation_expired', 'workspace.error.invitationEnded'],
  ['invitation_cancelled', 'workspace.error.invitationEnded'],
  ['invitation_used', 'workspace.error.invitationEnded'],
  ['invitation_declined', 'workspace.error.invitationEnded'],
])

/** Why a change of a workspace was refused, in one sentence. */
export function wsSentence(error: unknown, op?: string): string {
  if (!(error instanceof AccountFailure)) return sentenceFor(error)
  const { code, reason } = error
  // A failure without a reason finds nothing here and goes on to the checks below.
  const key = BY_REASON.get(reason)
  if (key) return t(key)
  // With another code it is about somebody else.
  if (reason === 'not_member' && code === 'forbidden') return t('workspace.error.notMember')
  const sentTooOften = op === 'resend' && code === 'rate_limited'
  return sentTooOften ? t('workspace.error.resendLimit') : sentenceFor(error)
}

/** Why something could not be read; a fault of ours is told as `fallback`. */
export function readSentence(error: unknown, fallback: string): string {
  // `status` may be read only once the error is known to be an `AccountFailure`. A 503 gives the
  // fallback, a 403 goes on to `wsSentence`.
  const isOurFault = !(error instanceof AccountFailure) || error.status >= 500
  return isOurFault ? fallback : wsSentence(error)
}

export const workspaceLoadError = (): string => t('workspace.load.error')
