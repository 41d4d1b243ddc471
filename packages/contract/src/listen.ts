import * as z from 'zod'
import { count, id, record, text } from './values'

/**
 * The most characters that one item's row holds, so that a synced row stays under 256 KB. A longer text isn't
 * refused: the service keeps it as a book, read a section at a time.
 */
export const LISTEN_MAX_CHARS = 120_000

/** The most characters that one paste carries, about two million words. */
export const LISTEN_MAX_PASTE_CHARS = 10_000_000

export const LISTEN_FAVICON_URL_MAX_CHARS = 2048

/** Names an uploaded file, percent-encoded. */
export const FILE_NAME_HEADER = 'X-File-Name'

/** Tells the service which ways of making audio a client handles. */
export const LISTEN_ENGINES_HEADER = 'X-Listen-Engines'

export const ListenKind = z.enum(['article', 'pdf', 'text', 'note', 'book', 'document'])
export type ListenKind = z.infer<typeof ListenKind>

/** The languages of the service's own voices; "zh-Hant" is read as Taiwan Mandarin. */
export const ListenLanguage = z.enum([
  'en',
  'es',
  'de',
  'fr',
  'pt',
  'it',
  'nl',
  'pl',
  'ja',
  'ko',
  'zh-Hans',
  'zh-Hant',
])
export type ListenLanguage = z.infer<typeof ListenLanguage>

/** The language of a text: a `ListenLanguage`, or any other tag, which one of the computer's voices may read. */
export const TextLanguage = z.string().regex(/^[a-z]{2,3}(-[A-Za-z0-9]{2,8})*$/)
export type TextLanguage = z.infer<typeof TextLanguage>

/** Who makes an item's audio: the service (also when absent), or the application with the system's voices. */
export const ListenEngine = z.enum(['cloud', 'device'])
export type ListenEngine = z.infer<typeof ListenEngine>

export const ListenVoiceCategory = z.enum([
  'featured',
  'warm',
  'crisp',
  'deep',
  'storytelling',
  'international',
])
export type ListenVoiceCategory = z.infer<typeof ListenVoiceCategory>

/** The file formats that Listen reads; "image" stands for photos of pages. */
export const ListenFileFormat = z.enum([
  'epub',
  'mobi',
  'azw3',
  'docx',
  'odt',
  'rtf',
  'txt',
  'md',
  'html',
  'pdf',
  'image',
])
export type ListenFileFormat = z.infer<typeof ListenFileFormat>

export const ListenEmailKind = z.enum(['newsletter', 'confirmation', 'email'])
export type ListenEmailKind = z.infer<typeof ListenEmailKind>

/** Why Listen refuses something, carried as the `reason` of an error body. */
export const ListenFailureReason = z.enum([
  'drm',
  'sign_in_required',
  'url_scheme',
  'url_blocked',
  'fetch_failed',
  'too_large',
  'not_readable',
  'no_text',
  'language',
])
export type ListenFailureReason = z.infer<typeof ListenFailureReason>

/** What a row says a file is. */
export const LISTEN_FORMAT_LABEL: Readonly<Record<ListenFileFormat, string>> = {
  epub: 'EPUB',
  mobi: 'Kindle book',
  azw3: 'Kindle book',
  docx: 'Word document',
  odt: 'OpenDocument',
  rtf: 'RTF document',
  txt: 'Text file',
  md: 'Markdown',
  html: 'Web page',
  pdf: 'PDF',
  image: 'Scanned pages',
}

/** Ebooks are shelved with their covers; every other file is a document. */
export function isEbookFormat(format: ListenFileFormat): boolean {
  return format === 'epub' || format === 'mobi' || format === 'azw3'
}

const voice = z
  .string()
  .regex(/^[a-z]{2,20}$/)
  .optional()

export const AddListenItem = z.discriminatedUnion('source', [
  z.object({ source: z.literal('link'), url: text(1, 2048), voice }),
  z.object({
    source: z.literal('text'),
    text: z
      .string()
      .min(1)
      .max(LISTEN_MAX_PASTE_CHARS, 'Pasted text over 10 million characters; add it as a file instead'),
    title: text(0, 200).optional(),
    voice,
  }),
  z.object({ source: z.literal('note'), noteId: id, voice }),
])
export type AddListenItem = z.infer<typeof AddListenItem>

/** Made from what is spoken: the same text gives the same id everywhere. */
const chunkId = z.string().regex(/^[0-9a-f]{32}$/)

/** A piece of an item's text that is spoken in one go; `start` and `end` are offsets into the whole text. */
export const ListenChunk = record(() => ({
  id: chunkId,
  index: count,
  start: count,
  end: count,
  words: count,
  /** An estimate at normal speed; the audio has the real length. */
  seconds: z.number().min(0),
  language: TextLanguage,
}))
export type ListenChunk = z.infer<typeof ListenChunk>

/** The answer to an added item: the row to store. */
export const ListenDraft = record(() => ({
  title: z.string(),
  kind: ListenKind,
  /** What the row shows: a host, a file name, "Pasted text". */
  source: z.string(),
  /** What the item stores as its source; `listenSourceOf` reads it. */
  sourceUrl: z.string().nullable(),
  text: z.string(),
  words: count,
  minutes: z.number().min(0),
  language: TextLanguage,
  /** With "device", `voice` is empty and the application picks one of the system's. */
  engine: ListenEngine.optional(),
  voice: z.string(),
  chunks: z.array(ListenChunk),
  /** Shown through the service, never loaded from the site itself. */
  faviconUrl: text(0, LISTEN_FAVICON_URL_MAX_CHARS).nullish(),
}))
export type ListenDraft = z.infer<typeof ListenDraft>

export const ChunkText = record(() => ({
  text: text(1, LISTEN_MAX_CHARS),
  /** Where `text` starts in the item's whole text; the answer's offsets include it. */
  offset: count.optional(),
}))
export type ChunkText = z.infer<typeof ChunkText>

export const ListenChunks = record(() => ({
  chunks: z.array(ListenChunk),
  language: TextLanguage,
  engine: ListenEngine.optional(),
}))
export type ListenChunks = z.infer<typeof ListenChunks>

const pageContent = text(0, LISTEN_MAX_PASTE_CHARS).optional()

/** A page that a client has read itself. */
export const ListenPageCapture = record(() => ({
  url: text(1, 2048),
  title: text(0, 300).optional(),
  html: pageContent,
  text: pageContent,
}))
export type ListenPageCapture = z.infer<typeof ListenPageCapture>

export const ListenVoice = record(() => ({
  id: z.string(),
  name: z.string(),
  language: ListenLanguage,
  model: z.string(),
  /** Measured at normal speed. */
  wordsPerMinute: z.number().positive(),
  /** A region code: "US", "UK", "TW" and others. */
  accent: z.string().optional(),
  gender: z.enum(['female', 'male']).optional(),
  tone: z.string().optional(),
  /** A `ListenVoiceCategory`; free text, so that a category added later doesn't break this client. */
  category: z.string().optional(),
  featured: z.boolean().optional(),
  avatarUrl: z.string().optional(),
  avatarSmallUrl: z.string().optional(),
}))
export type ListenVoice = z.infer<typeof ListenVoice>

export const ListenVoices = record(() => ({
  voices: z.array(ListenVoice),
  /** The default voice of each language. */
  defaults: z.object({ en: z.string(), es: z.string() }).catchall(z.string()),
}))
export type ListenVoices = z.infer<typeof ListenVoices>

/** When a word is heard, and where it stands in the chunk's text. */
export const ListenWordTiming = record(() => ({
  w: z.string(),
  /** Start and end in the audio, in milliseconds at normal speed. */
  s: count,
  e: count,
  /** Start and end in the text. */
  cs: count,
  ce: count,
}))
export type ListenWordTiming = z.infer<typeof ListenWordTiming>

export const ListenChunkTimings = record(() => ({
  chunkId,
  voice: z.string(),
  durationMs: count,
  /** Recognised back from the audio, or spread over its length. */
  source: z.enum(['asr', 'estimated']),
  words: z.array(ListenWordTiming),
}))
export type ListenChunkTimings = z.infer<typeof ListenChunkTimings>

const FORMER_SCHEME = 'tovik:'

/** A stored source in today's form. */
export function currentListenSource(stored: string): string {
  return stored.startsWith(FORMER_SCHEME) ? `ravvel:${stored.slice(FORMER_SCHEME.length)}` : stored
}

/** The stored book that a source in today's form names. */
export function listenBookOf(
  stored: string | null | undefined,
): { format: ListenFileFormat; id: string } | null {
  const [, name, book] = /^ravvel:book\/([a-z0-9]+)\/([0-9a-f-]{36})$/.exec(stored ?? '') ?? []
  const format = ListenFileFormat.safeParse(name)
  return format.success && book ? { format: format.data, id: book } : null
}

/** What an item is, and the label of its source, from the source that it stores. */
export function listenSourceOf(stored: string | null | undefined): { kind: ListenKind; source: string } {
  if (!stored) return { kind: 'text', source: 'Pasted text' }
  const source = currentListenSource(stored)
  const book = listenBookOf(source)
  if (book) return { kind: kindOfFile(book.format), source: LISTEN_FORMAT_LABEL[book.format] }
  if (source.startsWith('ravvel:pdf/')) return { kind: 'pdf', source: 'PDF' }
  if (source.startsWith('ravvel:note/voice/')) return { kind: 'note', source: 'Voice note' }
  if (source.startsWith('ravvel:note/')) return { kind: 'note', source: 'Meeting note' }
  const link = parseUrl(source)
  if (link?.pathname.toLowerCase().endsWith('.pdf')) return { kind: 'pdf', source: 'PDF' }
  // "example.com:8080/page" parses as a link without a host; the value itself is then the better label.
  return { kind: 'article', source: link?.hostname.replace(/^www\./, '') || source }
}

function kindOfFile(format: ListenFileFormat): ListenKind {
  if (isEbookFormat(format)) return 'book'
  return format === 'pdf' ? 'pdf' : 'document'
}

function parseUrl(value: string): URL | null {
  try {
    return new URL(value)
  } catch {
    return null
  }
}
