import * as z from 'zod'
import { StyleCategory, Tone } from './styles'
import { count, id, isoTime, languageTag, record, text } from './values'

/** The longest recording that one dictation may carry. */
export const MAX_DICTATION_MS = 300_000

/** "wav" is 16-bit PCM, "m4a" is AAC in an MPEG-4 container. */
export const AudioFormat = z.enum(['wav', 'm4a'])
export type AudioFormat = z.infer<typeof AudioFormat>

export const Environment = z.enum(['development', 'staging', 'production'])
export type Environment = z.infer<typeof Environment>

/** The kind of application a text lands in, and how it should sound there. */
export const Style = record(() => ({ kind: StyleCategory, tone: Tone }))
export type Style = z.infer<typeof Style>

export const sampleRate = z.int().min(8000).max(48_000)

/** The application that the person types into. */
export const focusedApp = record(() => ({ name: text(1, 200), bundleId: text(0, 255).optional() }))

/** The person's dictionary: words in their right spelling. */
export const dictionaryWords = z.array(text(1, 100)).max(2000)

/** What every route says about a dictation, however its audio travels. */
export const dictationFields = {
  /** Absent: the service detects it. */
  language: languageTag.optional(),
  /** The device's preferred language; it decides the Chinese script when the person chose no language. */
  locale: languageTag.optional(),
  app: focusedApp.optional(),
  words: dictionaryWords.optional(),
  /** Absent: the service picks one from `app`. */
  style: Style.optional(),
  /** Write what was said in this language instead. */
  translateTo: languageTag.optional(),
  /** Never keep this dictation for training, whatever the person's switch says. */
  noLog: z.boolean().optional(),
}

export const DictationRequest = record(() => ({
  requestId: id,
  audio: z.object({
    format: AudioFormat,
    sampleRateHz: sampleRate,
    durationMs: z.int().min(1).max(MAX_DICTATION_MS),
  }),
  ...dictationFields,
}))
export type DictationRequest = z.infer<typeof DictationRequest>

/** What every route answers about a dictation's text. */
export const dictatedText = {
  /** What was said, as recognised. */
  raw: z.string(),
  /** What is inserted: plain text, paragraphs apart by an empty line, list items led by "• ", "- [ ] " or "1. ". */
  formatted: z.string(),
  language: languageTag,
  durationMs: count,
  style: Style,
  /** The person's own style shaped the text: leave its tone and formatting alone. */
  ownStyle: z.boolean().optional(),
  /** Formatting failed: `formatted` is `raw`, lightly tidied. */
  fallback: z.boolean(),
  /** The language of a translation that was asked for; null when the text could not be translated. */
  translatedTo: z.string().nullish(),
}
export type DictatedText = z.infer<z.ZodObject<typeof dictatedText>>

export const DictationResult = record(() => ({
  requestId: id,
  ...dictatedText,
  timings: z.object({ recognitionMs: count, formattingMs: count, totalMs: count }),
}))
export type DictationResult = z.infer<typeof DictationResult>

/** Polishes the recognised text of a past dictation again. */
export const RepolishRequest = record(() => ({
  raw: text(1, 100_000),
  language: languageTag,
  app: focusedApp.optional(),
  words: dictionaryWords.optional(),
  style: Style.optional(),
}))
export type RepolishRequest = z.infer<typeof RepolishRequest>

const { formatted, fallback, style, ownStyle } = dictatedText
export const RepolishResult = record(() => ({ formatted, fallback, style, ownStyle }))
export type RepolishResult = z.infer<typeof RepolishResult>

/** The service's description of itself. */
export const ServiceHealth = record(() => ({
  ok: z.literal(true),
  service: z.literal('ravvel-api'),
  environment: Environment,
  version: z.string().min(1),
  time: isoTime,
}))
export type ServiceHealth = z.infer<typeof ServiceHealth>
