import { AccountFailure } from '@ravvel/contract/errors'
import { type MessageKey, t } from '../../shared/i18n'
import type { Refusal } from '../../shared/records/result'
import { sentenceFor } from '../account/sentences'

const SENTENCES: Partial<Record<string, MessageKey>> = {
  owner_must_transfer: 'main.account.ownerMustTransfer',
  confirm_mismatch: 'main.account.confirmMismatch',
}

/** Runs a call to the service for a page; what the service refuses becomes one sentence. */
export async function meCall<T>(call: () => Promise<T>): Promise<T | Refusal> {
  try {
    return await call()
  } catch (error) {
    const key = error instanceof AccountFailure && error.reason ? SENTENCES[error.reason] : undefined
    return { ok: false, message: key ? t(key) : sentenceFor(error) }
  }
}
