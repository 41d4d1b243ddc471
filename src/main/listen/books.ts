import type { ListenListRow } from '@ravvel/contract/core-module'
import { currentListenSource, type ListenChunk, listenBookOf } from '@ravvel/contract/listen'
import type { ListenBook } from '@ravvel/contract/listen-books'
import type { BookTotals } from '../../shared/listen/rows'
import type { ListenCover } from '../../shared/records/listen'
import type { HttpListenApi } from './api'
import { Recent } from './recent'

export interface BooksDeps {
  api: Pick<HttpListenApi, 'book' | 'section' | 'cover'>
  /** The pages read the library again. */
  changed(): void
  now?(): number
}

/** A section of a book with chunks that count from the section's own start. */
export interface Section {
  index: number
  /** Where it starts in the book. */
  start: number
  text: string
  chunks: ListenChunk[]
}

interface KnownBook {
  book: ListenBook
  /** When it was fetched. */
  at: number
}

/** A large file is still being read by the service: what is known of it grows. */
const GROWS_MS = 3000
const ASK_AGAIN_MS = 60_000
const GATHER_MS = 1500
const MOST_COVERS = 32

/** The id of the stored book that an item is; null for every other item. */
export const bookIdOf = (source: string | null | undefined): string | null =>
  listenBookOf(source && currentListenSource(source))?.id ?? null

/** The facts of the person's books, without their texts. */
export class Books {
  private readonly known = new Map<string, KnownBook>()
  private readonly covers = new Recent<ListenCover>(MOST_COVERS)
  /** When a book whose facts could not be had is asked for again. */
  private readonly failed = new Map<string, number>()
  private readonly wanted = new Set<string>()
  private isFetching = false
  private telling: NodeJS.Timeout | undefined

  constructor(private readonly deps: BooksDeps) {}

  async get(id: string): Promise<ListenBook> {
    const known = this.known.get(id)
    if (known && !this.hasGrown(known)) return known.book
    const book = await this.deps.api.book(id)
    this.known.set(id, { book, at: this.now() })
    return book
  }

  /** Facts that came with something else; those of a book that still grows are fetched at their next use. */
  keep(book: ListenBook): void {
    this.known.set(book.id, { book, at: 0 })
  }

  async section(id: string, index: number, voice: string): Promise<Section> {
    const { start, text, chunks } = await this.deps.api.section(id, index, voice)
    const own = chunks.map((chunk, at) => ({
      ...chunk,
      index: at,
      start: chunk.start - start,
      end: chunk.end - start,
    }))
    return { index, start, text, chunks: own }
  }

  /** The large cover; null when it has none. */
  async cover(id: string): Promise<ListenCover | null> {
    const cover = this.covers.get(id) ?? (await this.deps.api.cover(id))
    if (cover) this.covers.set(id, cover)
    return cover
  }

  /** How long the books among these items are, by item. Those not known yet follow, and the pages are told. */
  totals(items: readonly ListenListRow[]): Map<string, BookTotals> {
    const totals = new Map<string, BookTotals>()
    for (const { id, sourceUrl } of items) {
      const bookId = bookIdOf(sourceUrl)
      if (!bookId) continue
      const known = this.known.get(bookId)
      if (known) {
        const { words, chars, minutes, cover } = known.book
        totals.set(id, { bookId, words, chars, minutes, cover })
      }
      const isWanted = !known || this.hasGrown(known)
      if (isWanted && this.now() >= (this.failed.get(bookId) ?? 0)) this.wanted.add(bookId)
    }
    void this.fetchWanted()
    return totals
  }

  /** One after the other: a library may hold hundreds. */
  private async fetchWanted(): Promise<void> {
    if (this.isFetching) return
    this.isFetching = true
    for (const id of this.wanted) {
      await this.get(id).then(
        () => this.tellSoon(),
        () => this.failed.set(id, this.now() + ASK_AGAIN_MS),
      )
      this.wanted.delete(id)
    }
    this.isFetching = false
  }

  private hasGrown({ book, at }: KnownBook): boolean {
    return book.processing === true && this.now() - at > GROWS_MS
  }

  private tellSoon(): void {
    this.telling ??= setTimeout(() => {
      this.telling = undefined
      this.deps.changed()
    }, GATHER_MS).unref()
  }

  private now(): number {
    return this.deps.now?.() ?? Date.now()
  }
}
