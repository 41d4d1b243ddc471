import * as z from 'zod'
import { AudioFormat, DictationResult, dictationFields, sampleRate } from './dictation'
import { count, id, isoTime, record } from './values'

/** The most audio that one session takes: 30 minutes. */
export const MAX_SESSION_MS = 1_800_000

/** Why a session ended before the person stopped. */
export const SessionEndedBy = z.enum(['session_limit', 'idle'])
export type SessionEndedBy = z.infer<typeof SessionEndedBy>

/** "closed": ended by its cap or by idleness; a finish still answers what was said until then. */
export const SessionState = z.enum(['open', 'finishing', 'closed', 'done', 'cancelled'])
export type SessionState = z.infer<typeof SessionState>

export const CreateDictationSession = record(() => ({
  /** Made by the application, so that a retried create opens the same session. */
  sessionId: id,
  /** Every segment is in this format. */
  audio: z.object({ format: AudioFormat, sampleRateHz: sampleRate }),
  ...dictationFields,
}))
export type CreateDictationSession = z.infer<typeof CreateDictationSession>

const segmentIndexes = z.array(count)

/** What the service has made of the segments that it received. */
export const SessionProgress = record(() => ({
  recognized: segmentIndexes,
  pending: segmentIndexes,
  /** Recognition failed: send these again. */
  failed: segmentIndexes,
  /** So many segments from the start are formatted already. */
  settled: count,
}))
export type SessionProgress = z.infer<typeof SessionProgress>

export const DictationSession = record(() => ({
  sessionId: id,
  state: SessionState,
  received: segmentIndexes,
  /** Overlaps are not counted twice. */
  receivedMs: count,
  remainingMs: count,
  /** When the session closes unless another segment arrives. */
  expiresAt: isoTime,
  endedBy: SessionEndedBy.optional(),
  progress: SessionProgress.optional(),
}))
export type DictationSession = z.infer<typeof DictationSession>

export const SegmentReceived = record(() => ({
  sessionId: id,
  index: count,
  /** False for a retry of a segment that had arrived before. */
  isNew: z.boolean(),
  receivedMs: count,
  remainingMs: count,
  /** Without the segment just sent, which is not recognised yet. */
  progress: SessionProgress.optional(),
}))
export type SegmentReceived = z.infer<typeof SegmentReceived>

/** The text is made of the segments 0 to `segments` - 1. */
export const FinishDictationSession = record(() => ({ segments: z.int().min(1).max(400) }))
export type FinishDictationSession = z.infer<typeof FinishDictationSession>

/** The answer to the finish; its times count from the finish call. */
export const DictationSessionResult = DictationResult.extend({
  sessionId: id,
  segments: z.int().min(1),
  endedBy: SessionEndedBy.optional(),
  timings: z.object({
    recognitionMs: count,
    formattingMs: count,
    totalMs: count,
    /** Only in streamed answers. */
    firstTextMs: count.optional(),
  }),
})
export type DictationSessionResult = z.infer<typeof DictationSessionResult>
