import * as z from 'zod'
import { Platform } from './account'
import { AudioFormat } from './dictation'
import { StyleCategory, Tone } from './styles'
import { count, id, isoTime, record, text, time } from './values'

/** The switch "Help improve Ravvel" as the service holds it. */
export const DataSharing = record(() => ({
  helpImprove: z.boolean(),
  /** Null when the person never changed it. */
  changedAt: time.nullable(),
  /** Workspaces whose owner turned sharing off for everyone. */
  offInWorkspaces: z.array(id),
  /** The service logs the person's dictations now. */
  collecting: z.boolean(),
  /** False as soon as a deletion is asked for. */
  hasCollected: z.boolean(),
}))
export type DataSharing = z.infer<typeof DataSharing>

export const DataSharingUpdate = record(() => ({
  helpImprove: z.boolean().optional(),
  /** Deletes everything collected so far, with the switch on or off. */
  deleteCollected: z.literal(true).optional(),
}))
export type DataSharingUpdate = z.infer<typeof DataSharingUpdate>

export const DataSharingUpdated = DataSharing.extend({ deletionQueued: z.boolean() })
export type DataSharingUpdated = z.infer<typeof DataSharingUpdated>

/** How a kept text was read: from the field itself, or from the application's own editor. */
const keptTextSource = z.enum(['field', 'app_editor'])

/** What became of a dictation's text after it was inserted. */
export const KeptTextReport = record(() => ({
  finalText: text(0, 20_000),
  /** From the insertion to the reading, a day at most. */
  afterMs: z.int().min(0).max(86_400_000),
  source: keptTextSource,
}))
export type KeptTextReport = z.infer<typeof KeptTextReport>

export const KeptTextResult = record(() => ({ logged: z.boolean() }))
export type KeptTextResult = z.infer<typeof KeptTextResult>

export const TrainingLogLevel = z.enum(['off', 'training', 'training+profile'])
export type TrainingLogLevel = z.infer<typeof TrainingLogLevel>

/** A change of a field's meaning gives the record a new version. */
export const TRAINING_SCHEMA = 'ravvel-train-1'

/** One dictation in the training log. It never names an application, a window or a dictionary word. */
export const TrainingRecord = record(() => ({
  schema: z.literal(TRAINING_SCHEMA),
  dictationId: id,
  kind: z.enum(['one-shot', 'session']),
  startedAt: isoTime,
  endedAt: isoTime,
  device: Platform,
  appCategory: StyleCategory,
  tone: Tone,
  /** Null when the language was detected. */
  languageAsked: z.string().nullable(),
  language: z.string(),
  translateTo: z.string().nullable(),
  audio: z.object({
    format: AudioFormat,
    sampleRateHz: z.int(),
    durationMs: count,
    /** Empty when the audio was not sampled. */
    files: z.array(z.string()),
    segments: z.array(z.object({ index: count, durationMs: count, overlapMs: count, text: z.string() })),
  }),
  raw: z.string(),
  formatted: z.string(),
  fallback: z.boolean(),
  /** How many were sent. */
  dictionaryWords: count,
  models: z.object({
    recognition: z.string(),
    formatting: z.string(),
    /** A hash of the prompt's text. */
    prompt: z.string(),
    service: z.string(),
    /** Why a backup model answered. */
    formattingFallback: text(0, 60).optional(),
  }),
  timings: z.object({
    recognitionMs: count,
    formattingMs: count,
    totalMs: count,
    firstTextMs: count.optional(),
  }),
}))
export type TrainingRecord = z.infer<typeof TrainingRecord>

/** A later edit of the inserted text. */
export const TrainingEdit = record(() => ({
  schema: z.literal(TRAINING_SCHEMA),
  dictationId: id,
  at: isoTime,
  finalText: z.string(),
  afterMs: count,
  source: keptTextSource,
}))
export type TrainingEdit = z.infer<typeof TrainingEdit>
