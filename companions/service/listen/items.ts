/*
 * Turns a link, a note, a pasted text or a file into the draft of a row, or into a book when it is
 * a file or too long. Each route brings its input into the same two shapes, a Read with the words
 * and an Origin with where they come from, and draft decides between row and book. Links and files
 * go through the shared reader first, which has to be closed after each. A long PDF is answered
 * after its first pages, while the rest is appended in the background.
 */
import { writeFile } from 'node:fs/promises'
import { parse } from 'node:path'
import {
  AddListenItem,
  FILE_NAME_HEADER,
  LISTEN_MAX_CHARS,
  ListenDraft,
  listenSourceOf,
} from '@ravvel/contract/listen'
import { ListenBook, ListenFileDraft } from '@ravvel/contract/listen-books'
import { countWords } from '@ravvel/contract/words'
import * as z from 'zod'
import { meetingOf } from '../notes/meetings'
import { noteFor } from '../notes/readings'
import type { Read } from '../reading/eye'
import { type OpenFile, Reader } from '../reading/reader'
import { isPublicLink, Web } from '../reading/web'
import { refuse } from '../refusal'
import type { Call, SignedIn } from '../router'
import type { Area } from '../service'
import { appendToBook, bookDraft, keepBook } from './books'
import { chunksOf, minutesOf, readingOf } from './chunks'
import { uploads } from './uploads'

/** Ten million characters, each of up to three bytes. */
const PASTE_BYTES = 32 * 1024 * 1024
/** The most that comes in one piece; larger files come in parts. */
const FILE_BYTES = 50 * 1024 * 1024

type PersonsCall = Call<unknown, string, SignedIn>

/** Where a text comes from, as its row tells it. */
interface Origin {
  /**
   * Null for pasted texts and for files kept as books, which have no address to go back to.
   */
  sourceUrl: string | null
  /**
   * Wins over the name that listenSourceOf derives from the address; a PDF shows its file name
   * this way.
   */
  source?: string
  fileName?: string
  faviconUrl?: string | null
  /** Files are always kept as books, with their chapters and covers. */
  isFile?: boolean
  voice?: string | null
}

/** What is read aloud: every way to add it answers the row that the application stores. */
export const items: Area = (service) => {
  const { route, onClose, testing } = service
  const reader = new Reader()
  const web = new Web()
  onClose(() => reader.close())

  // One route may answer either a plain row or a book, so the book is optional here.
  const Draft = ListenDraft.extend({ book: ListenBook.optional() })

  route(
    'POST /v1/listen/items',
    { body: AddListenItem, bodyLimit: PASTE_BYTES, answer: Draft },
    async (call) => {
      const { body } = call
      const { voice } = body
      if (body.source === 'link') return linked(call, body.url, voice)
      if (body.source === 'note') return draft(call, ...noted(call, body.noteId, voice))
      // A title of nothing but spaces counts as missing, and the first line of the text takes its
      // place.
      const title = body.title?.trim() || titleFrom(body.text)
      return draft(call, plain(title, body.text), { sourceUrl: null, voice })
    },
  )

  // Unlike the route for files below, this one doesn't set isFile: a short PDF comes back as a row
  // with its text, and only a long one becomes a book.
  route('POST /v1/listen/items/pdf', { answer: Draft }, async (call) => {
    const [name, bytes] = await fileIn(call)
    const sourceUrl = `ravvel:pdf/${encodeURIComponent(name)}`
    return fromFile(call, (path) => writeFile(path, bytes), name, { sourceUrl, source: name })
  })

  route('POST /v1/listen/files', { answer: ListenFileDraft }, async (call) => {
    const [name, bytes] = await fileIn(call)
    return addFile(call, (path) => writeFile(path, bytes), name)
  })

  // The cast holds because isFile makes draft take the branch that answers a book. Uploads in
  // parts end here too.
  const addFile = (call: PersonsCall, write: (path: string) => Promise<void>, name: string) =>
    fromFile(call, write, name, { sourceUrl: null, isFile: true }) as Promise<ListenFileDraft>

  uploads(service, addFile)

  // Exists only while testing, so that tests can let the service fetch from an origin of their
  // own.
  if (testing)
    route('POST /test/sites', { auth: 'anyone', body: z.object({ origin: z.url() }) }, ({ body }) => {
      web.allowed.add(body.origin)
    })

  async function linked(call: PersonsCall, link: string, voice?: string) {
    const page = await web.get(link, FILE_BYTES)
    // Uses the address that came back with the page, not the link that was asked for; its host
    // name is the title if the page has none.
    const about = { name: page.address, address: page.address, contentType: page.type }
    const file = await reader.open((path) => writeFile(path, page.bytes), about)
    return fromOpen(call, file, new URL(page.address).hostname, { sourceUrl: page.address, voice })
  }

  async function fromFile(
    call: PersonsCall,
    write: (path: string) => Promise<void>,
    name: string,
    origin: Origin,
  ) {
    const file = await reader.open(write, { name })
    // The title falls back to the name without its ending: "report.pdf" gives "report".
    return fromOpen(call, file, parse(name).name, { fileName: name, ...origin })
  }

  /** Reads a file. A long PDF is added when its first pages are read, and the rest follows. */
  async function fromOpen(call: PersonsCall, file: OpenFile, name: string, origin: Origin) {
    // Says who closes the file. It is closed here, also after a failure, unless readOn has taken
    // it over and still reads from it.
    let readsOn = false
    try {
      const found = await file.read()
      const faviconUrl = found.icon && isPublicLink(found.icon) ? found.icon : null
      const added = await draft(call, { ...found, title: found.title || name }, { faviconUrl, ...origin })
      if (added.book?.processing) {
        readsOn = true
        // Not awaited, so the person gets the draft now and the book grows afterwards.
        void readOn(file, added.book.id, found.pagesLeft ?? 0)
      }
      return added
    } finally {
      if (!readsOn) await file.close()
    }
  }

  async function readOn(file: OpenFile, bookId: string, pages: number): Promise<void> {
    try {
      // Each round asks for what is still missing. If 120 pages are left and a read reports 70
      // more, that piece is appended as not the last; when the next reports none, its piece is the
      // last and the loop ends. It relies on pagesLeft shrinking.
      for (let left = pages; left > 0; ) {
        const found = await file.read(left)
        left = found.pagesLeft ?? 0
        await appendToBook(service, bookId, { ...found, isLast: left === 0 })
      }
    } catch (error) {
      console.error('The rest of a PDF:', error)
      // An empty last piece ends the book with the pages it has; otherwise it would go on waiting
      // for more.
      await appendToBook(service, bookId, { text: '', headings: [], isLast: true })
    } finally {
      await file.close()
    }
  }

  function noted(call: PersonsCall, noteId: string, voice?: string): [Read, Origin] {
    // Asks for the note as a reader in the caller's name, before any of its text is touched.
    const meeting = meetingOf(service, noteId, call.caller.person.id, 'reader')
    const { place, lines, text, transcript } = noteFor(service, meeting, call.caller.person.id)
    // Prefers the written lines, then the note's plain text, and falls back to the transcript when
    // both are empty. Blank lines keep the paragraphs apart.
    const written = lines.map((line) => line.text).join('\n\n') || text
    const said = transcript.map((line) => line.text).join('\n\n')
    const sourceUrl = `ravvel:note/${isVoiceNote(noteId) ? 'voice/' : ''}${noteId}`
    const { source } = listenSourceOf(sourceUrl)
    return [plain(place.title ?? source, written || said), { sourceUrl, voice }]
  }

  // The kind is inside the JSON of the synced row; a note without such a row counts as not spoken.
  const isVoiceNote = (id: string): boolean =>
    service.db.get(
      `SELECT 1 FROM sync_row WHERE entity = 'note' AND id = ? AND json_extract(row, '$.kind') = 'voice'`,
      id,
    ) !== undefined

  async function draft(
    call: PersonsCall,
    found: Read,
    { sourceUrl, source, fileName = '', faviconUrl = null, isFile = false, voice }: Origin,
  ): Promise<z.infer<typeof Draft>> {
    const { title, text } = found
    // One letter or digit of any script is enough. This comes first, so that a text like "* * *"
    // is refused before anything of it is kept.
    if (!/[\p{L}\p{N}]/u.test(text)) refuseWordless(found)
    const reading = await readingOf(service, call, text, voice)
    const { language } = reading.terms
    // A text of exactly LISTEN_MAX_CHARS still fits a row; one character more makes a book. Pages
    // still to come make one too, since a row would be stored without them.
    if (isFile || found.pagesLeft || text.length > LISTEN_MAX_CHARS) {
      const book = await keepBook(service, call.caller.person.id, found, { language, fileName })
      return bookDraft(service, call, book, reading)
    }
    const words = countWords(text)
    // The order of the spreads matters: a source given by the origin replaces the derived one. An
    // empty voice means that the reading has none of the service's.
    return {
      ...{ title, text, words, sourceUrl, faviconUrl },
      ...listenSourceOf(sourceUrl),
      ...(source && { source }),
      ...reading.terms,
      minutes: minutesOf(service, words, language),
      voice: reading.voice?.id ?? '',
      chunks: chunksOf(service, call.caller.person.id, text, reading),
    }
  }
}

/**
 * A PDF without words gets a reason of its own, so that the application can tell scanned pages
 * from other files that can't be read.
 */
const refuseWordless = ({ format }: Read): never =>
  format === 'pdf'
    ? refuse('unsupported_format', 'This PDF is scanned pages; Listen reads PDFs that contain text.', {
        reason: 'no_text',
      })
    : refuse('unsupported_format', 'There are no words to read there.', { reason: 'not_readable' })

const plain = (title: string, text: string): Read => ({
  format: 'txt',
  title,
  author: '',
  text,
  headings: [],
})

async function fileIn({ header, bytes }: Pick<Call, 'header' | 'bytes'>): Promise<[string, Buffer]> {
  const name = header(FILE_NAME_HEADER) ?? ''
  const file = await bytes(FILE_BYTES).catch(() =>
    refuse('payload_too_large', 'This is over 50 MB, the most one upload to Listen can carry.', {
      reason: 'too_large',
    }),
  )
  try {
    // The name comes percent-encoded in a header. One that can't be decoded, such as "100%.pdf",
    // throws and is taken as it stands.
    return [decodeURIComponent(name), file]
  } catch {
    return [name, file]
  }
}

const TITLE_LENGTH = 80

/** The first line of a text, or as many whole words of it as a title has room for. */
function titleFrom(text: string): string {
  const line = text.trim().split('\n', 1)[0]!.trim()
  if (line.length <= TITLE_LENGTH) return line
  // Cuts at 80 characters and drops everything from the last space on, so no word is halved. A
  // line without spaces, as in Chinese, keeps its 80 characters. The ellipsis makes 81 at most.
  return `${line.slice(0, TITLE_LENGTH).replace(/\s\S*$/, '')}…`
}
