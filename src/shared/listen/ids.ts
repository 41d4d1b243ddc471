import { ListenLanguage } from '@ravvel/contract/listen'

// These ids come from pages and from the service, and become parts of addresses and file names.

const CHUNK_ID = /^[0-9a-f]{32}$/
const VOICE_ID = /^[a-z0-9][a-z0-9_-]{1,39}$/i

export const isChunkId = (value: unknown): value is string =>
  typeof value === 'string' && CHUNK_ID.test(value)

export const isVoiceId = (value: unknown): value is string =>
  typeof value === 'string' && VOICE_ID.test(value)

/** Blanks around it don't matter. */
export const isValidVoiceId = (value: unknown): value is string =>
  typeof value === 'string' && isVoiceId(value.trim())

/** Whether both name the sound of one piece of text, exactly as they stand. */
export const isSound = (chunkId: unknown, voice: unknown): boolean => isChunkId(chunkId) && isVoiceId(voice)

/** Whether the computer's own voice reads a language, because the service has none for it. */
export const readsOnDevice = (language: string): boolean => !ListenLanguage.safeParse(language).success
