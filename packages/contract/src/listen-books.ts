import * as z from 'zod'
import {
  LISTEN_MAX_CHARS,
  ListenChunk,
  ListenDraft,
  ListenEngine,
  ListenFileFormat,
  TextLanguage,
} from './listen'
import { count, id, record, text, time, trimmed } from './values'

/** Offsets into the whole text; `end` is exclusive. */
const span = { start: count, end: count }

export const ListenBookChapter = record(() => ({ title: z.string(), ...span, depth: z.int().min(0).max(2) }))
export type ListenBookChapter = z.infer<typeof ListenBookChapter>

/** A stored book without its text, which is read a section at a time. */
export const ListenBook = record(() => ({
  id,
  title: z.string(),
  author: z.string(),
  format: ListenFileFormat,
  language: TextLanguage,
  chars: count,
  words: count,
  minutes: z.number().min(0),
  cover: z.boolean(),
  chapters: z.array(ListenBookChapter),
  sections: z.array(z.object(span)),
  /** Still being read: ask again for more sections. Those that are here never move. */
  processing: z.boolean().optional(),
  fileName: z.string(),
  createdAt: time,
}))
export type ListenBook = z.infer<typeof ListenBook>

export const ListenFileDraft = ListenDraft.extend({ book: ListenBook })
export type ListenFileDraft = z.infer<typeof ListenFileDraft>

export const ListenBookSection = record(() => ({
  index: count,
  ...span,
  text: z.string(),
  chunks: z.array(ListenChunk),
  language: TextLanguage,
  engine: ListenEngine.optional(),
}))
export type ListenBookSection = z.infer<typeof ListenBookSection>

export const ListenBookSearch = record(() => ({
  hits: z.array(
    z.object({
      ...span,
      snippet: z.string(),
      /** Where the hit starts inside the snippet. */
      at: count,
      chapter: z.string(),
    }),
  ),
  more: z.boolean(),
}))
export type ListenBookSearch = z.infer<typeof ListenBookSearch>

const fileName = text(0, 400)

/** No larger file is read. */
export const LISTEN_MAX_FILE_MB = 400

/** Starts sending a large file in parts. */
export const StartListenUpload = record(() => ({ name: fileName, size: z.int().positive() }))
export type StartListenUpload = z.infer<typeof StartListenUpload>

export const ListenUpload = record(() => ({
  id,
  uploadId: z.string(),
  partBytes: z.int().positive(),
  parts: z.int().positive(),
}))
export type ListenUpload = z.infer<typeof ListenUpload>

export const CompleteListenUpload = record(() => ({
  uploadId: z.string(),
  name: fileName,
  parts: z
    .array(z.object({ partNumber: z.int().positive(), etag: z.string() }))
    .min(1)
    .max(10_000),
}))
export type CompleteListenUpload = z.infer<typeof CompleteListenUpload>

/** A bookmark is a point, a highlight a span. */
const place = { itemId: text(1, 64), kind: z.enum(['bookmark', 'highlight']), ...span }
const markedText = text(0, 500)
const markNote = text(0, 2000)

export const ListenMark = record(() => ({ id, ...place, text: markedText, note: markNote, createdAt: time }))
export type ListenMark = z.infer<typeof ListenMark>

export const AddListenMark = record(() => ({
  ...place,
  id: id.optional(),
  text: markedText.optional(),
  note: markNote.optional(),
}))
export type AddListenMark = z.infer<typeof AddListenMark>

export const ListenMarks = record(() => ({ marks: z.array(ListenMark) }))
export type ListenMarks = z.infer<typeof ListenMarks>

/** A question about an item's own text; without a question, a summary. */
export const ListenAskRequest = record(() => ({
  text: text(1, LISTEN_MAX_CHARS),
  /** Where `text` starts in the whole item; the sources' offsets include it. */
  offset: count.optional(),
  title: text(0, 300).optional(),
  question: trimmed(1, 1000).optional(),
}))
export type ListenAskRequest = z.infer<typeof ListenAskRequest>

export const ListenAskSource = record(() => ({ ...span, quote: z.string() }))
export type ListenAskSource = z.infer<typeof ListenAskSource>

export const ListenAskAnswer = record(() => ({
  /** Plain text; each line of a summary begins "- ". */
  answer: z.string(),
  sources: z.array(ListenAskSource),
  kind: z.enum(['summary', 'answer']),
}))
export type ListenAskAnswer = z.infer<typeof ListenAskAnswer>

export const RenameListenItem = record(() => ({ title: text(0, 2000) }))
export type RenameListenItem = z.infer<typeof RenameListenItem>

/** `originalTitle` is null when the person never renamed the item. */
export const ListenTitle = record(() => ({ id, title: z.string(), originalTitle: z.string().nullable() }))
export type ListenTitle = z.infer<typeof ListenTitle>

const link = text(0, 2048)

/** A link of an e-mailed item: its words in the item's text, and where it goes. */
export const ListenEmailLink = record(() => ({ text: text(0, 300), href: link, ...span }))
export type ListenEmailLink = z.infer<typeof ListenEmailLink>

export const ListenEmailUnsubscribe = record(() => ({
  url: link.nullable(),
  mailto: link.nullable(),
  /** The sender promises that one request is enough (RFC 8058). */
  oneClick: z.boolean(),
}))
export type ListenEmailUnsubscribe = z.infer<typeof ListenEmailUnsubscribe>

/** An item that came in by e-mail. Its links are opened only when the person taps them. */
export const ListenEmail = record(() => ({
  v: z.literal(1),
  /** A `ListenEmailKind`; any other text is read as "email". */
  kind: z.string(),
  /** The shelf that it stands on: the mailing list's id, or else the sender's address in lower case. */
  sender: text(0, 320),
  name: text(0, 200),
  address: text(0, 320),
  listId: text(0, 320).nullable(),
  unsubscribe: ListenEmailUnsubscribe.nullable(),
  /** The link that confirms, for a "confirmation". */
  confirmUrl: link.nullable(),
  links: z.array(ListenEmailLink).max(200),
}))
export type ListenEmail = z.infer<typeof ListenEmail>

/** The section that holds an offset: the last one for an offset past the end, 0 for an empty book. */
export function listenSectionAt(sections: readonly { start: number }[], offset: number): number {
  let low = 0
  let high = sections.length - 1
  while (low < high) {
    const middle = Math.floor((low + high + 1) / 2)
    if (sections[middle]!.start <= offset) low = middle
    else high = middle - 1
  }
  return low
}
