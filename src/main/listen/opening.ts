/*
 * Turns a stored item row into what a player starts from: chunks, voice, voice list and place. An
 * offline copy is looked up first; then a book goes by the section that holds its place, and
 * anything else by its whole list of chunks. Both ways wait for the content and the voice list
 * together, note the text and its chunks with the device, and prepare no more than the one chunk
 * where listening resumes. Nothing is caught here, so a failed read fails the opening as a whole.
 */
import type { ListenItemRow } from '@ravvel/contract/core-module'
import { currentListenSource, type ListenChunk } from '@ravvel/contract/listen'
import { type ListenBook, listenSectionAt } from '@ravvel/contract/listen-books'
import { leftAt, seekTo } from '../../shared/listen/place'
import type { OpenedBook, OpenedListenItem } from '../../shared/records/listen'
import { type Books, bookIdOf, type Section } from './books'
import type { DeviceChunks } from './device-chunks'
import type { Voices } from './voices'

/** An item that is here whole, so that it opens without the network. */
export interface OfflineItem {
  voice: string
  /** Empty for a book. */
  chunks: ListenChunk[]
  book?: { manifest: ListenBook; sections: Section[] }
}

export interface OpeningDeps {
  books: Pick<Books, 'get' | 'section'>
  voices: Pick<Voices, 'listSoon' | 'current'>
  device: Pick<DeviceChunks, 'note'>
  chunksOf(item: ListenItemRow): Promise<ListenChunk[]>
  offline(itemId: string): Promise<OfflineItem | null>
  /** Fetches what will be heard first. */
  prepare(chunkId: string, voice: string): void
}

/** The item with all that its player needs to start; it fails with what the service refused. */
export async function openItem(
  deps: OpeningDeps,
  item: ListenItemRow,
  at: number | undefined,
  autoplay: boolean,
): Promise<OpenedListenItem> {
  const offline = await deps.offline(item.id)
  const bookId = bookIdOf(item.sourceUrl)
  if (bookId) return openBookAt(deps, item, bookId, { offline, at, autoplay })

  // An offline item with an empty list still counts as present, because `??` passes over null and
  // undefined alone.
  const [chunks, list] = await Promise.all([offline?.chunks ?? deps.chunksOf(item), deps.voices.listSoon()])
  deps.device.note(item.bodyText, chunks)
  const voice = offline?.voice ?? deps.voices.current()
  // Without chunks there is no `first`, and nothing is prepared.
  const first = chunks[seekTo(chunks, leftAt(item)).index]
  if (first && !offline) deps.prepare(first.id, voice)
  return { entry: entryOf(item), chunks, voice, ...choiceOf(list) }
}

interface BookOptions {
  offline: OfflineItem | null
  /** The place asked for, in the whole book. */
  at: number | undefined
  autoplay: boolean
}

async function openBookAt(
  deps: OpeningDeps,
  item: ListenItemRow,
  bookId: string,
  { offline, at, autoplay }: BookOptions,
): Promise<OpenedListenItem> {
  const [book, list] = await Promise.all([
    offline?.book?.manifest ?? deps.books.get(bookId),
    deps.voices.listSoon(),
  ])
  const voice = offline?.voice ?? deps.voices.current()
  const wanted = at ?? leftAt(item)
  // Keeps the place on a real character: in a book of 1000, 1000 becomes 999 and -5 becomes 0. A
  // book of no characters gives 0 as well.
  const positionChars = Math.max(0, Math.min(wanted, book.chars - 1))
  const sectionIndex = listenSectionAt(book.sections, positionChars)
  // A section that the offline copy lacks is fetched, in the voice chosen above, so that it
  // matches the rest of the copy.
  const section =
    offline?.book?.sections[sectionIndex] ?? (await deps.books.section(bookId, sectionIndex, voice))
  // From here on the place counts from the start of the section: 450 in the book is 50 in a
  // section that starts at 400.
  const position = positionChars - section.start

  deps.device.note(section.text, section.chunks)
  const first = section.chunks[seekTo(section.chunks, position).index]
  if (first) deps.prepare(first.id, voice)
  // The entry is made to look like an item that holds this section alone, so its text, chunks and
  // place agree; the place in the whole book travels in `book`. Asking for a place also clears the
  // finished mark.
  return {
    entry: {
      ...entryOf(item),
      bodyText: section.text,
      positionChars: position,
      finishedAt: at === undefined ? item.finishedAt : null,
    },
    chunks: section.chunks,
    voice,
    ...choiceOf(list),
    autoplay,
    book: openedBook(book, { sectionIndex, sectionStart: section.start, positionChars }),
  }
}

function openedBook(
  book: ListenBook,
  place: Pick<OpenedBook, 'sectionIndex' | 'sectionStart' | 'positionChars'>,
): OpenedBook {
  // Fields are picked by name, so that whatever else a manifest holds stays behind.
  const { id, title, author, format, chars, minutes, cover, chapters, sections, processing } = book
  return {
    ...{ id, title, author, format, chars, minutes, cover, chapters, sections },
    ...(processing && { processing }),
    ...place,
  }
}

const entryOf = (item: ListenItemRow): ListenItemRow => ({
  ...item,
  sourceUrl: item.sourceUrl && currentListenSource(item.sourceUrl),
})

/**
 * Opening goes on without a voice list: no list gives no voices and null defaults.
 */
const choiceOf = (list: Awaited<ReturnType<Voices['listSoon']>>) => ({
  voices: list?.voices ?? [],
  defaults: list?.defaults ?? null,
})
