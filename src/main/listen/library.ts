import type { ListenGroup, ListenItemRow, ListenListRow } from '@ravvel/contract/core-module'
import { currentListenSource, type ListenChunk, type ListenDraft } from '@ravvel/contract/listen'
import type { ListenFileDraft } from '@ravvel/contract/listen-books'
import { listenDownloadEstimate } from '@ravvel/contract/listen-downloads'
import type { CurrentListenItem } from '../../shared/home/next-thing'
import { lengthOf, listenRows, WORDS_PER_MINUTE } from '../../shared/listen/rows'
import type {
  ListenDownloads as DownloadsView,
  ListenList,
  ListenPage,
  ListenPageRequest,
  ListenPlayback,
  ListenRow,
  OpenedListenItem,
} from '../../shared/records/listen'
import type { Settings } from '../../shared/records/settings'
import { messageOf } from '../message-of'
import { type CoreStore, readAll } from '../store/core'
import type { LongJob } from '../store/hub'
import type { HttpListenApi } from './api'
import { type Books, bookIdOf } from './books'
import type { DeviceChunks } from './device-chunks'
import type { ListenDownloads } from './downloads'
import { type OfflineItem, openItem } from './opening'
import { Recent } from './recent'
import type { Voices } from './voices'

export interface ListenLibraryDeps {
  /** Null when there is no database to keep items in. */
  store(): CoreStore | null
  /** The same for work that takes its time. */
  longJob(): Pick<LongJob, 'store'> | null
  isSignedIn(): boolean
  settings(): Pick<Settings, 'listenAutoDownload' | 'listenRemoveFinished'>
  api: Pick<HttpListenApi, 'chunks' | 'removeBook'>
  books: Books
  voices: Voices
  device: DeviceChunks
  downloads: ListenDownloads
  /** Fetches what will be heard first. */
  prepare(chunkId: string, voice: string): void
  changed(): void
  pokeSync(): void
  log(line: string): void
}

type Draft = ListenDraft | ListenFileDraft

const GROUPS: ReadonlyArray<{ group: ListenGroup; size: number }> = [
  { group: 'in_progress', size: 200 },
  { group: 'up_next', size: 50 },
  { group: 'finished', size: 50 },
]

const MOST_QUERY = 500
/** Nobody plays more in the time for which Home offers to go on. */
const MOST_BEGUN = 20
const MOST_CHUNK_LISTS = 64
const SYNC_WHILE_PLAYING_MS = 60_000

/** The items that the person listens to. */
export class ListenLibrary {
  private readonly chunkLists = new Recent<ListenChunk[]>(MOST_CHUNK_LISTS)
  private syncing: NodeJS.Timeout | undefined
  /** What the player of the Listen screen is doing. */
  playback: ListenPlayback | null = null

  constructor(private readonly deps: ListenLibraryDeps) {}

  /** Something is heard there, or about to be. */
  get isPlaying(): boolean {
    return (this.playback?.status ?? 'paused') !== 'paused'
  }

  /** A page of one group; the cursor says which, and where in it. What a search finds comes all at once. */
  async page({ query = '', cursor = '' }: ListenPageRequest): Promise<ListenPage> {
    const store = this.deps.store()
    const signedIn = this.deps.isSignedIn()
    if (!store) return { signedIn, available: false, rows: [], nextCursor: null }
    const [name = '', inner = ''] = cursor.split(/\|(.*)/s)
    const first = Math.min(GROUPS.length - 1, Math.max(0, Math.floor(Number(name)) || 0))
    const wanted = query.trim().slice(0, MOST_QUERY)
    if (wanted) return { ...(await this.list(wanted)), nextCursor: null }
    const wordsPerMinute = await this.deps.voices.wordsPerMinute()
    for (let at = first; ; at++) {
      const { group, size } = GROUPS[at]!
      const { items, nextCursor } = store.listenRows(group, at === first ? inner : '', size)
      const isLast = at === GROUPS.length - 1
      if (items.length === 0 && !nextCursor && !isLast) continue
      const next = nextCursor ? `${at}|${nextCursor}` : isLast ? null : `${at + 1}|`
      return { signedIn, available: true, rows: this.rowsOf(items, { wordsPerMinute }), nextCursor: next }
    }
  }

  async list(query: string): Promise<ListenList> {
    const signedIn = this.deps.isSignedIn()
    if (!this.deps.store()) return { signedIn, available: false, rows: [] }
    const wordsPerMinute = await this.deps.voices.wordsPerMinute()
    return { signedIn, available: true, rows: this.rowsOf(this.items(), { query, wordsPerMinute }) }
  }

  /** What the person was listening to, the last played first. */
  async begun(): Promise<CurrentListenItem[]> {
    const items = this.deps.store()?.listenRows('in_progress', null, MOST_BEGUN).items ?? []
    if (items.length === 0) return []
    const wordsPerMinute = await this.deps.voices.wordsPerMinute()
    const books = this.deps.books.totals(items)
    return items.map((item) => {
      const { minutes, heard } = lengthOf(item, { wordsPerMinute, book: books.get(item.id) })
      const { id, title, updatedAt } = item
      return { id, title, updatedAt, leftMinutes: minutes * (1 - heard), progress: heard }
    })
  }

  get(id: string): ListenItemRow | null {
    return this.deps.store()?.getListen(id) ?? null
  }

  open(item: ListenItemRow, at: number | undefined, autoplay: boolean): Promise<OpenedListenItem> {
    const { downloads, prepare } = this.deps
    const offline = (id: string) => downloads.complete(id)
    return openItem({ ...this.deps, chunksOf: this.chunksOf, offline, prepare }, item, at, autoplay)
  }

  /** Has the service make an item of a link, a text, a note or a file, and keeps it. */
  async add(make: () => Promise<Draft>): Promise<{ id: string }> {
    const keep = this.keeper()
    if (!keep) throw new Error('Listen needs the core store, which is not present')
    return keep(await make())
  }

  /** Keeps what the service makes for the person who is here now, and for nobody else. Null without a database. */
  keeper(): ((draft: Draft) => { id: string }) | null {
    const store = this.deps.longJob()?.store
    return store?.hasListen ? (draft) => this.keep(store, draft) : null
  }

  private keep(store: CoreStore, draft: Draft): { id: string } {
    const { books, device, settings, downloads } = this.deps
    const { title, text, sourceUrl, chunks } = draft
    const { id } = store.addListen(title, text, sourceUrl)
    if ('book' in draft && draft.book) {
      books.keep(draft.book)
      this.noteBookLengths()
    } else this.chunkLists.set(id, chunks)
    device.note(text, chunks)
    if (settings().listenAutoDownload) void downloads.download(id)
    this.deps.changed()
    return { id }
  }

  /** Saves where the person is. Sync takes the whole item with its text, so while it plays, only once a minute. */
  async saveProgress(id: string, position: number, finished: boolean): Promise<void> {
    const { store, settings, downloads, changed } = this.deps
    store()?.setListenPosition(id, position, finished)
    if (finished && settings().listenRemoveFinished) await downloads.remove(id)
    if (finished || this.playback?.status !== 'playing') this.syncNow()
    else this.syncing ??= setTimeout(() => this.syncNow(), SYNC_WHILE_PLAYING_MS).unref()
    changed()
  }

  /** The player told what it is doing; a place that sync hasn't taken yet goes as soon as it pauses. */
  followPlayback(playback: ListenPlayback | null): void {
    this.playback = playback
    if (this.syncing && playback?.status !== 'playing') this.syncNow()
  }

  restart = (id: string): object => {
    this.deps.store()?.restartListen(id)
    this.deps.changed()
    return {}
  }

  rename(id: string, title: string): { title: string; originalTitle: string | null } | null {
    const item = this.deps.store()?.renameListen(id, title)
    this.deps.changed()
    return item ? { title: item.title, originalTitle: item.originalTitle } : null
  }

  /** The item goes first: should its book stay at the service, or its sound on the disk, nobody sees it any more. */
  remove = async (id: string): Promise<object> => {
    const { api, downloads, changed, store, log } = this.deps
    const bookId = bookIdOf(this.get(id)?.sourceUrl)
    store()?.deleteListen(id)
    this.chunkLists.delete(id)
    if (bookId) api.removeBook(bookId, id).catch(() => {})
    await downloads.remove(id).catch((error) => log(`listen download not removed: ${messageOf(error)}`))
    changed()
    return {}
  }

  /** Forgets what was made of a note. One as long as a book became a book, which stays. */
  async removeNote(noteId: string): Promise<void> {
    const copies = [`ravvel:note/${noteId}`, `ravvel:note/voice/${noteId}`]
    for (const { id, sourceUrl } of this.items()) {
      if (sourceUrl && copies.includes(currentListenSource(sourceUrl))) await this.remove(id)
    }
  }

  /** Home and the service know of a book's length what stands in its item. Those not known yet follow. */
  noteBookLengths(): void {
    try {
      const items = this.items()
      const books = this.deps.books.totals(items)
      for (const { id, wordCount, bodyLength } of items) {
        const { words, chars } = books.get(id) ?? { words: wordCount, chars: bodyLength }
        const isNews = words !== wordCount || chars !== bodyLength
        if (isNews) this.deps.store()?.setListenBookLength(id, words, chars)
      }
    } catch (error) {
      this.deps.log(`listen book lengths not kept: ${messageOf(error)}`)
    }
  }

  async downloadsView(): Promise<DownloadsView> {
    const { downloads, settings, voices } = this.deps
    const wordsPerMinute = (await voices.wordsPerMinute()) ?? WORDS_PER_MINUTE
    const missing = this.missing()
    const books = this.deps.books.totals(missing)
    const words = missing.map(({ id, wordCount }) => {
      const book = books.get(id)
      return { words: book ? Math.round(book.minutes * wordsPerMinute) : wordCount }
    })
    const { listenAutoDownload: auto = false, listenRemoveFinished: removeFinished = false } = settings()
    return {
      count: downloads.ids().length,
      usedBytes: downloads.usedBytes(),
      missing: listenDownloadEstimate(words, wordsPerMinute),
      auto,
      removeFinished,
    }
  }

  downloadAll(): Promise<void> {
    return this.deps.downloads.downloadEach(this.missing().map(({ id }) => id))
  }

  /** All chunks of an item, for listening offline. */
  plan = async (itemId: string, known: OfflineItem | null, signal: AbortSignal): Promise<OfflineItem> => {
    const { books, voices } = this.deps
    const item = this.get(itemId)
    if (!item) throw new Error('This item is gone')
    const voice = known?.voice ?? voices.current()
    const bookId = bookIdOf(item.sourceUrl)
    if (!bookId) return { voice, chunks: await this.chunksOf(item) }
    const manifest = await books.get(bookId)
    const sections = [...(known?.book?.sections ?? [])]
    while (sections.length < manifest.sections.length) {
      signal.throwIfAborted()
      sections.push(await books.section(bookId, sections.length, voice))
    }
    return { voice, chunks: [], book: { manifest, sections } }
  }

  private chunksOf = async (item: ListenItemRow): Promise<ListenChunk[]> => {
    const known = this.chunkLists.get(item.id)
    if (known) return known
    const { chunks } = await this.deps.api.chunks(item.bodyText)
    this.chunkLists.set(item.id, chunks)
    return chunks
  }

  private items(): ListenListRow[] {
    const store = this.deps.store()
    return store ? readAll(({ cursor, limit }) => store.listenRows(null, cursor, limit)) : []
  }

  /** What could still be downloaded. */
  private missing(): ListenListRow[] {
    const here = new Set(this.deps.downloads.ids())
    return this.items().filter(({ id, finishedAt }) => finishedAt === null && !here.has(id))
  }

  private rowsOf(items: ListenListRow[], options: { query?: string; wordsPerMinute?: number }): ListenRow[] {
    const { books, downloads } = this.deps
    return listenRows(items, { ...options, books: books.totals(items) }).map((row) => {
      const download = downloads.stateOf(row.id)
      return download ? { ...row, download } : row
    })
  }

  private syncNow(): void {
    clearTimeout(this.syncing)
    this.syncing = undefined
    this.deps.pokeSync()
  }
}
