import type { ListenItemRow } from '@ravvel/contract/core-module'
import type {
  ListenChunk,
  ListenChunkTimings,
  ListenKind,
  ListenVoice,
  ListenVoices,
} from '@ravvel/contract/listen'
import type { ListenBook } from '@ravvel/contract/listen-books'

// Positions are offsets into a text, in UTF-16 code units. Playing times hold for normal speed.

/** How far items were heard: the library's headings, in their order. Pages translate them. */
export type ListenGroupName = 'In progress' | 'Not started' | 'Finished'

/** An item's copy for listening offline. */
export type ListenDownloadState =
  /** `percent`: whole, from 0 to 100. */
  | { state: 'downloading'; percent: number }
  /** `device`: nothing had to be fetched, for the computer's own voice reads the whole item. */
  | { state: 'downloaded'; device: boolean }
  /** `limit`: the week's free listening is used up. `failed` also stands for a download that the person stopped. */
  | { state: 'paused'; percent: number; reason: 'limit' | 'signed_out' | 'failed' }

/** One item as the library lists it. */
export interface ListenRow {
  id: string
  title: string
  /** The title that it came with; null unless the person gave it another. */
  originalTitle: string | null
  /** What it was made from, as it is stored: an address, or "ravvel:…"; null for pasted text. */
  sourceUrl: string | null
  kind: ListenKind
  /** The line under the title: where it is from and the day it was added, translated. */
  from: string
  /** The website of an article; null for everything else. */
  host: string | null
  faviconUrl: string | null
  /** The whole percentage heard; null unless it is in progress and its length is known. */
  at: number | null
  /** The time left while it is in progress, or else its whole length, as a translated text; empty while unknown. */
  left: string
  group: ListenGroupName
  /** For stored books and files alone, once their length is known. */
  bookId?: string
  /** Whether the book has a cover; comes with `bookId`. */
  cover?: boolean
  /** Absent when nothing of it was downloaded. */
  download?: ListenDownloadState
}

export interface ListenList {
  signedIn: boolean
  /** False when this computer has no database to keep items in. */
  available: boolean
  /** By group; the last played first in "In progress", the newest first in the others. */
  rows: ListenRow[]
}

export interface ListenPageRequest {
  query?: string
  /** The `nextCursor` of the page before; absent for the first. */
  cursor?: string
}

export interface ListenPage extends ListenList {
  /** Null after the last page. */
  nextCursor: string | null
}

/** The book that an opened item belongs to; every offset counts from the book's start. */
export interface OpenedBook
  extends Pick<
    ListenBook,
    'id' | 'title' | 'author' | 'format' | 'chars' | 'minutes' | 'cover' | 'chapters' | 'sections'
  > {
  /** The service still reads a large file, and more sections follow; absent otherwise. */
  processing?: true
  /** The section that is open, and where it starts. */
  sectionIndex: number
  sectionStart: number
  positionChars: number
}

/** All that the player needs to start. */
export interface OpenedListenItem {
  /**
   * The item, which goes on at `positionChars`. For a book, `bodyText` is the text of the open section alone,
   * `positionChars` counts from its start, and `finishedAt` is null when a certain place was asked for.
   */
  entry: ListenItemRow
  /** The pieces of `entry.bodyText`, with offsets into it. */
  chunks: ListenChunk[]
  /** The id of the voice to play in. */
  voice: string
  /** Empty when the list couldn't be had in time. */
  voices: ListenVoice[]
  /** The default voice of each language; null without a list. */
  defaults: ListenVoices['defaults'] | null
  /** For books alone: whether to play at once. */
  autoplay?: boolean
  /** For stored books and files alone. */
  book?: OpenedBook
}

/** "missing": there are no timings and never will be, so the player estimates. "error": it may work next time. */
export type ListenTimingsAnswer =
  { status: 'ok'; timings: ListenChunkTimings } | { status: 'missing' } | { status: 'error' }

/** The voices to choose from; `current` is the id of the one that reads now. */
export interface VoiceChoice extends ListenVoices {
  current: string
}

/** What the person keeps for listening offline. */
export interface ListenDownloads {
  count: number
  usedBytes: number
  /** The unfinished items that aren't downloaded, and about how many bytes they would take. */
  missing: { items: number; bytes: number }
  /** Whether new items are downloaded by themselves. */
  auto: boolean
  /** Whether a download goes once its item was heard to the end. */
  removeFinished: boolean
}

/** A book's cover; `type` is its media type. */
export interface ListenCover {
  bytes: Uint8Array
  type: string
}

/** What the player of the Listen screen is doing, for the tray. */
export interface ListenPlayback {
  /** The item's id. */
  id: string
  title: string
  status: 'loading' | 'playing' | 'paused'
}
