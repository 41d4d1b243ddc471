import type {
  ConnectionProvider,
  EnhancedLine,
  EnhanceTemplateId,
  MeetingSpeaker,
  ShareVisibility,
  TranscriptLine,
  Writeup,
} from '@ravvel/contract/notes'
import type { NoteVisibility } from '@ravvel/contract/sync'
import type { NoteCalendarEvent } from './calendar'

/** A meeting records the microphone and the computer's sound. "voice" is the microphone alone, or a typed quick note. */
export type NoteKind = 'meeting' | 'voice'

/**
 * After the recording a note is `writing` until its write-up is there, however long the service can't be reached.
 * `failed` waits for the person to try again. A quick note is `done` from the start.
 */
type NoteStatus = 'recording' | 'paused' | 'writing' | 'done' | 'failed'

/** The files that a note is exported to. */
export const EXPORT_FORMATS = ['pdf', 'docx', 'md'] as const
export type ExportFormat = (typeof EXPORT_FORMATS)[number]

/** A note as this computer keeps it and as pages get it. Moments are Unix milliseconds. */
export interface LocalNote {
  id: string
  workspaceId: string
  ownerId: string
  kind: NoteKind
  /** Empty while the person gave none: then the kind's default title is shown. */
  title: string
  /** What the person typed, as Markdown; the whole body of a quick note. */
  typed: string
  status: NoteStatus
  startedAt: number
  endedAt: number | null
  /** Without the pauses. */
  recordedMs: number
  /** In the order of their indexes; empty once the note is finished. */
  chunks: NoteChunk[]
  /** How many chunks the recording made; known when it has ended. A recording that goes on counts from there. */
  expectedChunks?: number
  /** In the order of time. */
  transcript: TranscriptLine[]
  writeup: Writeup | null
  /** The write-up line by line, as it streams in and as it is shown; `writeup` has its structure. */
  enhancedLines?: EnhancedLine[]
  /** What the person calls the other side, for lines without a voice of their own. */
  themName?: string
  speakers?: MeetingSpeaker[]
  /** Read from the call's window: suggestions for naming the voices, and nothing more. */
  callNames?: string[]
  /** In which applications there were calls while it was recorded. */
  callApps?: string[]
  /** The shape of the last write-up. */
  template?: EnhanceTemplateId
  shareUrl?: string | null
  shareToken?: string | null
  /** Who may open the share link, whatever `visibility` says. */
  shareVisibility?: ShareVisibility
  shareAllowChat?: boolean
  shareShowTranscript?: boolean
  /** The indexes of the write-up's action items that are done. */
  ticked: number[]
  /** Null or empty: in no folder. */
  folderId: string | null
  visibility?: NoteVisibility
  calendarEvent?: NoteCalendarEvent
  /** The service knows the note. */
  created: boolean
  /** Why the write-up is stuck or failed: a sentence to show as it is. */
  problem: string | null
  updatedAt: number
}

/** A piece of the recording on its way to the service. */
export interface NoteChunk {
  /** Counts over the whole note, however often the recording began again. */
  index: number
  path: string
  /** From the note's start, in recorded time. */
  startMs: number
  seconds: number
  uploaded: boolean
  /** Failed uploads. */
  tries: number
  /** The service won't take it; its sound stays on this computer. */
  leftOut?: boolean
}

export interface NoteFolder {
  id: string
  workspaceId: string
  name: string
}

/** A note in the list; every text is ready to show. */
export interface NoteListRow {
  id: string
  kind: NoteKind
  /** The note's title, or its kind's default. */
  title: string
  /** The first lines, what the note is doing just now, or the text around what was searched. */
  preview: string
  /** "Ana, Jonas, Priya +2"; empty when nobody is known. */
  people: string
  /** "24 min"; empty when nothing was recorded. */
  length: string
  /** When it began. */
  at: number
  status: NoteStatus
  /** The folder's name. */
  folder: string | null
  folderId: string | null
  visibility: NoteVisibility
  mine: boolean
}

export interface NotesList {
  /** The person's notes are open. Without, there are no rows and no folders. */
  signedIn: boolean
  /** Newest first. */
  rows: NoteListRow[]
  folders: NoteFolder[]
}

export interface NotesPageRequest {
  /** The last answer's `nextCursor`; none for the first page. */
  cursor?: string | null
  query?: string
  /** None for both. */
  kind?: NoteKind | null
  /** None for every folder. */
  folderId?: string | null
  /** Only notes that are in no folder. */
  unfiled?: boolean
}

/**
 * Fifty rows at most. Counts come with the first page only: they are null after it and from a store that can't count,
 * and absent while nobody's notes are open.
 */
export interface NotesPage extends NotesList {
  nextCursor: string | null
  /** Of all notes, whatever was asked for. */
  counts?: NoteCounts | null
  /** Of the folder that was asked for, whatever the kind and the query. */
  scopeCounts?: NoteScopeCounts | null
}

export interface NoteCounts {
  all: number
  meetings: number
  quickNotes: number
  unfiled: number
  /** By the folder's id. */
  byFolder: Record<string, number>
}

export interface NoteScopeCounts {
  all: number
  meeting: number
  voice: number
}

export interface NewQuickNote {
  typed?: string
  title?: string
  folderId?: string | null
}

/** How a write-up comes along. */
export interface EnhanceEvent {
  /** The note's id. */
  id: string
  /** Null when it is over. */
  phase: 'analyzing' | 'enhancing' | null
  /** All lines so far. After a failure, those that the note had before. */
  lines: EnhancedLine[]
  /** The last event of this write-up. */
  done: boolean
  /** Why it failed: a sentence to show as it is. */
  error: string | null
  /** The shape asked for; not every failure names it. */
  template?: EnhanceTemplateId
}

/** A note was posted to its folder's place by itself, or failed to be. */
export interface Autosent {
  /** The note's id. */
  id: string
  provider: ConnectionProvider
  /** Empty when unknown. */
  targetName: string
  /** The post's address. */
  url: string | null
  /** Why posting failed: a sentence to show as it is. */
  error: string | null
}

/** A place in a connected tool: a channel, a page, a contact or a deal. */
export interface SendTarget {
  id: string
  name: string
}

/** One dictation whose text goes into a quick note. */
export interface QuickDictation {
  noteId: string
  /** `idle` when it has ended. */
  phase: 'listening' | 'polishing' | 'idle'
  /** Why it ended without text; only with `idle`. */
  message: string | null
}
