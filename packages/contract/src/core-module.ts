import type { HomeListenSummary, HomeNotesSummary, HomeWindowStats, TimeSavedBreakdown } from './home'
import type { StyleCategory, Tone } from './styles'
import type { NoteVisibility, Visibility } from './sync'

/*
 * The calls of the core module, which keeps a person's rows in SQLite files. The application loads it by its path, so
 * that another build of it can take its place; such a build may lack the optional calls.
 *
 * Calls are synchronous, but for those that bring data from other applications. A refusal throws an error whose message begins with "conflict", "invalid" or "not found"; for
 * a file that can't be opened, it begins with "damaged" or, when a newer version has written it, with "newer".
 */

export interface CoreModule {
  Store: { open(path: string): CoreHandle }
  SyncClient?: { create(handle: CoreHandle, config: SyncConfig): SyncClientHandle }
  detectCompetitors?(): Promise<DetectedSource[]>
  inspectCompetitorPath?(folder: string): Promise<DetectedSource[]>
}

/** An open database file. */
export interface CoreHandle
  extends DictationCalls,
    LibraryCalls,
    SettingCalls,
    ListenCalls,
    NoteCalls,
    HomeCalls,
    ImportCalls {
  localScope(): Scope
  /** `account`: the person who has signed in with this file, if anybody has. */
  localIdentity(): CoreIdentity & { account?: string }
  close?(): void
}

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
  cursor?: string | null
}

export interface CorePage<T> {
  items: T[]
  nextCursor?: string | null
}

type Nullable<T> = { [K in keyof T]: T[K] | null }

export interface DictationCalls {
  addDictation(scope: Scope, input: DictationInput): DictationRow
  listDictations(scope: Scope, page: CoreHistoryRequest): CorePage<DictationRow>
  /** Every word of the query must occur, in the text as spoken, as written, or in the application's name. */
  searchDictationsPage?(scope: Scope, query: string, page: CorePageRequest): CorePage<DictationRow>
  /** What the newest dictations add up to, apart for each application and style. */
  sumDictations?(scope: Scope, range: DictationRange): DictationSums[]
  getDictation(id: string): DictationRow
  deleteDictation(id: string): void
  /** In one transaction; unknown ones don't matter. */
  deleteDictations?(ids: string[]): void
  /** Where the person's dictations are. */
  dictationWorkspaces?(ownerId: string): string[]
  /** Deletes, as they come, the dictations of the workspace that a first sync has yet to bring. */
  deleteComingDictations?(scope: Scope): void
  /** The recordings of dictations that another device deleted; each is named once. */
  takeLeftRecordings?(): string[]
  /** The recordings of all dictations in the file, whoever made them. */
  recordings?(): string[]
}

/** `before`: only dictations made earlier than this. */
export interface CoreHistoryRequest extends CorePageRequest {
  before?: number
}

/** At most `limit` dictations, the newest of those made from `from` on and earlier than `before`. */
export interface DictationRange {
  limit: number
  from?: number
  before?: number
}

export interface DictationSums {
  appName: string | null
  appBundleId: string | null
  styleKind: string | null
  dictations: number
  /** How many of them were taken over from another application. */
  imported?: number
  words: number
  durationMs: number
  /** Of those alone that are long enough to tell how fast somebody speaks. */
  timedWords: number
  timedMs: number
}

/** What History knows of a dictation besides its text; a detail that nothing is known of is absent. */
export interface DictationDetails {
  language?: string
  appName?: string
  /** The bundle or executable identifier of that application. */
  appBundleId?: string
  styleKind?: string
  /** The recording, when it is on this computer. */
  audioPath?: string
}

export interface DictationInput extends DictationDetails {
  rawText: string
  formattedText: string
  durationMs: number
  createdAt?: number
}

export interface DictationRow extends Nullable<DictationDetails> {
  id: string
  rawText: string
  formattedText: string
  durationMs: number
  createdAt: number
  deviceId?: string | null
  deletedAt?: number | null
}

export interface LibraryCalls {
  listWords(scope: Scope, page: CorePageRequest): CorePage<CoreWordRow>
  /** As many as `listWords` lists in all. */
  countWords?(scope: Scope): number
  addWord(scope: Scope, text: string, visibility: Visibility): CoreWordRow
  updateWord(id: string, text: string, visibility: Visibility): CoreWordRow
  deleteWord(id: string): void

  listSnippets(scope: Scope, page: CorePageRequest): CorePage<CoreSnippetRow>
  snippetsForDictation(scope: Scope): CoreSnippetRow[]
  addSnippet(scope: Scope, phrase: string, expansion: string, visibility: Visibility): CoreSnippetRow
  updateSnippet(id: string, phrase: string, expansion: string, visibility: Visibility): CoreSnippetRow
  deleteSnippet(id: string): void

  listStyles(scope: Scope): CoreStyleRow[]
  setStyle(scope: Scope, kind: StyleCategory, tone: Tone, options: string): CoreStyleRow
  deleteStyle?(id: string): void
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
  kind: StyleCategory
  tone: Tone
  options: string
}

/** Settings that follow the account; those with a device id tell of one device only. */
export interface SettingCalls {
  /** This device's own value comes before the account's. */
  getSetting(ownerId: string, key: string): SettingRow | null | undefined
  setSetting(ownerId: string, key: string, value: string, thisDevice: boolean): unknown
  listSettings?(ownerId: string): SettingRow[]
  deleteSetting?(rowId: string): void
  settingsOfEveryDevice?(ownerId: string, key: string): SettingRow[]
}

export interface SettingRow {
  id: string
  key: string
  value: string
  /** Empty or absent for a setting of the whole account. */
  deviceId?: string | null
}

/** No group means all of them. */
export interface ListenCalls {
  addListenItem?(scope: Scope, title: string, bodyText: string, sourceUrl: string | null): ListenItemRow
  listListenItems(scope: Scope, group: ListenGroup | null, page: CorePageRequest): CorePage<ListenItemRow>
  searchListenItems?(
    scope: Scope,
    query: string,
    group: ListenGroup | null,
    page: CorePageRequest,
  ): CorePage<ListenItemRow>
  /** The same lists without the texts, which can be as long as books; an empty query finds everything. */
  listListenRows?(
    scope: Scope,
    query: string,
    group: ListenGroup | null,
    page: CorePageRequest,
  ): CorePage<ListenListRow>
  getListenItem(id: string): ListenItemRow
  /** It asks for no sync: a place moves every few seconds while the item plays, and the whole text goes with it. */
  setListenPosition?(id: string, positionChars: number, finished: boolean): void
  /** Of the whole book that an item is. The item counts as unchanged, and no sync is asked for. */
  setListenBookLength?(id: string, words: number, chars: number): void
  restartListenItem(id: string): void
  /** An empty title brings back the one that the item came with. */
  renameListenItem(id: string, title: string): ListenItemRow
  deleteListenItem?(id: string): void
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

/** `wordCount` and `bodyLength` are those of the whole book, where they have been set. */
export interface ListenListRow extends Omit<ListenItemRow, 'bodyText'> {
  bodyLength: number
}

export interface NoteCalls {
  addNote(scope: Scope, input: NoteInput, id?: string): CoreNoteRow
  updateNote(id: string, change: NoteChange): CoreNoteRow
  getNote(id: string): CoreNoteRow
  /** The note that began last comes first. */
  listNotes(scope: Scope, page: CorePageRequest): CorePage<CoreNoteRow>
  /** The folder "" holds the notes that are in none; null stands for any kind, folder or text. */
  listNotesFiltered?(
    scope: Scope,
    kind: string | null,
    folderId: string | null,
    query: string | null,
    page: CorePageRequest,
  ): CorePage<CoreNoteRow>
  /** The same list without the texts: a meeting's transcript is as long as a book. */
  listNoteHeads?(
    scope: Scope,
    kind: string | null,
    folderId: string | null,
    query: string | null,
    page: CorePageRequest,
  ): CorePage<CoreNoteHead>
  countNotes?(scope: Scope, kind: string | null, folderId: string | null): number
  deleteNote(id: string): void
  /** Takes a note of the person's own out of a workspace that they have left; nobody else sees it then. */
  moveNote?(id: string, workspaceId: string): void
  /** Those of them that were deleted, on whatever device. */
  deletedNotes?(ids: string[]): string[]

  addFolder(scope: Scope, name: string, visibility: Visibility): FolderRow
  listFolders(scope: Scope, page: CorePageRequest): CorePage<FolderRow>
  renameFolder?(id: string, name: string): FolderRow
  deleteFolder?(id: string): void
}

interface NoteInput {
  kind: 'meeting' | 'voice'
  title: string
  bodyText: string
  transcript: string
  folderId?: string
  startedAt?: number
  endedAt?: number
}

/** The folder "" means none. */
export interface NoteChange extends Partial<Omit<NoteInput, 'kind'>> {
  visibility?: NoteVisibility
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
  visibility: NoteVisibility
  startedAt: number | null
  endedAt: number | null
  createdAt: number
  updatedAt: number
}

export type CoreNoteHead = Omit<CoreNoteRow, 'bodyText' | 'transcript'>

export interface FolderRow {
  id: string
  workspaceId: string
  name: string
}

interface HomeCalls {
  timeSaved(scope: Scope, request: HomeRequest): CoreTimeSaved
  homeSummary?(scope: Scope, request: HomeRequest): CoreHomeSummary
}

export interface HomeRequest {
  nowMs: number
  /** Positive east of UTC. */
  utcOffsetMinutes: number
  /** How many days the activity grid holds, the last one today. */
  gridDays: number
}

export interface CoreTimeSaved {
  totalMs: number
  sinceMs: number | null
  last7DaysMs: number
  streakDays: number
  days: { dayStartMs: number; dictations: number; words: number; savedMs: number; level: number }[]
}

export interface CoreHomeSummary {
  week: TimeSavedBreakdown
  month: TimeSavedBreakdown
  allTime: TimeSavedBreakdown
  sinceMs?: number | null
  typingWpm: number
  listenRatePct: number
  notes: HomeNotesSummary
  listen: HomeListenSummary
  stats?: {
    week: HomeWindowStats
    month: HomeWindowStats
    allTime: HomeWindowStats
    currentStreakDays: number
    longestStreakDays: number
  }
  preferredRange: string
  dictationCount: number
  dictationWords: number
  dictationDurationMs: number
}

export interface ImportCalls {
  /**
   * Takes over what isn't here yet, and tells again and again what it has taken so far; the caller gets its turn in
   * between. An import that broke off can be begun again.
   */
  importCompetitor?(
    request: CompetitorChoice & { personId: string; workspaceId: string },
  ): AsyncIterable<CompetitorReport>
}

export type CompetitorSource = 'wispr_flow' | 'typeless'

export interface DetectedSource {
  source: CompetitorSource
  detectedPath: string
  dictionaryCount: number
  snippetsCount: number
  notesCount: number
  historyCount: number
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

export interface SyncConfig {
  baseUrl: string
  accessToken: string
  personId: string
  workspaceId: string
  /** Hear from the service at once when another device changed something. */
  live: boolean
  /** The application's way to the service, which knows the person's proxies; the module's own without it. */
  fetch?(url: string, init?: RequestInit): Promise<Response>
}

export interface SyncClientHandle {
  start(): void
  stop(): void
  status(): SyncStatus
  /** Calls when rows came and after each cycle, whatever became of it. A module without it is asked again and again. */
  onNews?(listener: () => void): void
  requestSync(): void
  syncNow(): Promise<unknown>
  setAccessToken(token: string): void
}

export interface SyncStatus {
  /** Moves whenever the cloud changed rows of this file. */
  changes: number
  /** Perhaps in an earlier run. */
  lastSyncedAt?: number
  /** What the service's clock shows now; known once this client has completed a sync. */
  serviceTime?: number
  /** How many changes wait to be sent. */
  pending: number
  /** "error" and "offline" mean that it isn't syncing. */
  state: string
  error?: string
}
