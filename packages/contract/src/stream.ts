import * as z from 'zod'
import { dictatedText, dictationFields, sampleRate } from './dictation'
import { isRecord } from './record'
import { SAMPLE_RATE } from './speech'
import { count, id, record, text } from './values'

/** "pcm16": mono, signed, little-endian, at the start message's rate. "ogg_opus": one Ogg page a frame. */
export const StreamEncoding = z.enum(['pcm16', 'ogg_opus'])
export type StreamEncoding = z.infer<typeof StreamEncoding>

/** The recognition engine that serves the session. */
export const StreamAsrMode = z.enum(['soniox', 'nova3-ws', 'stream-buffer'])
export type StreamAsrMode = z.infer<typeof StreamAsrMode>

const surrounding = text(0, 4000).optional()

/** What stands around the cursor in the focused field and window. */
export const StreamContext = record(() => ({
  beforeText: surrounding,
  afterText: surrounding,
  selectedText: surrounding,
  windowTitle: text(0, 500).optional(),
  url: text(0, 2048).optional(),
}))
export type StreamContext = z.infer<typeof StreamContext>

/** The first text frame of a turn; the audio follows without waiting for the answer. */
export const StreamStart = record(() => ({
  type: z.literal('start'),
  sessionId: id,
  encoding: StreamEncoding,
  sampleRateHz: sampleRate.default(SAMPLE_RATE),
  ...dictationFields,
  context: StreamContext.optional(),
}))
export type StreamStart = z.infer<typeof StreamStart>

export const StreamContextUpdate = record(() => ({
  type: z.literal('context_update'),
  context: StreamContext,
}))
export type StreamContextUpdate = z.infer<typeof StreamContextUpdate>

/** The audio is complete: the final text may come. */
export const StreamEnd = record(() => ({
  type: z.literal('endStream'),
  durationMs: z.number().min(0).optional(),
}))
export type StreamEnd = z.infer<typeof StreamEnd>

/** The turn is abandoned: nothing is finished, counted or logged. */
export const StreamCancel = record(() => ({ type: z.literal('cancel') }))
export type StreamCancel = z.infer<typeof StreamCancel>

export const StreamClientMessage = z.discriminatedUnion('type', [
  StreamStart,
  StreamContextUpdate,
  StreamEnd,
  StreamCancel,
])
export type StreamClientMessage = z.infer<typeof StreamClientMessage>

export const StreamReady = record(() => ({ type: z.literal('ready'), sessionId: id, asrMode: StreamAsrMode }))
export type StreamReady = z.infer<typeof StreamReady>

export const StreamAck = record(() => ({ type: z.literal('ack'), audioReceivedMs: count }))
export type StreamAck = z.infer<typeof StreamAck>

/** The transcript so far: the part that is settled, and the part that may still change. */
export const StreamPartial = record(() => ({
  type: z.literal('partial'),
  text: z.string(),
  finalText: z.string(),
  nonFinalText: z.string(),
}))
export type StreamPartial = z.infer<typeof StreamPartial>

export const StreamFinal = record(() => ({
  type: z.literal('final'),
  sessionId: id,
  ...dictatedText,
  /** Counts as `fallback` does. */
  preRewriteFallback: z.boolean().optional(),
  timings: z.object({ asrFinalizeMs: count, formattingMs: count, totalMs: count }),
}))
export type StreamFinal = z.infer<typeof StreamFinal>

/** What a final stands for whose details are missing or wrong. */
const OTHERWISE: Omit<StreamFinal, 'type' | 'sessionId' | 'raw' | 'formatted'> = {
  language: 'en',
  durationMs: 0,
  style: { kind: 'other', tone: 'neutral' },
  fallback: false,
  translatedTo: null,
  timings: { asrFinalizeMs: 0, formattingMs: 0, totalMs: 0 },
}

/** A final as the application reads it: a text that came is never lost over a detail. */
export const ReceivedFinal = record(() => {
  const { type, sessionId, raw, formatted, ...details } = StreamFinal.shape
  return {
    raw,
    formatted,
    ...lenient({ sessionId: sessionId.optional(), ...details, endedBy: z.string().optional() }, OTHERWISE),
  }
})
export type ReceivedFinal = z.infer<typeof ReceivedFinal>

/** The same fields, each with its value from `otherwise` in place of one that is missing or wrong. */
function lenient<Fields extends z.ZodRawShape>(fields: Fields, otherwise: Record<string, unknown>): Fields {
  const read = Object.entries(fields).map(([name, field]) => {
    const value = otherwise[name]
    const inner =
      field instanceof z.ZodObject && isRecord(value) ? z.object(lenient(field.shape, value)) : field
    return [name, z.catch(inner, value)]
  })
  return Object.fromEntries(read)
}

/** Ends the turn in place of a final. */
export const StreamError = record(() => ({
  type: z.literal('error'),
  code: z.string().min(1),
  message: z.string().min(1),
  reason: z.string().optional(),
}))
export type StreamError = z.infer<typeof StreamError>

export const StreamServerMessage = z.discriminatedUnion('type', [
  StreamReady,
  StreamAck,
  StreamPartial,
  StreamFinal,
  StreamError,
])
export type StreamServerMessage = z.infer<typeof StreamServerMessage>
