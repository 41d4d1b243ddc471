/*
 * Serves requests that bring everything at once: a recording to write down, a spoken instruction
 * for a selected text, or an earlier raw text to polish again. Both kinds of recording pass
 * through `recordingIn`, which checks the form and decodes the sound before the recogniser gets
 * it. Each route then takes its own way to the text and measures its times from before the upload
 * is read. The signal of the call goes along, so that work can end when the caller leaves.
 */
import {
  DictationRequest,
  DictationResult,
  RepolishRequest,
  RepolishResult,
} from '@ravvel/contract/dictation'
import { EditRequest, EditResult } from '@ravvel/contract/voice'
import type { ZodType } from 'zod'
import * as z from 'zod'
import { editedAsWished } from '../language-model/edits'
import { refuse } from '../refusal'
import { type Call, events, parsed, wantsEvents } from '../router'
import type { Service } from '../service'
import { expectSpeech, samplesOf } from '../speech/audio'
import { languageOf, phrasesOf, rawOf } from '../text/format'
import { pieceByPiece, polish, styled, styleFor } from './polish'
import { Writing } from './writing'

/** Five minutes at 48 kHz, and the form around them. */
const UPLOAD_BYTES = 32 * 1024 * 1024
/** Half an hour, the longest that a live dictation takes. */
const RECORDING_BYTES = 64 * 1024 * 1024

/** The application waits for half a minute, and the answer takes its way, too. */
const EDIT_MS = 27_000

/** For 20 seconds where a past dictation is polished again. */
const POLISH_MS = 18_000

/** Recordings that come whole: dictations, instructions for an edit, and what was recorded of a live one. */
export function uploads(service: Service): void {
  const { now, route, recogniser } = service

  route('POST /v1/dictations', { auth: 'device', answer: DictationResult }, async (call) => {
    const started = now()
    const { metadata, samples } = await recordingIn(service, call, DictationRequest)
    const phrases = await recogniser.understand(samples, metadata, call.signal)
    const recognised = now()
    const { durationMs } = metadata.audio
    const writing = new Writing(service, call.caller, metadata)
    // The writing is not given the signal, so a caller who leaves has to stop it through this
    // listener.
    call.signal.addEventListener('abort', () => writing.stop())
    const text: DictationResult = {
      requestId: metadata.requestId,
      ...(await writing.finish(phrases, durationMs)),
      durationMs,
      timings: {
        recognitionMs: recognised - started,
        formattingMs: now() - recognised,
        totalMs: now() - started,
      },
    }
    if (!wantsEvents(call)) return text
    // The text is complete before the events begin, so a failure until then is an ordinary
    // refusal. The deltas only replay the finished text in pieces.
    return events(async (send) => {
      const { requestId, raw, language, timings } = text
      send('recognized', { requestId, raw, language, recognitionMs: timings.recognitionMs })
      for (const piece of pieceByPiece(text.formatted)) send('delta', { text: piece })
      send('result', DictationResult.parse(text))
    })
  })

  route(
    'POST /v1/dictations/repolish',
    { auth: 'device', body: RepolishRequest, answer: RepolishResult },
    async ({ body, caller, signal }) => {
      // No sound is needed: phrases are rebuilt from the raw text and formatted by rule. `styled`
      // then asks the language model only if the person's wishes call for one.
      const text = polish(service, caller, phrasesOf(body.raw, body.language), body)
      const patience = { withinMs: POLISH_MS, signal }
      const { formatted, fallback, ownStyle } = await styled(service, caller, text, patience)
      return { formatted, fallback, ownStyle, style: styleFor(body) }
    },
  )

  route('POST /v1/edits', { auth: 'device', answer: EditResult }, async (call) => {
    const started = now()
    const { metadata, samples } = await recordingIn(service, call, EditRequest)
    const phrases = await recogniser.understand(samples, metadata, call.signal)
    const instruction = rawOf(phrases)
    // An edit without an instruction is refused before the language model is asked.
    if (!instruction) refuse('no_speech', 'No words could be understood')
    const recognised = now()
    // The model gets what is left of the time: after 4000 ms of upload and recognition, 23,000
    // remain.
    const { text, reason } = await editedAsWished(service.languageModel, metadata.selection, instruction, {
      withinMs: EDIT_MS - (recognised - started),
      signal: call.signal,
    })
    // A reason says why the text was left alone, so `changed` is true exactly when there is none.
    return {
      requestId: metadata.requestId,
      instruction,
      text,
      changed: reason === null,
      reason,
      language: metadata.language ?? languageOf(phrases),
      timings: {
        recognitionMs: recognised - started,
        editingMs: now() - recognised,
        totalMs: now() - started,
      },
    }
  })

  // The answer is honest: this service keeps no recordings.
  route('PUT /v1/dictations/:id/raw-audio', { answer: Logged }, async ({ bytes }) => {
    // The body is read up to the limit and then dropped.
    await bytes(RECORDING_BYTES)
    return { logged: false }
  })
}

/**
 * Declared below its use, which works because `uploads` runs only after the module has loaded.
 */
const Logged = z.object({ logged: z.boolean() })

/** The metadata and the sound of an upload, which holds some speech. */
async function recordingIn<T extends { language?: string }>(
  { recogniser }: Service,
  { form }: Pick<Call, 'form'>,
  schema: ZodType<T>,
): Promise<{ metadata: T; samples: Buffer }> {
  // As an example, five minutes of 16-bit mono at 48 kHz are 48,000 × 2 × 300 = 28,800,000 bytes,
  // which leaves room for the form under 33,554,432.
  const parts = await form(UPLOAD_BYTES)
  const [facts, audio] = [parts.get('metadata'), parts.get('audio')]
  if (typeof facts !== 'string') return refuse('bad_request', 'metadata: Missing')
  if (!(audio instanceof Blob)) return refuse('bad_request', 'audio: Missing')
  // The metadata is checked before the sound is decoded, so a malformed request costs no decoding.
  const metadata = parsed(schema, facts)
  recogniser.expect(metadata)
  const samples = await samplesOf(await audio.bytes())
  // Stops a recording without speech here, before the caller passes it to the recogniser.
  expectSpeech(samples)
  return { metadata, samples }
}
