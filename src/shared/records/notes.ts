import type { Refusal } from './result'

export type NoteRow = { id: string; title: string } & Record<string, unknown>
export type NoteFolder = { id: string; name: string } & Record<string, unknown>
export type Note = { id: string; title: string } & Record<string, unknown>

export interface NotesListRequest {
  cursor?: string
  query?: string
  kind?: 'meeting' | 'voice'
  folderId?: string
  unfiled?: boolean
}

export interface NotesList {
  signedIn: boolean
  rows: NoteRow[]
  folders: NoteFolder[]
}

export interface NoteCounts {
  all: number
  meetings: number
  quickNotes: number
  unfiled: number
  byFolder: Record<string, number>
}

export interface NotesPage extends NotesList {
  nextCursor: string | null
  /** Comes with the first page, from a store that can count. */
  counts?: NoteCounts | null
  scopeCounts?: Record<string, number> | null
}

export type NoteAnswer = ({ ok: true } & Record<string, unknown>) | Refusal

/** The calendar event and title that a new meeting note starts with. */
export interface MeetingContext {
  title: string
  calendarEvent?: Record<string, unknown> | null
}

export type DetectedMeeting = { key: string } & Record<string, unknown>
export type AutoStopped = { id: string } & Record<string, unknown>
export type MeetingLiveState = Record<string, unknown>
export type EnhanceEvent = { id: string } & Record<string, unknown>
export type NubState = Record<string, unknown>

export interface Autosent {
  id: string
  provider: string
  targetName: string
  url: string | null
  error: string | null
}

export interface QuickDictation {
  noteId: string
  phase: string
  message: string | null
}
