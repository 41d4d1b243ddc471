import type { RepolishRequest, RepolishResult } from '@ravvel/contract/dictation'
import { t } from '../../shared/i18n'
import { authedFetch, isEmpty, readJson, type ServiceAccess } from './request'

/** Polishes a past dictation's recognised text again. It fails with a sentence for the screen. */
export async function repolishDictation({
  payload,
  ...access
}: ServiceAccess & { payload: RepolishRequest }): Promise<{ formatted: string; fallback: boolean }> {
  if (isEmpty(await access.auth.headers())) throw new Error(t('main.repolish.signInRequired'))
  const answer = await authedFetch(
    { timeoutMs: 20_000, ...access },
    '/v1/dictations/repolish',
    payload,
  ).catch((cause) => {
    throw new Error(t('main.repolish.offline'), { cause })
  })
  const body = answer.ok ? await readJson(answer) : null
  const { formatted, fallback } = (body ?? {}) as Partial<RepolishResult>
  if (typeof formatted !== 'string') throw new Error(t('main.repolish.failed'))
  return { formatted, fallback: fallback === true }
}
