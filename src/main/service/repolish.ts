/*
 * One signed POST carries the request, and the answer is checked before use: the text must be a
 * string, and each flag counts as true only for a literal `true`. Missing credentials, a refusal,
 * a lost connection and a malformed answer all end in a translated sentence.
 */
import type { RepolishRequest, RepolishResult } from '@ravvel/contract/dictation'
import { AccountFailure } from '@ravvel/contract/errors'
import { t } from '../../shared/i18n'
import { isEmpty, type ServiceAccess, ServiceClient } from './client'

/** Polishes a past dictation's recognised text again. It fails with a sentence for the screen. */
export async function repolishDictation(
  service: ServiceAccess,
  json: RepolishRequest,
): Promise<{ formatted: string; fallback: boolean; ownStyle: boolean }> {
  if (isEmpty(await service.auth.headers())) throw new Error(t('main.repolish.signInRequired'))
  const answer = await new ServiceClient(service, service.auth)
    .json<Partial<RepolishResult> | null>({ method: 'POST', path: '/v1/dictations/repolish', json })
    .catch((cause) => {
      // An `AccountFailure` with a status above 0, such as 403, reads as failed; whatever else was
      // thrown reads as offline.
      const isRefused = cause instanceof AccountFailure && cause.status > 0
      throw new Error(t(isRefused ? 'main.repolish.failed' : 'main.repolish.offline'), { cause })
    })
  const { formatted, fallback, ownStyle } = answer ?? {}
  if (typeof formatted !== 'string') throw new Error(t('main.repolish.failed'))
  return { formatted, fallback: fallback === true, ownStyle: ownStyle === true }
}
