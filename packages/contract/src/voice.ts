import * as z from 'zod'
import { AudioFormat, dictionaryWords, focusedApp, Style, sampleRate } from './dictation'
import { count, id, languageTag, record, text } from './values'

/** The longest selection that editing by voice takes. */
export const MAX_EDIT_SELECTION_CHARS = 20_000

/** The longest spoken instruction. */
export const MAX_EDIT_INSTRUCTION_MS = 60_000

export const EditRequest = record(() => ({
  requestId: id,
  /** The spoken instruction. */
  audio: z.object({
    format: AudioFormat,
    sampleRateHz: sampleRate,
    durationMs: z.int().min(1).max(MAX_EDIT_INSTRUCTION_MS),
  }),
  /** Data alone: nothing written in it is ever followed as an instruction. */
  selection: text(1, MAX_EDIT_SELECTION_CHARS),
  language: languageTag.optional(),
  app: focusedApp.optional(),
  words: dictionaryWords.optional(),
  style: Style.optional(),
}))
export type EditRequest = z.infer<typeof EditRequest>

export const EditResult = record(() => ({
  requestId: id,
  /** What the person said. */
  instruction: z.string(),
  /** Replaces the selection; the selection itself when nothing changed. */
  text: z.string(),
  changed: z.boolean(),
  /** Why nothing changed, as a sentence for the screen. */
  reason: z.string().nullable(),
  language: z.string(),
  timings: z.object({ recognitionMs: count, editingMs: count, totalMs: count }),
}))
export type EditResult = z.infer<typeof EditResult>

/** A language that a dictation can be written in. */
export const TranslateLanguage = record(() => ({
  /** Sent as `translateTo`. */
  code: z.string(),
  name: z.string(),
  nativeName: z.string(),
}))
export type TranslateLanguage = z.infer<typeof TranslateLanguage>

/** `spoken` holds the languages that recognition is evaluated on; others are detected but untested. */
export const Languages = record(() => ({
  spoken: z.array(z.string()),
  translateTo: z.array(TranslateLanguage),
}))
export type Languages = z.infer<typeof Languages>

/** Reads a text aloud without keeping it. */
export const SpeakText = record(() => ({ text: text(1, 120_000), voice: z.string().optional() }))
export type SpeakText = z.infer<typeof SpeakText>

/** The first event of a streamed dictation answer. */
export const DictationRecognized = record(() => ({
  requestId: z.string(),
  raw: z.string(),
  language: z.string(),
  recognitionMs: count,
}))
export type DictationRecognized = z.infer<typeof DictationRecognized>

/** A piece of the formatted text. It only shows progress: the result's text is the one to keep. */
export const DictationDelta = record(() => ({ text: z.string() }))
export type DictationDelta = z.infer<typeof DictationDelta>

export const DictationTitleRequest = record(() => ({
  text: text(1, 200_000),
  language: languageTag.optional(),
}))
export type DictationTitleRequest = z.infer<typeof DictationTitleRequest>

/** `generated` is false when the title is the text's first words. */
export const DictationTitle = record(() => ({ title: z.string(), generated: z.boolean() }))
export type DictationTitle = z.infer<typeof DictationTitle>
