import type { PromptAction } from '../../shared/records/meeting'
import type { Autosent, ExportFormat, LocalNote } from '../../shared/records/notes'
import type { Result } from '../../shared/records/result'
import type { NotesApi } from './api'
import type { ComputerCalendar } from './detection/computer-calendar'
import type { MeetingDetectionController } from './detection/detector'
import type { NubHost } from './detection/nub-host'
import type { PromptHost } from './detection/prompt-host'
import type { MeetingController, StartContext } from './meeting'
import type { MeetingPanel } from './panel'
import type { QuickNotes } from './quick-notes'
import type { NoteSharing } from './sharing'
import type { NotesStore } from './store'
import type { NoteUploads } from './uploads'

/** Meeting notes: the objects that do the work, and beside them only what several of them do together. */
export interface Notes {
  store: NotesStore
  api: NotesApi
  uploads: NoteUploads
  meeting: MeetingController
  sharing: NoteSharing
  quickNotes: QuickNotes
  panel: MeetingPanel
  calendar: ComputerCalendar
  offers: MeetingOffers
  /** A note as the person reads it, who may not be its owner. */
  read(id: string): LocalNote | null
  /** Tells the windows, sync and the other computers of a changed note; empty for several. */
  changed(id: string): void
  /** What couldn't be posted by itself, by the note's id, until somebody or something posts it. */
  unposted: Map<string, Autosent>
  /** A note came into a folder, which may have it posted somewhere. */
  filed(id: string): void
  send(id: string, to: 'slack' | 'linear' | 'link'): Promise<Result<{ message: string }>>
  /** Without a format, the person chooses it with the file. */
  export(id: string, format?: ExportFormat): Promise<Result<{ path: string }>>
  /** Whether the app window stands beside calls, from now on. */
  dockPanel(on: boolean): Promise<void>
  dispose(): void
}

/** Notes are offered for calls and calendar meetings, and a recording stays in sight. */
export interface MeetingOffers {
  detector: MeetingDetectionController
  prompt: PromptHost
  nub: NubHost
  act(action: PromptAction): void
  silence(bundleId: string): void
  /** Shows what the prompt looks like. */
  preview(): Promise<void>
  /** What the prompt knows of the call whose notes begin with this title or event. */
  promptedStart(title: string, eventId: string | null): StartContext
  /** Opens a link of a meeting; calls open in their own application. */
  openLink(url: string): Promise<void>
}
