import type { Outcome } from '../dictation/deps'
import type { FailReason } from '../dictation/machine'
import type { Reporter } from './reporter'

/** The coarse reason that a failed dictation is counted under; null: it isn't counted. */
const EVENT_REASONS: Partial<Record<FailReason, string | null>> = {
  micOff: 'mic_denied',
  micAsk: 'mic_denied',
  noMic: 'mic_unavailable',
  nothingHeard: 'no_speech',
  offline: 'network',
  unavailable: 'server',
  service: 'server',
  auth: 'signed_out',
  signIn: 'signed_out',
  signedOut: 'signed_out',
  busy: 'rate_limited',
  insert: 'insert_failed',
  accessOff: 'insert_failed',
  noSelection: null,
  notEditable: null,
  tooLong: null,
  unchanged: null,
  updating: null,
}

const dictationFailReason = (reason: FailReason | undefined): string | null =>
  (reason && reason in EVENT_REASONS ? EVENT_REASONS[reason] : 'other') ?? null

/** The failures that are worth looking into, by area and in words. */
const REPORTS: Partial<Record<FailReason, [area: string, description: string]>> = {
  noMic: ['microphone', 'No microphone could be opened'],
  micOff: ['microphone', 'Microphone permission is denied'],
  micAsk: ['microphone', 'Microphone permission was not granted yet'],
  accessOff: ['insertion', 'Accessibility is off, so the text could not be typed'],
  insert: ['insertion', 'The text could not be inserted into the focused app'],
  offline: ['network', 'The dictation service could not be reached'],
  auth: ['sign_in', 'The service refused the session during a dictation'],
  signIn: ['sign_in', 'The service asked for sign-in during a dictation'],
  workspace: ['dictation', 'The workspace refused the dictation'],
  gone: ['dictation', 'The workspace or account is gone'],
  unavailable: ['dictation', 'The dictation service is unavailable'],
  busy: ['dictation', 'The dictation service is rate limiting'],
  service: ['dictation', 'The dictation service failed'],
}

/** How a dictation went, as an event and, when it failed in a way to mend, as a report. */
export function reportOutcome(reporter: Reporter, { phase, surface, reason }: Outcome): void {
  if (phase !== 'failed') {
    reporter.event({ event: `dictation_${phase}`, surface })
    return
  }
  const counted = dictationFailReason(reason)
  if (counted) reporter.event({ event: 'dictation_failed', surface, reason: counted })
  const report = reason && REPORTS[reason]
  if (report) reporter.error(report[0], reason, report[1])
}
