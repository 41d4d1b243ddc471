/*
 * Turns any error into one sentence in the person's language. The checks run from special to
 * general: foreign errors, a missing device voice, the service's own English message where its
 * reason is listed, then the tables by reason and by code, with a generic sentence last.
 */
import { AccountFailure } from '@ravvel/contract/errors'
import { getLocale, type MessageKey, t } from '../../shared/i18n'
import { formatResetAt } from '../account/sentences'
import { NoDeviceVoice } from './device-chunks'

const BY_REASON: Partial<Record<string, MessageKey>> = {
  sign_in_required: 'listen.error.signInRequired',
  url_scheme: 'listen.error.urlBlocked',
  url_blocked: 'listen.error.urlBlocked',
  fetch_failed: 'listen.error.fetchFailed',
  too_large: 'listen.error.tooLarge',
  not_readable: 'listen.error.notReadable',
  no_text: 'listen.error.noText',
  language: 'listen.error.language',
  listen_limit: 'listen.error.listenLimit',
}

const BY_CODE: Partial<Record<string, MessageKey>> = {
  rate_limited: 'listen.error.rateLimited',
  offline: 'listen.error.offline',
}

/** A refusal of the service in the person's words. */
function listenSentence(reason = '', code = '', retryAfter?: number): string {
  // Kept out of the table because its sentence can name a time; without one, the plain sentence is
  // used.
  if (reason === 'storage_limit') {
    const until = formatResetAt(retryAfter)
    return until ? t('listen.error.storageLimitUntil', { until }) : t('listen.error.storageLimit')
  }
  // The reason wins over the code: `fetch_failed` with the code `offline` gives the sentence for
  // `fetch_failed`.
  return t(BY_REASON[reason] ?? BY_CODE[code] ?? 'listen.error.generic')
}

/** Only the service knows why a page or file can't be read, so that its own message says more to those who read English. */
export function sentenceOf(error: unknown, toldByService: readonly string[] = ['not_readable']): string {
  if (!(error instanceof AccountFailure)) return t('listen.error.generic')
  if (error instanceof NoDeviceVoice)
    return getLocale() === 'en' ? error.message : t('main.listen.noDeviceVoice')
  const { reason = '', code, message, retryAfter } = error
  const isTold = toldByService.includes(reason)
  if (isTold && message && getLocale() === 'en') return message
  // A listed reason without a sentence of its own reads as `not_readable`. For a file refused with
  // `drm`, a Spanish reader gets that sentence instead of the generic one.
  return listenSentence(isTold && !BY_REASON[reason] ? 'not_readable' : reason, code, retryAfter)
}

const TOLD_OF_FILES = ['drm', 'not_readable', 'no_text', 'too_large', 'language']

export const fileSentenceOf = (error: unknown): string => sentenceOf(error, TOLD_OF_FILES)
