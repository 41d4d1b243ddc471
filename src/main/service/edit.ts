/*
 * Sends a spoken instruction and the selected text to the service, and shapes the answer like that
 * of a dictation. `edit` builds the metadata, uploads the WAV and hands a success to `editText`; a
 * failure passes through `withoutQuote` before the caller sees it. `editText` makes no call, so
 * other implementations of `EditService` can use it too.
 */
import { SAMPLE_RATE } from '@ravvel/contract/speech'
import {
  type EditRequest,
  EditResult,
  MAX_EDIT_INSTRUCTION_MS,
  MAX_EDIT_SELECTION_CHARS,
} from '@ravvel/contract/voice'
import { t } from '../../shared/i18n'
import type { ServiceAccess } from './client'
import { type DictationText, SERVICE_TIMEOUT_MS, type TargetApp } from './dictation'
import { ServiceFailed } from './failure'
import { appMember, wholeMs, wordsMember } from './metadata'
import { uploadRecording } from './upload'

/** A spoken instruction that changes the selected text. */
export interface EditInput {
  requestId: string
  wavPath: string
  durationMs: number
  selection: string
  language?: string
  app?: TargetApp | null
  words: string[]
}

export interface EditService {
  /** Answers the new text with a `summary` of the change, or the old one with why it is `unchanged`. */
  edit(input: EditInput, signal?: AbortSignal): Promise<DictationText>
}

export class HttpEditService implements EditService {
  constructor(private readonly service: ServiceAccess) {}

  async edit(input: EditInput, signal?: AbortSignal): Promise<DictationText> {
    const answer = await uploadRecording(this.service, {
      path: '/v1/edits',
      metadata: () => editMetadata(input),
      file: input.wavPath,
      timeoutMs: SERVICE_TIMEOUT_MS,
      signal,
      answer: EditResult,
    }).catch((error) => {
      throw withoutQuote(error)
    })
    return editText(answer)
  }
}

/** The service's own message may quote the selection, and messages go to the log. */
function withoutQuote(error: unknown): unknown {
  // The failures in `dictationFailures` that carry no status have messages written on this side,
  // so they go on as they are.
  if (!(error instanceof ServiceFailed) || error.status === undefined) return error
  // The kind, status and reason stay, so callers can still tell the cases apart; only the message
  // is replaced, for example by "HTTP 400".
  return new ServiceFailed(error.failure, `HTTP ${error.status}`, error.status, error.reason)
}

export function editMetadata(input: EditInput): EditRequest {
  // App names and word lists are cut to fit, but a selection is refused whole. One of exactly the
  // maximum length still passes.
  if (!input.selection || input.selection.length > MAX_EDIT_SELECTION_CHARS) {
    throw new Error('the selection is empty or too long to send')
  }
  return {
    requestId: input.requestId,
    audio: {
      format: 'wav',
      sampleRateHz: SAMPLE_RATE,
      durationMs: wholeMs(input.durationMs, MAX_EDIT_INSTRUCTION_MS),
    },
    selection: input.selection,
    ...(input.language && { language: input.language }),
    ...appMember(input.app),
    ...wordsMember(input.words),
  }
}

export function editText(answer: Omit<EditResult, 'requestId' | 'timings'>): DictationText {
  return {
    formatted: answer.text,
    raw: answer.instruction,
    language: answer.language,
    ...(answer.changed
      ? { summary: changeLabel(answer.instruction) }
      : { unchanged: (answer.reason ?? t('main.edit.nothingChanged')).replace(/\.$/, '') }),
  }
}

const LABEL_CHARS = 36

/** What the bar calls a change: "make this warmer" reads "Warmer". */
function changeLabel(instruction: string): string {
  // End marks go first, or a closing "please" would not match. "Could you make it shorter please?"
  // becomes "make it shorter please", then "shorter please", then "shorter".
  const change = instruction
    .trim()
    .replace(/[.!?]+$/, '')
    .replace(/^(please|can you|could you)\s+/i, '')
    .replace(/^(make|turn)\s+(this|it|that|the text|the selection)\s+/i, '')
    .replace(/\s+please$/i, '')
  // Nothing is left when the instruction was blank or held only end marks.
  if (!change) return t('main.edit.changed')
  const label = change.charAt(0).toUpperCase() + change.slice(1)
  // The ellipsis counts towards the limit: 36 characters stay whole, while 40 become at most 35
  // and the ellipsis.
  return label.length > LABEL_CHARS ? `${label.slice(0, LABEL_CHARS - 1).trimEnd()}…` : label
}
