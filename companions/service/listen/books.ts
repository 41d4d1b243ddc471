/*
 * Keeps long texts as books, cut into sections that adjoin without gaps, and serves them a section
 * at a time. keepBook creates the row and hands the first text to appendToBook, which also takes
 * later parts until one is marked as the last. Starts and ends of sections, headings and hits
 * count characters from the beginning of the book, so text taken from a section needs the
 * section's start added. Chunks for speaking are made when a section is opened or a draft is
 * built, not when the book is stored.
 */
import { randomUUID } from 'node:crypto'
import { setImmediate as othersFirst } from 'node:timers/promises'
import { LISTEN_FORMAT_LABEL, type ListenFileFormat, listenSourceOf } from '@ravvel/contract/listen'
import {
  ListenBook,
  type ListenBookChapter,
  ListenBookSearch,
  ListenBookSection,
  type ListenFileDraft,
} from '@ravvel/contract/listen-books'
import { type Range, search } from '@ravvel/contract/search'
import { countWords } from '@ravvel/contract/words'
import type { Read } from '../reading/eye'
import type { Heading } from '../reading/manuscript'
import { refuse } from '../refusal'
import { bytes, type Call, type SignedIn } from '../router'
import type { Area, Service } from '../service'
import type { Span } from '../speaking/sentences'
import { chunksOf, minutesOf, type Reading, readingIn } from './chunks'
import { forgetMarks } from './marks'

/** Texts that are read a section at a time, because of their length or their chapters. */
export const books: Area = (service) => {
  const { db, migrate, route } = service
  // The last 36 characters of an item's source_url are the book's id: keepBook makes it with
  // randomUUID, and bookDraft puts it at the end of the address. The trigger relies on both. The
  // DELETE after it does the same for items that were removed before the trigger existed.
  migrate('listen books', [
    `CREATE TABLE listen_book (
      id TEXT PRIMARY KEY,
      person_id TEXT NOT NULL REFERENCES person ON DELETE CASCADE,
      title TEXT NOT NULL,
      author TEXT NOT NULL,
      format TEXT NOT NULL,
      language TEXT NOT NULL,
      file_name TEXT NOT NULL,
      chars INTEGER NOT NULL,
      words INTEGER NOT NULL,
      headings TEXT NOT NULL,
      -- More text follows.
      processing INTEGER NOT NULL,
      created_at INTEGER NOT NULL
    );
    CREATE INDEX listen_book_owner ON listen_book (person_id);
    CREATE TABLE listen_section (
      book_id TEXT NOT NULL REFERENCES listen_book ON DELETE CASCADE,
      start INTEGER NOT NULL,
      "end" INTEGER NOT NULL,
      text TEXT NOT NULL,
      PRIMARY KEY (book_id, start)
    );
    CREATE TABLE listen_cover (
      book_id TEXT NOT NULL REFERENCES listen_book ON DELETE CASCADE,
      size TEXT NOT NULL,
      base64 TEXT NOT NULL,
      PRIMARY KEY (book_id, size)
    );`,
    `-- A book and its marks go with their item: the device that removes one may be offline when it asks for that.
    CREATE TRIGGER book_without_item AFTER INSERT ON sync_row
    WHEN NEW.entity = 'listen_item' AND NEW.deleted_at IS NOT NULL
    BEGIN
      DELETE FROM listen_book WHERE person_id = NEW.owner_id AND id = substr(NEW.row ->> 'source_url', -36);
      DELETE FROM listen_mark WHERE person_id = NEW.owner_id AND item_id = NEW.id;
    END;
    DELETE FROM listen_book WHERE EXISTS (
      SELECT 1 FROM sync_row WHERE entity = 'listen_item' AND owner_id = person_id AND deleted_at IS NOT NULL
      AND substr(row ->> 'source_url', -36) = listen_book.id
    );`,
  ])
  // Nobody goes on with what was being read when the service ended.
  db.run('UPDATE listen_book SET processing = 0')

  route('GET /v1/listen/books/:id', { answer: ListenBook }, ({ params, caller }) =>
    bookRecord(service, bookFor(service, caller, params.id)),
  )

  route('GET /v1/listen/books/:id/sections/:index', { answer: ListenBookSection }, (call) => {
    const book = bookFor(service, call.caller, call.params.id)
    // The index is a section's place in reading order, counted from 0, and is not stored. Appended
    // sections start later than those already there, so an index stays valid while a book grows.
    const section =
      db.get<Span & { text: string }>(
        'SELECT * FROM listen_section WHERE book_id = ? ORDER BY start LIMIT 1 OFFSET ?',
        book.id,
        Number.parseInt(call.params.index, 10) || 0,
      ) ?? refuse('not_found', 'This book has no such part')
    const { start, end, text } = section
    // The language is the one kept with the book, not detected anew, so a section with a long
    // quotation does not change the voice.
    const reading = readingIn(service, book.language, call)
    // chunksOf refuses a text without anything to speak. A section such as "* * *" has no letter
    // or digit and gets an empty list instead, so that it can still be shown.
    const chunks = /[\p{L}\p{N}]/u.test(text)
      ? chunksOf(service, call.caller.person.id, text, reading, {
          bookId: book.id,
          offset: start,
          chapters: chapterStarts(book),
        })
      : []
    return { index: Number(call.params.index), start, end, text, chunks, ...reading.terms }
  })

  for (const size of ['cover', 'thumb'])
    route(`GET /v1/listen/books/:id/${size}`, {}, ({ params, caller }) => {
      // Covers carry no owner of their own; bookFor is what keeps them to the person whose book it
      // is.
      const { id } = bookFor(service, caller, params.id)
      const picture =
        db.get<{ base64: string }>(
          'SELECT base64 FROM listen_cover WHERE book_id = ? AND size = ?',
          id,
          size,
        ) ?? refuse('not_found', 'This book has no cover')
      return bytes(Buffer.from(picture.base64, 'base64'), 'image/jpeg')
    })

  route('GET /v1/listen/books/:id/search', { answer: ListenBookSearch }, ({ params, query, caller }) =>
    hitsIn(service, bookFor(service, caller, params.id), query.get('q') ?? ''),
  )

  route('DELETE /v1/listen/books/:id', {}, ({ params, query, caller: { person } }) => {
    // Sections, covers and the chunks made from the book refer to it with ON DELETE CASCADE. Marks
    // belong to the item instead, which is why its id comes along in the query. A book that is
    // already gone matches no row, and the marks are still dealt with.
    db.run('DELETE FROM listen_book WHERE id = ? AND person_id = ?', params.id, person.id)
    forgetMarks(service, person.id, query.get('item'))
  })
}

interface BookRow {
  id: string
  title: string
  author: string
  format: ListenFileFormat
  language: string
  file_name: string
  chars: number
  words: number
  /** As JSON. */
  headings: string
  /**
   * 1 while more text is expected, 0 once the last part is in or the service has started again.
   */
  processing: number
  created_at: number
}

/**
 * Someone else's book and one that does not exist get the same answer.
 */
const bookFor = ({ db }: Service, { person }: SignedIn, id: string): BookRow =>
  db.get<BookRow>('SELECT * FROM listen_book WHERE id = ? AND person_id = ?', id, person.id) ??
  refuse('not_found', 'This book is no longer here')

/**
 * While a book is still being read, chars grows with each part, and the end of the last chapter
 * with it. A processing of 0 spreads to nothing, so the finished book has no such key.
 */
function bookRecord(service: Service, book: BookRow): ListenBook {
  const { db } = service
  const { id, title, author, format, language, chars, words } = book
  const covers = db.get('SELECT 1 FROM listen_cover WHERE book_id = ?', id)
  return {
    ...{ id, title, author, format, language, chars, words },
    minutes: minutesOf(service, words, language),
    cover: covers !== undefined,
    chapters: chaptersOf(JSON.parse(book.headings), chars),
    sections: db.all<Span>('SELECT start, "end" FROM listen_section WHERE book_id = ? ORDER BY start', id),
    ...(book.processing && { processing: true }),
    fileName: book.file_name,
    createdAt: book.created_at,
  }
}

/** A person's books with their whole texts, for their export. */
export const booksOf = (service: Service, personId: string) =>
  service.db
    .all<BookRow>('SELECT * FROM listen_book WHERE person_id = ? ORDER BY created_at', personId)
    .map((book) => {
      // Joined without a separator, because each section keeps the line breaks or the space it was
      // cut after.
      const sections = service.db.all<{ text: string }>(
        'SELECT text FROM listen_section WHERE book_id = ? ORDER BY start',
        book.id,
      )
      return { ...bookRecord(service, book), text: sections.map(({ text }) => text).join('') }
    })

const chapterStarts = ({ headings }: BookRow): number[] =>
  (JSON.parse(headings) as Heading[]).map(({ start }) => start)

/** Each chapter ends where the next one begins, whatever its depth. */
const chaptersOf = (headings: Heading[], chars: number): ListenBookChapter[] =>
  headings.map((heading, at) => ({ ...heading, end: headings[at + 1]?.start ?? chars }))

/** About twenty minutes. */
const SECTION_LENGTH = 20_000
/** Chapters that are shorter share a section. */
const SHORTEST_SECTION = 5000

/** Cuts a text where chapters begin, or else between paragraphs. */
function sectionsOf(text: string, headings: Pick<Heading, 'start'>[]): Span[] {
  const sections: Span[] = []
  for (let start = 0; start < text.length; ) {
    const latest = start + SECTION_LENGTH
    // Takes the first heading in reach, so headings must be in ascending order. With headings at
    // 0, 3000 and 9000 in a text of 30,000, the first section is 0 to 9000: 3000 is too near. From
    // 9000 no heading follows, so cutBefore looks for a gap up to 29,000, and the remainder is the
    // last section.
    const chapter = headings.find((it) => it.start >= start + SHORTEST_SECTION && it.start <= latest)
    const end = chapter?.start ?? (latest >= text.length ? text.length : cutBefore(text, start, latest))
    sections.push({ start, end })
    start = end
  }
  return sections
}

/** The end of the last paragraph before a place, or of the last line, or of the last word. */
function cutBefore(text: string, from: number, to: number): number {
  for (const gap of ['\n\n', '\n', ' ']) {
    const at = text.lastIndexOf(gap, to - gap.length)
    // The gap stays with the text before it, and the search starts early enough that the cut does
    // not pass the limit. A paragraph's end wins over a nearer line break, even far back. Being
    // greater than from makes sure that sectionsOf moves on.
    if (at > from) return at + gap.length
  }
  // One unbroken run of characters is cut at the limit itself.
  return to
}

/** Keeps a text as a book. */
export async function keepBook(
  service: Service,
  personId: string,
  found: Read,
  { language, fileName }: { language: string; fileName: string },
): Promise<BookRow> {
  const { db, now } = service
  const id = randomUUID()
  const { title, author, format, headings, cover, thumb, pagesLeft } = found
  db.write(() => {
    // The INSERT names no columns, so these have to follow the order of the table. Characters,
    // words and headings start out empty and processing at 1; appendToBook fills them in.
    const values = [id, personId, title, author, format, language, fileName, 0, 0, '[]', 1, now()]
    db.run(`INSERT INTO listen_book VALUES (${values.map(() => '?')})`, ...values)
    for (const [size, picture] of Object.entries({ cover, thumb }))
      if (picture)
        db.run('INSERT INTO listen_cover VALUES (?, ?, ?)', id, size, Buffer.from(picture).toString('base64'))
  })
  await appendToBook(service, id, { text: found.text, headings, isLast: !pagesLeft })
  // Read again, since appendToBook has changed the row.
  return db.get<BookRow>('SELECT * FROM listen_book WHERE id = ?', id)!
}

/** Adds what was read next. The sections that are there stay as they are. */
export async function appendToBook(
  { db }: Service,
  id: string,
  { text, headings, isLast }: { text: string; headings: Heading[]; isLast: boolean },
): Promise<void> {
  // A book may be removed while its text is still being read; what comes after that is dropped.
  const book = db.get<BookRow>('SELECT * FROM listen_book WHERE id = ?', id)
  if (!book) return
  // The new text starts here. Calls for one book must follow one another: two that overlap would
  // read the same offset and claim the same places.
  const offset = book.chars
  // What follows begins with a new paragraph.
  const whole = isLast ? text : `${text}\n\n`
  const sections = sectionsOf(whole, headings)
  let { words } = book
  // Counting a long text takes time, so other requests get a turn after each section. It is
  // finished before the write below, whose callback runs without waiting.
  for (const { start, end } of sections) {
    words += countWords(whole.slice(start, end))
    await othersFirst()
  }
  db.write(() => {
    for (const { start, end } of sections) {
      // Slices count from the new text, stored places from the book: with 40,000 characters there
      // already, a section from 0 to 9000 is kept as 40,000 to 49,000. The headings below are
      // moved the same way.
      const values = [id, start + offset, end + offset, whole.slice(start, end)]
      db.run('INSERT INTO listen_section VALUES (?, ?, ?, ?)', ...values)
    }
    const all = [
      ...(JSON.parse(book.headings) as Heading[]),
      ...headings.map((it) => ({ ...it, start: it.start + offset })),
    ]
    db.run(
      'UPDATE listen_book SET chars = ?, words = ?, headings = ?, processing = ? WHERE id = ?',
      offset + whole.length,
      words,
      JSON.stringify(all),
      isLast ? 0 : 1,
      id,
    )
  })
}

/** The row for a book. It shows the beginning; the rest is read a section at a time. */
export function bookDraft(
  service: Service,
  call: Call<unknown, string, SignedIn>,
  row: BookRow,
  reading: Reading,
): ListenFileDraft {
  const book = bookRecord(service, row)
  // The id must stay at the end, where the trigger on sync_row looks for it.
  const sourceUrl = `ravvel:book/${book.format}/${book.id}`
  const { text } = service.db.get<{ text: string }>(
    'SELECT text FROM listen_section WHERE book_id = ? AND start = 0',
    book.id,
  )!
  return {
    title: book.title,
    kind: listenSourceOf(sourceUrl).kind,
    source: book.fileName || LISTEN_FORMAT_LABEL[book.format],
    sourceUrl,
    text,
    words: book.words,
    minutes: book.minutes,
    ...reading.terms,
    voice: reading.voice?.id ?? '',
    chunks: chunksOf(service, call.caller.person.id, text, reading, {
      bookId: row.id,
      chapters: chapterStarts(row),
    }),
    book,
  }
}

/**
 * The search goes on until it has more than this or the book ends, so that hitsIn can tell whether
 * hits were left out.
 */
const MOST_HITS = 200
/**
 * In characters, with the hit itself; hit then widens it to whole words.
 */
const SNIPPET = 120

/** Where the words of a query stand side by side, or else each of them. */
async function hitsIn(service: Service, book: BookRow, query: string): Promise<ListenBookSearch> {
  const phrase = search.prepare(query.trim()).n
  const together = await occurrences(service, book, phrase ? [phrase] : [])
  // Single words are looked for when the phrase stands nowhere in the book. Without terms,
  // occurrences returns at once.
  const hits = together.length > 0 ? together : await occurrences(service, book, search.terms(query))
  return { hits: hits.slice(0, MOST_HITS), more: hits.length > MOST_HITS }
}

async function occurrences({ db }: Service, book: BookRow, terms: string[]): Promise<Hit[]> {
  const headings: Heading[] = JSON.parse(book.headings)
  const hits: Hit[] = []
  for (let at = 0; hits.length <= MOST_HITS && terms.length > 0; ) {
    // Loads one section at a time, so a long book is not held in memory as a whole. As sections
    // adjoin, the end of one finds the next.
    const section = db.get<Span & { text: string }>(
      'SELECT * FROM listen_section WHERE book_id = ? AND start >= ? ORDER BY start LIMIT 1',
      book.id,
      at,
    )
    if (!section) break
    const { text, start, end } = section
    // A cheap test that spares most sections the slow search. It must not be stricter than that
    // search, or hits would be lost without notice.
    const roughly = folded(text)
    if (terms.some((term) => roughly.includes(folded(term))))
      hits.push(
        ...search.ranges(search.prepare(text), terms).map((range) => hit(text, range, start, headings)),
      )
    at = end
    await othersFirst()
  }
  return hits
}

/** What the search does character by character, in one go: it tells where to look. */
const folded = (text: string): string =>
  text
    .normalize('NFKD')
    .toLowerCase()
    .replace(/[\u0300-\u036f]/g, '')
    .replaceAll('ß', 'ss')

type Hit = ListenBookSearch['hits'][number]

function hit(text: string, [start, end]: Range, offset: number, headings: Heading[]): Hit {
  // For a hit from 500 to 510 this is 55, so the snippet begins after the last space up to 445 and
  // ends at the first one from 565. A hit longer than the snippet gets 0, and without a space the
  // snippet reaches to the edge of the section.
  const around = Math.max(0, Math.round((SNIPPET - (end - start)) / 2))
  const from = Math.max(0, text.lastIndexOf(' ', start - around) + 1)
  const to = text.indexOf(' ', end + around)
  // Compares places in the book, hence the offset. A hit before the first heading gets an empty
  // chapter.
  const chapter = headings.findLast((heading) => heading.start <= start + offset)
  return {
    start: start + offset,
    end: end + offset,
    snippet: text.slice(from, to < 0 ? undefined : to).replace(/\s/g, ' '),
    at: start - from,
    chapter: chapter?.title ?? '',
  }
}
