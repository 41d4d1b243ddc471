/*
 * Looks for a book's cover in memory, then in a directory, then through the fetch that the caller
 * supplies. `respond` wraps the result of `get` in an HTTP response, and callers who ask for the
 * same book at once share one search. A found cover goes into memory, and a fetched one to the
 * disk too, while a miss is noted with the time until which nobody searches again.
 */
import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { ListenCover } from '../../shared/records/listen'
import { replaceFile } from '../files'
import { Recent } from './recent'

export interface ListenThumbsOptions {
  dir: string
  fetch(bookId: string): Promise<ListenCover | null>
  maxEntries?: number
  now?(): number
}

const ASK_AGAIN_MS = 60_000
const MOST_COVERS = 600

/** The types that are kept, in the order in which they are looked for on the disk. */
const EXTENSIONS: Record<string, string> = {
  'image/webp': 'webp',
  'image/png': 'png',
  'image/jpeg': 'jpg',
  'image/gif': 'gif',
}

export const isBookId = (value: unknown): value is string =>
  typeof value === 'string' && /^[0-9a-f-]{36}$/.test(value)

/** The small covers of the library; once seen, they are here without a network. */
export class ListenThumbs {
  private readonly memory: Recent<ListenCover>
  private readonly inflight = new Map<string, Promise<ListenCover | null>>()
  private readonly missing = new Map<string, number>()

  constructor(private readonly options: ListenThumbsOptions) {
    this.memory = new Recent(options.maxEntries ?? MOST_COVERS)
  }

  async respond(bookId: string): Promise<Response> {
    const cover = await this.get(bookId)
    // A 404 must not be kept by the client, since the cover may be found a minute later.
    if (!cover) return new Response(null, { status: 404, headers: { 'cache-control': 'no-store' } })
    const headers = {
      'content-type': cover.type,
      'content-length': String(cover.bytes.length),
      'cache-control': 'private, max-age=31536000, immutable',
    }
    return new Response(cover.bytes as Uint8Array<ArrayBuffer>, { headers })
  }

  async get(bookId: string): Promise<ListenCover | null> {
    // The id becomes part of a file name in `pathOf`, so that anything but 36 hex digits and
    // hyphens ends here.
    if (!isBookId(bookId)) return null
    const kept = this.memory.get(bookId)
    if (kept) return kept
    // A miss noted at 1,000 ms answers null until 61,000 ms. An id without a miss counts as 0 and
    // goes on to the search.
    if (this.now() < (this.missing.get(bookId) ?? 0)) return null
    // Nothing is awaited between this look and the `set`, so that two callers can't both begin a
    // search. `find` awaits a file first, so that its `delete` comes after the `set`.
    const running = this.inflight.get(bookId) ?? this.find(bookId)
    this.inflight.set(bookId, running)
    return running
  }

  private async find(bookId: string): Promise<ListenCover | null> {
    const cover = (await this.stored(bookId)) ?? (await this.fetched(bookId))
    if (cover) this.memory.set(bookId, cover)
    else this.missing.set(bookId, this.now() + ASK_AGAIN_MS)
    // Reached after a rejected read or fetch as well, since `stored` and `fetched` turn those into
    // null.
    this.inflight.delete(bookId)
    return cover
  }

  private async stored(bookId: string): Promise<ListenCover | null> {
    for (const type of Object.keys(EXTENSIONS)) {
      const bytes = await readFile(this.pathOf(bookId, type)).catch(() => null)
      if (bytes) return { bytes, type }
    }
    return null
  }

  private async fetched(bookId: string): Promise<ListenCover | null> {
    const cover = await this.options.fetch(bookId).catch(() => null)
    // A type outside the table has no extension to be stored under, so that its cover counts as a
    // miss.
    if (!cover || !Object.hasOwn(EXTENSIONS, cover.type)) return null
    try {
      replaceFile(this.pathOf(bookId, cover.type), cover.bytes, { flush: false })
    } catch {
      // Then it is fetched again after the next start.
    }
    return cover
  }

  private pathOf = (bookId: string, type: string): string =>
    join(this.options.dir, `${bookId}.${EXTENSIONS[type]}`)

  private now(): number {
    return this.options.now?.() ?? Date.now()
  }
}
