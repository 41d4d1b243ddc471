import { createHash } from 'node:crypto'
import { ChunkText, LISTEN_ENGINES_HEADER, type ListenChunk, ListenChunks } from '@ravvel/contract/listen'
import { countWords } from '@ravvel/contract/words'
import { refuse } from '../refusal'
import type { Call } from '../router'
import type { Area, Service } from '../service'
import { type Span, sentencesOf } from '../speaking/sentences'
import type { Script } from '../speaking/speaker'
import type { Voice } from '../speaking/voices'
import { isServiceLanguage, languageOf } from './language'
import { type Spoken, spokenAt, wasSpokenOtherwise } from './spoken'

/** The first chunk is short, so that it is heard soon. */
const FIRST_LENGTH = 140
const LENGTH = 600
/** Whoever goes into a chunk waits until all of it is spoken, which takes natural voices longer. */
const NATURAL_LENGTH = 200

/** The computer's own voices, of which we know none. */
const DEVICE_WORDS_PER_MINUTE = 165

const DAY_MS = 24 * 60 * 60_000
/** Chunks are made anew whenever their item is opened; so long they are kept after that. */
const KEPT_MS = 60 * DAY_MS

/** The texts behind the chunk ids that a person's devices know. */
export const chunks: Area = (service) => {
  const { migrate, route } = service
  migrate('listen chunks', [
    `CREATE TABLE listen_chunk (
      person_id TEXT NOT NULL REFERENCES person ON DELETE CASCADE,
      id TEXT NOT NULL,
      text TEXT NOT NULL,
      language TEXT NOT NULL,
      asked_at INTEGER NOT NULL,
      PRIMARY KEY (person_id, id)
    ) WITHOUT ROWID;
    CREATE INDEX listen_chunk_age ON listen_chunk (asked_at);`,
    // The chunk that comes before it in its text.
    'ALTER TABLE listen_chunk ADD COLUMN after TEXT',
    // How a chunk was spoken, as JSON.
    `CREATE TABLE listen_timing (
      person_id TEXT NOT NULL,
      chunk_id TEXT NOT NULL,
      voice TEXT NOT NULL,
      timings TEXT NOT NULL,
      PRIMARY KEY (person_id, chunk_id, voice),
      FOREIGN KEY (person_id, chunk_id) REFERENCES listen_chunk ON DELETE CASCADE
    ) WITHOUT ROWID;`,
    `-- What was read aloud goes with its book or its item.
    ALTER TABLE listen_chunk ADD COLUMN book_id TEXT REFERENCES listen_book ON DELETE CASCADE;
    CREATE TRIGGER chunks_without_item BEFORE INSERT ON sync_row
    WHEN NEW.entity = 'listen_item' AND NEW.deleted_at IS NOT NULL
    BEGIN
      DELETE FROM listen_chunk WHERE person_id = NEW.owner_id AND book_id IS NULL AND instr(
        (SELECT row ->> 'body_text' FROM sync_row WHERE entity = 'listen_item' AND id = NEW.id), text);
    END;`,
  ])

  route('POST /v1/listen/chunks', { body: ChunkText, answer: ListenChunks }, async (call) => {
    const { text, offset } = call.body
    const reading = await readingOf(service, call, text)
    return { ...reading.terms, chunks: chunksOf(service, call.caller.person.id, text, reading, { offset }) }
  })
}

/** Who reads a text: one of the service's voices, or the computer's own. */
export interface Reading {
  voice: Voice | null
  /** As every answer about a text tells it. */
  terms: { language: string; engine?: 'device' }
}

/** Decides who reads a text, or refuses a language that nobody here speaks. */
export const readingOf = async (
  service: Service,
  call: Pick<Call, 'header' | 'query'>,
  text: string,
  wanted?: string | null,
): Promise<Reading> => readingIn(service, await languageOf(text), call, wanted)

export function readingIn(
  { voices }: Service,
  language: string,
  { header, query }: Pick<Call, 'header' | 'query'>,
  wanted = query.get('voice'),
): Reading {
  const voice = voices.for(language, wanted)
  if (voice) return { voice, terms: { language } }
  const engines = header(LISTEN_ENGINES_HEADER)?.split(',') ?? []
  if (!isServiceLanguage(language) && engines.some((it) => it.trim() === 'device'))
    return { voice: null, terms: { language, engine: 'device' } }
  const name = new Intl.DisplayNames('en', { type: 'language' }).of(language)
  return refuse('unsupported_format', `Listen has no voice for ${name} here.`, { reason: 'language' })
}

export const minutesOf = ({ voices }: Service, words: number, language: string): number =>
  words / (voices.for(language)?.wordsPerMinute ?? DEVICE_WORDS_PER_MINUTE)

/** How a text lies in its book. */
interface Cut {
  bookId?: string
  /** Where it starts there. */
  offset?: number
  /** Where in the book chapters begin: each gets a chunk of its own, so that it can be gone to unheard. */
  chapters?: readonly number[]
  /** All ids have to fit into the headers of an answer. */
  inHeaders?: boolean
}

/** Cuts a text into what is spoken in one go, and remembers it for the person who will ask for the sound. */
export function chunksOf(
  service: Service,
  personId: string,
  text: string,
  { terms: { language } }: Reading,
  { bookId, offset = 0, chapters = [], inHeaders = false }: Cut = {},
): ListenChunk[] {
  const { db, now } = service
  const isNatural = Boolean(service.voices.for(language)?.natural)
  const spans = spansOf(
    text,
    chapters.map((at) => at - offset),
    isNatural && !inHeaders ? NATURAL_LENGTH : LENGTH,
  )
  if (spans.length === 0)
    refuse('unsupported_format', 'There are no words to read there.', { reason: 'not_readable' })
  const ids: string[] = []
  db.write(() => {
    db.run('DELETE FROM listen_chunk WHERE asked_at < ?', now() - KEPT_MS)
    for (const { start, end } of spans) {
      const spoken = text.slice(start, end)
      const known = idOf(language, spoken)
      // It sounds better now, or worse: under a new name, nothing that a device has kept of it is taken for this.
      const id = wasSpokenOtherwise(service, personId, known, isNatural)
        ? idOf(language, spoken, isNatural ? 'natural' : 'plain')
        : known
      db.run(
        `INSERT INTO listen_chunk VALUES (?, ?, ?, ?, ?, ?, ?)
         ON CONFLICT DO UPDATE SET asked_at = excluded.asked_at, after = excluded.after, book_id = excluded.book_id`,
        ...[personId, id, spoken, language, now(), ids.at(-1) ?? null, bookId],
      )
      ids.push(id)
    }
  })
  return spans.map(({ start, end }, index) => {
    const spoken = text.slice(start, end)
    const words = countWords(spoken)
    const seconds = Math.round(minutesOf(service, words, language) * 600) / 10
    return {
      ...{ id: ids[index]!, index, start: start + offset, end: end + offset },
      ...{ words, seconds, language },
    }
  })
}

/** Whole sentences of one chapter, up to the length of a chunk. */
export function spansOf(text: string, chapters: readonly number[] = [], length = LENGTH): Span[] {
  const cuts = [0, ...chapters.filter((at) => at > 0 && at < text.length), text.length]
  return cuts.slice(1).flatMap((end, at) => {
    const start = cuts[at]!
    const spans: Span[] = []
    for (const sentence of sentencesOf(text.slice(start, end))) {
      const last = spans.at(-1)
      const room = spans.length === 1 ? FIRST_LENGTH : length
      if (last && sentence.end - last.start <= room) last.end = sentence.end
      else spans.push({ ...sentence })
    }
    return spans.map((span) => ({ start: span.start + start, end: span.end + start }))
  })
}

const idOf = (...what: string[]): string =>
  createHash('sha256').update(what.join('\n')).digest('hex').slice(0, 32)

interface Chunk extends Script {
  language: string
}

/** A chunk's text, the voice that reads it, and how it did so before. */
export function chunkFor(
  service: Service,
  personId: string,
  id: string,
  wanted: string | null,
): { chunk: Chunk; voice: Voice; spoken: Spoken | null } {
  const chunk =
    service.db.get<Chunk>(
      'SELECT id, text, after, language FROM listen_chunk WHERE person_id = ? AND id = ?',
      personId,
      id,
    ) ?? refuse('not_found', 'This text is no longer here')
  const voice =
    service.voices.for(chunk.language, wanted) ??
    refuse('unsupported_format', 'This text is read by the computer’s own voice', { reason: 'language' })
  const spoken = spokenAt(service, [personId, id, voice.id])
  return { chunk, voice: spoken?.isNatural === false ? { ...voice, natural: null } : voice, spoken }
}
