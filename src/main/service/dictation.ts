import {
  type DictatedText,
  type DictationRequest,
  DictationResult,
  MAX_DICTATION_MS,
  type Style,
} from '@ravvel/contract/dictation'
import type { Whole } from '@ravvel/contract/record'
import { SAMPLE_RATE } from '@ravvel/contract/speech'
import type { ServiceAccess } from './client'
import { appMember, wholeMs, wordsMember } from './metadata'
import { countTraffic } from './traffic'
import { uploadRecording } from './upload'

/** The application that is typed into. */
export interface TargetApp {
  name: string
  bundleId?: string
}

/** A whole recording, sent in one upload. */
export interface DictationInput {
  requestId: string
  /** 16 kHz mono WAV. */
  wavPath: string
  /** The same recording as AAC; sent in place of the WAV when given. */
  m4aPath?: string
  durationMs: number
  /** Absent: the service detects the language. */
  language?: string
  /** What the device is set to. */
  locale?: string
  app?: TargetApp | null
  words?: string[]
  style?: Style | null
  translateTo?: string
  noLog?: boolean
}

/** What every route to the service answers; `translatedTo` is set only when a translation was asked for. */
export interface DictationText extends Partial<Omit<DictatedText, 'style' | 'durationMs'>> {
  formatted: string
  raw: string
  styleKind?: string
  /** Why the service ended the dictation before the person stopped. */
  endedBy?: string
  /** The person has saved its end, and no full stop is missing there. */
  endsSaved?: true
  /** Edits only: what the bar says was done, or why nothing was. */
  summary?: string
  unchanged?: string
}

export interface DictationService {
  dictate(input: DictationInput, signal?: AbortSignal): Promise<DictationText>
}

/** The usual wait for a call that carries a dictation. */
export const SERVICE_TIMEOUT_MS = 30_000

/** Longer recordings are recognised in pieces, which takes the service longer. */
const PIECEWISE_FROM_MS = 90_000

export function timeoutFor(durationMs: number, base = SERVICE_TIMEOUT_MS): number {
  return durationMs > PIECEWISE_FROM_MS ? Math.max(base, Math.round(20_000 + 0.3 * durationMs)) : base
}

export class HttpDictationService implements DictationService {
  constructor(
    private readonly service: ServiceAccess,
    private readonly timeoutMs = SERVICE_TIMEOUT_MS,
  ) {}

  async dictate(input: DictationInput, signal?: AbortSignal): Promise<DictationText> {
    const answer = await uploadRecording(this.service, {
      path: '/v1/dictations',
      metadata: () => metadataFor({ ...input, noLog: input.noLog || this.service.auth.noLog() }),
      file: input.m4aPath ?? input.wavPath,
      timeoutMs: timeoutFor(input.durationMs, this.timeoutMs),
      signal,
      answer: DictationResult,
      onSend: countTraffic,
    })
    return dictationText(answer, Boolean(input.translateTo))
  }
}

/** The text of an answer, whichever route brought it. */
export function dictationText(
  answer: DictatedText & { preRewriteFallback?: boolean; endedBy?: string },
  isTranslation: boolean,
): Whole<Omit<DictationText, 'summary' | 'unchanged' | 'endsSaved'>> {
  return {
    formatted: answer.formatted,
    raw: answer.raw,
    language: answer.language,
    styleKind: answer.style.kind,
    ownStyle: answer.ownStyle || undefined,
    fallback: answer.fallback || answer.preRewriteFallback || undefined,
    translatedTo: isTranslation ? (answer.translatedTo ?? null) : undefined,
    endedBy: answer.endedBy,
  }
}

export function metadataFor(input: DictationInput): DictationRequest {
  return {
    requestId: input.requestId,
    audio: {
      format: input.m4aPath ? 'm4a' : 'wav',
      sampleRateHz: SAMPLE_RATE,
      durationMs: wholeMs(input.durationMs, MAX_DICTATION_MS),
    },
    ...(input.language && { language: input.language }),
    ...(input.locale && { locale: input.locale }),
    ...appMember(input.app),
    ...wordsMember(input.words),
    ...(input.style && { style: input.style }),
    ...(input.translateTo && { translateTo: input.translateTo }),
    ...(input.noLog && { noLog: true }),
  }
}
