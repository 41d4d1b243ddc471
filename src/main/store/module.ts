import { existsSync } from 'node:fs'
import { createRequire } from 'node:module'
import type { ImportSource, StyleKind, StyleTone, Visibility } from '../../shared/records/library'
import { messageOf } from '../message-of'

/** The workspace that a call works in, and the person who makes it. */
export interface Scope {
  workspaceId: string
  ownerId: string
}

export interface CoreIdentity {
  personId: string
  workspaceId: string
  deviceId: string
}

export interface CorePageRequest {
  limit: number
  cursor?: string
}

/** `before`: only dictations made earlier than this. */
export interface CoreHistoryRequest extends CorePageRequest {
  before?: number
}

export interface CorePage<T> {
  items: T[]
  nextCursor?: string | null
}

export interface DictationInput {
  rawText: string
  formattedText: string
  language?: string
  appName?: string
  appBundleId?: string
  durationMs: number
  audioPath?: string
  styleKind?: string
  createdAt?: number
}

type Nullable<T> = { [K in keyof T]: T[K] | null }

export interface DictationRow
  extends Nullable<Pick<DictationInput, 'language' | 'appName' | 'appBundleId' | 'audioPath' | 'styleKind'>> {
  id: string
  rawText: string
  formattedText: string
  durationMs: number
  createdAt: number
  deviceId?: string | null
  deletedAt?: number | null
}

interface EntryRow {
  id: string
  visibility: Visibility
  ownerId: string
  createdAt: number
}

export interface CoreWordRow extends EntryRow {
  text: string
}

export interface CoreSnippetRow extends EntryRow {
  phrase: string
  expansion: string
}

export interface CoreStyleRow {
  id: string
  kind: StyleKind
  tone: StyleTone
  options: string
}

export interface SettingRow {
  id: string
  key: string
  value: string
  /** Empty or absent for a setting of the whole account. */
  deviceId?: string | null
}

export type ListenGroup = 'in_progress' | 'up_next' | 'finished'

export interface ListenItemRow {
  id: string
  title: string
  bodyText: string
  sourceUrl: string | null
  wordCount: number
  positionChars: number
  finishedAt: number | null
  createdAt: number
  updatedAt: number
  originalTitle: string | null
}

export interface NoteInput {
  kind: 'meeting' | 'voice'
  title: string
  bodyText: string
  transcript: string
  folderId?: string
  startedAt?: number
  endedAt?: number
}

export interface NoteChange {
  title?: string
  bodyText?: string
  transcript?: string
  /** Empty for no folder. */
  folderId?: string
  visibility?: 'private' | 'people' | 'shared'
}

export interface CoreNoteRow {
  id: string
  workspaceId: string
  ownerId: string
  kind: 'meeting' | 'voice'
  title: string
  bodyText: string
  transcript: string
  folderId: string | null
  visibility: 'private' | 'people' | 'shared'
  startedAt: number | null
  endedAt: number | null
  createdAt: number
  updatedAt: number
}

export interface FolderRow {
  id: string
  workspaceId: string
  name: string
}

export interface HomeRequest {
  nowMs: number
  /** Positive east of UTC. */
  utcOffsetMinutes: number
  gridDays: number
}

export interface CoreTimeSaved {
  totalMs: number
  sinceMs: number | null
  last7DaysMs: number
  streakDays: number
  days: { dayStartMs: number; dictations: number; words: number; savedMs: number; level: number }[]
}

interface Breakdown {
  totalMs: number
  dictationMs: number
  listenMs: number
  notesMs: number
}

interface WindowStats {
  dictationCount: number
  words: number
  durationMs: number
  wpm: number
  activeDays: number
}

export interface CoreHomeSummary {
  week: Breakdown
  month: Breakdown
  allTime: Breakdown
  sinceMs?: number | null
  typingWpm: number
  listenRatePct: number
  notes: { meetingCount: number; meetingDurationMs: number; writtenWords: number; quickNoteCount: number }
  listen: { listenedMs: number; wordsListened: number; articleCount: number; savedCount: number }
  stats?: {
    week: WindowStats
    month: WindowStats
    allTime: WindowStats
    currentStreakDays: number
    longestStreakDays: number
  }
  preferredRange: string
  dictationCount: number
  dictationWords: number
  dictationDurationMs: number
}

export type CompetitorSource = 'wispr_flow' | 'typeless'

export interface DetectedSource extends ImportSource {
  source: CompetitorSource
}

export interface CompetitorChoice {
  source: CompetitorSource
  customDir?: string
  includeDictionary: boolean
  includeSnippets: boolean
  includeNotes: boolean
  includeHistory: boolean
}

export interface CompetitorReport {
  source: CompetitorSource
  wordsImported: number
  snippetsImported: number
  notesImported: number
  historyImported: number
}

/** An open database file. A refusal throws; its message begins with "conflict", "invalid" or "not found". */
export interface CoreHandle {
  localScope(): Scope
  localIdentity(): CoreIdentity
  close?(): void

  addDictation(scope: Scope, input: DictationInput): DictationRow
  listDictations(scope: Scope, page: CoreHistoryRequest): CorePage<DictationRow>
  searchDictationsPage?(scope: Scope, query: string, page: CorePageRequest): CorePage<DictationRow>
  getDictation(id: string): DictationRow
  deleteDictation(id: string): void
  /** In one transaction; unknown ones don't matter. */
  deleteDictations?(ids: string[]): void
  /** The recordings of dictations that another device deleted; each is named once. */
  takeLeftRecordings?(): string[]

  listWords(scope: Scope, page: CorePageRequest): CorePage<CoreWordRow>
  addWord(scope: Scope, text: string, visibility: Visibility): CoreWordRow
  updateWord(id: string, text: string, visibility: Visibility): CoreWordRow
  deleteWord(id: string): void

  listSnippets(scope: Scope, page: CorePageRequest): CorePage<CoreSnippetRow>
  snippetsForDictation(scope: Scope): CoreSnippetRow[]
  addSnippet(scope: Scope, phrase: string, expansion: string, visibility: Visibility): CoreSnippetRow
  updateSnippet(id: string, phrase: string, expansion: string, visibility: Visibility): CoreSnippetRow
  deleteSnippet(id: string): void

  listStyles(scope: Scope): CoreStyleRow[]
  setStyle(scope: Scope, kind: StyleKind, tone: StyleTone, options: string): CoreStyleRow
  deleteStyle?(id: string): void

  getSetting(ownerId: string, key: string): SettingRow | null | undefined
  setSetting(ownerId: string, key: string, value: string, thisDevice: boolean): unknown
  listSettings?(ownerId: string): SettingRow[]
  deleteSetting?(rowId: string): void
  settingsOfEveryDevice?(ownerId: string, key: string): SettingRow[]

  addListenItem?(scope: Scope, title: string, bodyText: string, sourceUrl: string | null): ListenItemRow
  listListenItems(scope: Scope, group: ListenGroup | null, page: CorePageRequest): CorePage<ListenItemRow>
  searchListenItems?(
    scope: Scope,
    query: string,
    group: ListenGroup | null,
    page: CorePageRequest,
  ): CorePage<ListenItemRow>
  getListenItem(id: string): ListenItemRow
  setListenPosition?(id: string, positionChars: number, finished: boolean): void
  restartListenItem(id: string): void
  renameListenItem(id: string, title: string): ListenItemRow
  deleteListenItem?(id: string): void

  addNote(scope: Scope, input: NoteInput, id?: string): CoreNoteRow
  updateNote(id: string, change: NoteChange): CoreNoteRow
  getNote(id: string): CoreNoteRow
  listNotes(scope: Scope, page: CorePageRequest): CorePage<CoreNoteRow>
  /** The folder "" holds the notes that are in none; null stands for any kind, folder or text. */
  listNotesFiltered?(
    scope: Scope,
    kind: string | null,
    folderId: string | null,
    query: string | null,
    page: CorePageRequest,
  ): CorePage<CoreNoteRow>
  countNotes?(scope: Scope, kind: string | null, folderId: string | null): number
  deleteNote(id: string): void
  addFolder(scope: Scope, name: string, visibility: Visibility): FolderRow
  listFolders(scope: Scope, page: CorePageRequest): CorePage<FolderRow>
  renameFolder?(id: string, name: string): FolderRow
  deleteFolder?(id: string): void

  timeSaved(scope: Scope, request: HomeRequest): CoreTimeSaved
  homeSummary?(scope: Scope, request: HomeRequest): CoreHomeSummary
  importCompetitor?(request: CompetitorChoice & { personId: string; workspaceId: string }): CompetitorReport
}

export interface SyncStatus {
  /** Moves whenever the cloud changed rows of this file. */
  changes: number
  lastSyncedAt?: number
  /** How many changes wait to be sent. */
  pending: number
  /** "error" and "offline" mean that it isn't syncing. */
  state: string
  error?: string
}

export interface SyncClientHandle {
  start(): void
  stop(): void
  status(): SyncStatus
  requestSync(): void
  syncNow(): Promise<unknown>
  setAccessToken(token: string): void
}

export interface SyncConfig {
  baseUrl: string
  accessToken: string
  personId: string
  workspaceId: string
  live: true
}

/** The component that keeps the database: loaded by its path, so that another build of it can take its place. */
export interface CoreModule {
  Store: { open(path: string): CoreHandle }
  SyncClient?: { create(handle: CoreHandle, config: SyncConfig): SyncClientHandle }
  detectCompetitors?(): DetectedSource[]
  inspectCompetitorPath?(folder: string): DetectedSource[]
}

/** The first of the paths that exists and loads; null leaves the application with its plain History file. */
export function loadCoreModule(
  paths: readonly (string | undefined)[],
  log: (line: string) => void,
): CoreModule | null {
  for (const path of paths) {
    if (!path || !existsSync(path)) continue
    try {
      const loaded = createRequire(path)(path)
      if (typeof loaded?.Store?.open === 'function') return loaded
      log(`the core module at ${path} has no store`)
    } catch (error) {
      log(`the core module at ${path} did not load: ${messageOf(error)}`)
    }
  }
  return null
}
