import type { ToolConnection } from '@ravvel/contract/ai-tools'
import type { CalendarAttendee } from '@ravvel/contract/calendar'
import type { CompetitorChoice } from '@ravvel/contract/core-module'
import type { HomeTimeRange } from '@ravvel/contract/home'
import type {
  ListenAskAnswer,
  ListenAskRequest,
  ListenBookSearch,
  ListenMark,
} from '@ravvel/contract/listen-books'
import type {
  AskAcrossAnswer,
  AskAnswer,
  AttendeeSendState,
  ConnectionProvider,
  ConnectionsList,
  EnhanceTemplateId,
  FolderSend,
  FollowUpEmailResponse,
  NoteShareState,
  SendNoteResult,
  SendTargets,
  UpdateNoteShareRequest,
} from '@ravvel/contract/notes'
import type { CategoryInstructions, CustomStyleTry, CustomStyleTryResult } from '@ravvel/contract/styles'
import type { AccountDeletion } from '@ravvel/contract/web'
import type { UpdateWorkspace } from '@ravvel/contract/workspaces'
import type { AccountView, EmailStartAnswer, PhotoAnswer, PhotoTarget, SignInAnswer } from './records/account'
import type {
  ActivityReport,
  AnalyticsBoot,
  AppStatus,
  HitRect,
  PageErrorReport,
  ReleaseNotes,
  Theme,
  UpdateState,
} from './records/app'
import type { BarReadCommand, BarReadReport, BarView } from './records/bar'
import type { AppleCalendarState, ConnectedCalendar, NoteCalendarEvent } from './records/calendar'
import type { HistoryItem, HistoryPage, HistoryPageRequest, HistorySources } from './records/history'
import type { HomeView, InsightsView } from './records/home'
import type {
  ImportReport,
  ImportSource,
  LibraryAnswer,
  LibraryView,
  ListedEntry,
  ListOutcome,
  StyleFormatting,
  StyleKind,
  StyleOptions,
  StyleTone,
  Visibility,
} from './records/library'
import type {
  ListenCover,
  ListenDownloadState,
  ListenDownloads,
  ListenList,
  ListenPage,
  ListenPageRequest,
  ListenPlayback,
  ListenTimingsAnswer,
  OpenedListenItem,
  VoiceChoice,
} from './records/listen'
import type {
  AutoStoppedInfo,
  DetectedMeeting,
  MeetingContext,
  MeetingLiveState,
  NubAction,
  NubState,
  PromptAction,
  StartNoteAnswer,
  SystemAudioNeed,
} from './records/meeting'
import type {
  Autosent,
  EnhanceEvent,
  ExportFormat,
  LocalNote,
  NewQuickNote,
  NoteFolder,
  NoteKind,
  NotesList,
  NotesPage,
  NotesPageRequest,
  QuickDictation,
  SendTarget,
} from './records/notes'
import type { PermissionState, Permissions } from './records/permissions'
import type { Refusal, Result } from './records/result'
import type {
  Language,
  Microphone,
  MicTestState,
  PublicSettings,
  SettingsPatch,
  TrainingView,
} from './records/settings'
import type {
  Keyboard,
  KeyboardInfo,
  KeyTest,
  PracticeEvent,
  PracticeKind,
  SetupListen,
} from './records/setup'
import type { JoinAnswer, JoinCard, WorkspaceLoad, WorkspaceOp, WorkspaceOpAnswer } from './records/workspace'

/** Every channel between the main process and the pages; nothing else names one. */
export const CH = {
  barReadReport: 'bar:readReport',
  barAction: 'bar:action',
  barInteractive: 'bar:interactive',
  barView: 'bar:view',
  barRead: 'bar:read',
  shortcutsRecording: 'shortcuts:recording',
  shortcutsKey: 'shortcuts:key',
  shortcutsCancelled: 'shortcuts:cancelled',
  floatingHitRects: 'floating:hitRects',
  appStatus: 'app:status',
  appOpenLegal: 'app:openLegal',
  themeChanged: 'app:theme',
  appRelaunch: 'app:relaunch',
  uiLocaleSync: 'app:locale-sync',
  appNavigate: 'app:navigate',
  uiLocale: 'app:locale',
  historyList: 'history:list',
  historyPage: 'history:page',
  historySources: 'history:sources',
  historySearchCount: 'history:searchCount',
  historyGet: 'history:get',
  historyDelete: 'history:delete',
  historyCopy: 'history:copy',
  historyRepolish: 'history:repolish',
  historyAudio: 'history:audio',
  historyChanged: 'history:changed',
  settingsGet: 'settings:get',
  settingsTraining: 'settings:training',
  settingsSet: 'settings:set',
  settingsDevices: 'settings:devices',
  micTestStart: 'settings:micTestStart',
  micTestStop: 'settings:micTestStop',
  settingsLanguages: 'settings:languages',
  settingsChanged: 'settings:changed',
  micTestState: 'settings:micTestState',
  analyticsBoot: 'analytics:boot',
  analyticsError: 'analytics:error',
  reportError: 'report:error',
  permissionsGet: 'permissions:get',
  permissionsRequest: 'permissions:request',
  permissionsChanged: 'permissions:changed',
  accountGet: 'account:get',
  accountEmailStart: 'account:emailStart',
  accountEmailVerify: 'account:emailVerify',
  accountPasswordSignIn: 'account:passwordSignIn',
  accountPasswordResetStart: 'account:passwordResetStart',
  accountPasswordResetComplete: 'account:passwordResetComplete',
  accountSignInWith: 'account:signInWith',
  accountCheckProviders: 'account:checkProviders',
  accountSignOut: 'account:signOut',
  accountSendDownloadLink: 'account:sendDownloadLink',
  accountCancelSignIn: 'account:cancelSignIn',
  accountDismiss: 'account:dismiss',
  accountChanged: 'account:changed',
  setupTestStart: 'setup:testStart',
  setupTestStop: 'setup:testStop',
  setupPracticeStart: 'setup:practiceStart',
  setupPracticeStop: 'setup:practiceStop',
  setupFinish: 'setup:finish',
  setupKeyboards: 'setup:keyboards',
  setupRun: 'setup:run',
  setupListenArm: 'setup:listen-arm',
  setupListenStop: 'setup:listen-stop',
  setupTest: 'setup:test',
  setupPractice: 'setup:practice',
  setupListen: 'setup:listen',
  keyboardInfo: 'keyboard:info',
  libraryGet: 'library:get',
  libraryAddWord: 'library:addWord',
  libraryEditWord: 'library:editWord',
  libraryRemoveWord: 'library:removeWord',
  libraryAddSnippet: 'library:addSnippet',
  libraryEditSnippet: 'library:editSnippet',
  libraryRemoveSnippet: 'library:removeSnippet',
  libraryImport: 'library:import',
  libraryAcceptSnippetSuggestion: 'library:acceptSnippetSuggestion',
  libraryDismissSnippetSuggestion: 'library:dismissSnippetSuggestion',
  librarySetStyle: 'library:setStyle',
  librarySetStyleFormatting: 'library:setStyleFormatting',
  libraryChanged: 'library:changed',
  workspacePick: 'workspace:pick',
  workspaceCreate: 'workspace:create',
  workspaceInvite: 'workspace:invite',
  workspaceJoin: 'workspace:join',
  workspaceUpdate: 'workspace:update',
  homeGet: 'home:get',
  homeSetTimeRange: 'home:setTimeRange',
  insightsGet: 'insights:get',
  insightsCopyImage: 'insights:copyImage',
  insightsSaveImage: 'insights:saveImage',
  insightsShareSocial: 'insights:shareSocial',
  wsLoad: 'ws:load',
  wsAct: 'ws:act',
  wsOpenLink: 'ws:openLink',
  wsRequestNew: 'ws:requestNew',
  wsAccept: 'ws:accept',
  wsJoinDomain: 'ws:joinDomain',
  wsRemoveDevice: 'ws:removeDevice',
  wsJoinCard: 'ws:joinCard',
  wsPoke: 'ws:poke',
  dataExport: 'data:export',
  dataDeleteHistory: 'data:deleteHistory',
  dataImportWords: 'data:importWords',
  listenPage: 'listen:page',
  listenList: 'listen:list',
  listenOpen: 'listen:open',
  listenAdd: 'listen:add',
  listenAsk: 'listen:ask',
  listenInbox: 'listen:inbox',
  listenAddPdf: 'listen:addPdf',
  listenAddFile: 'listen:addFile',
  listenCover: 'listen:cover',
  listenSearch: 'listen:search',
  listenMarks: 'listen:marks',
  listenAddMark: 'listen:addMark',
  listenRemoveMark: 'listen:removeMark',
  listenAddNote: 'listen:addNote',
  listenAudio: 'listen:audio',
  listenTimings: 'listen:timings',
  listenLastError: 'listen:lastError',
  listenPreview: 'listen:preview',
  listenPlace: 'listen:place',
  listenProgress: 'listen:progress',
  listenRestart: 'listen:restart',
  listenRemove: 'listen:remove',
  listenRename: 'listen:rename',
  listenVoices: 'listen:voices',
  listenSetVoice: 'listen:setVoice',
  listenDownload: 'listen:download',
  listenDownloadStop: 'listen:downloadStop',
  listenDownloadRemove: 'listen:downloadRemove',
  listenDownloads: 'listen:downloads',
  listenDownloadAll: 'listen:downloadAll',
  listenDownloadState: 'listen:downloadState',
  listenDownloadRemoveAll: 'listen:downloadRemoveAll',
  listenWarm: 'listen:warm',
  listenPlayback: 'listen:playback',
  listenChanged: 'listen:changed',
  listenControl: 'listen:control',
  notesList: 'notes:list',
  notesPage: 'notes:page',
  notesGet: 'notes:get',
  notesCurrent: 'notes:current',
  notesStart: 'notes:start',
  notesType: 'notes:type',
  notesPause: 'notes:pause',
  notesResume: 'notes:resume',
  notesStop: 'notes:stop',
  notesRetry: 'notes:retry',
  notesRename: 'notes:rename',
  notesNameThem: 'notes:name-them',
  notesNameVoice: 'notes:name-voice',
  notesMeetingPanel: 'notes:meeting-panel',
  notesMeetingPanelDock: 'notes:meeting-panel-dock',
  notesMove: 'notes:move',
  notesRemove: 'notes:remove',
  notesTick: 'notes:tick',
  notesShare: 'notes:share',
  notesSend: 'notes:send',
  notesDetected: 'notes:detected',
  notesDismissDetected: 'notes:dismissDetected',
  notesSilenceApp: 'notes:silenceApp',
  notesAddAttendee: 'notes:addAttendee',
  notesCancelAutoStop: 'notes:cancelAutoStop',
  notesConfirmStillHere: 'notes:confirmStillHere',
  notesAutoStopped: 'notes:autoStopped',
  notesDismissAutoStopped: 'notes:dismissAutoStopped',
  notesResumeAutoStopped: 'notes:resumeAutoStopped',
  notesEnhance: 'notes:enhance',
  notesFollowUpEmail: 'notes:followUpEmail',
  notesGetShare: 'notes:getShare',
  notesAttendeeSend: 'notes:attendee-send',
  notesAttendeeSendCancel: 'notes:attendee-send-cancel',
  notesAttendeeLinksOff: 'notes:attendee-links-off',
  notesUpdateShare: 'notes:updateShare',
  notesRotateShare: 'notes:rotateShare',
  notesCopyEnhanced: 'notes:copyEnhanced',
  notesCopyText: 'notes:copyText',
  notesOpenExternal: 'notes:openExternal',
  notesAllowAudio: 'notes:allowAudio',
  notesAsk: 'notes:ask',
  notesAskAll: 'notes:ask-all',
  notesConnections: 'notes:connections',
  notesConnect: 'notes:connect',
  notesDisconnect: 'notes:disconnect',
  notesSendTargets: 'notes:send-targets',
  notesSendTo: 'notes:send-to',
  notesFolderSend: 'notes:folder-send',
  notesSetFolderSend: 'notes:set-folder-send',
  notesSuggestFolder: 'notes:suggest-folder',
  notesExport: 'notes:export',
  notesCreateQuick: 'notes:createQuick',
  notesAppendQuick: 'notes:appendQuick',
  notesQuickDictateStart: 'notes:quickDictateStart',
  notesQuickDictateStop: 'notes:quickDictateStop',
  notesFolderCreate: 'notes:folderCreate',
  notesFolderRename: 'notes:folderRename',
  notesFolderDelete: 'notes:folderDelete',
  notesEnhanceEvent: 'notes:enhanceEvent',
  notesAutosent: 'notes:autosent',
  notesQuickDictation: 'notes:quickDictation',
  notesChanged: 'notes:changed',
  notesLive: 'notes:live',
  promptPreview: 'prompt:preview',
  promptAct: 'prompt:act',
  promptResize: 'prompt:resize',
  promptInteractive: 'prompt:interactive',
  promptMeeting: 'prompt:meeting',
  nubAct: 'nub:act',
  nubInteractive: 'nub:interactive',
  nubState: 'nub:state',
  styleInstructionsList: 'styleInstructions:list',
  styleInstructionsSave: 'styleInstructions:save',
  styleInstructionsTry: 'styleInstructions:try',
  calendarGet: 'calendar:get',
  calendarConnect: 'calendar:connect',
  calendarDisconnect: 'calendar:disconnect',
  calendarAppleStatus: 'calendar:appleStatus',
  calendarConnectApple: 'calendar:connectApple',
  calendarChanged: 'calendar:changed',
  meDeletion: 'me:deletion',
  meSchedule: 'me:schedule',
  meKeep: 'me:keep',
  meExport: 'me:export',
  meSignOutAll: 'me:signOutAll',
  meWeb: 'me:web',
  photoSet: 'photo:set',
  photoRemove: 'photo:remove',
  toolsList: 'tools:list',
  toolsRemove: 'tools:remove',
  toolsConnect: 'tools:connect',
  competitorImportDetect: 'competitorImport:detect',
  competitorImportPickFolder: 'competitorImport:pickFolder',
  competitorImportRun: 'competitorImport:run',
  windowMinimize: 'window:minimize',
  windowMaximizeToggle: 'window:maximizeToggle',
  windowClose: 'window:close',
  windowIsMaximized: 'window:isMaximized',
  windowMaximizedChanged: 'window:maximized-changed',
  updateGet: 'update:get',
  updateCheck: 'update:check',
  updateInstall: 'update:install',
  updateDownload: 'update:download',
  updateWhatsNew: 'update:whats-new',
  updateCurrentNotes: 'update:current-notes',
  updateWhatsNewSeen: 'update:whats-new-seen',
  updateReport: 'update:report',
  updateChanged: 'update:changed',
} as const

/** What a page asks, with what the main process answers once. */
export interface Invokes {
  windowMinimize(): void
  windowMaximizeToggle(): boolean
  windowClose(): void
  windowIsMaximized(): boolean

  appStatus(): AppStatus
  appOpenLegal(doc: 'privacy' | 'terms'): void
  themeChanged(): Theme
  uiLocale(): string

  historyList(): HistoryItem[]
  historyPage(request: HistoryPageRequest): HistoryPage
  historySources(): HistorySources
  /** Null for an empty query, or when a newer count has begun. */
  historySearchCount(query: string): number | null
  historyGet(id: string): HistoryItem | null
  historyDelete(id: string): void
  historyCopy(text: string): void
  historyRepolish(id: string): Result<{ formatted: string }>
  /** The recording as a WAV data address. */
  historyAudio(id: string): string | null

  settingsGet(): PublicSettings
  settingsTraining(): TrainingView
  settingsSet(patch: SettingsPatch): PublicSettings
  settingsDevices(): Microphone[]
  /** `probeId`: a UUID that names this test. Null when it has started. */
  micTestStart(probeId: string): 'failed' | 'busy' | null
  micTestStop(probeId: string): void
  settingsLanguages(): Language[] | null

  analyticsBoot(): AnalyticsBoot
  permissionsGet(): Permissions
  permissionsRequest(name: string): Permissions

  accountGet(): AccountView
  accountEmailStart(email: string): EmailStartAnswer
  accountEmailVerify(email: string, code: string): SignInAnswer
  accountPasswordSignIn(email: string, password: string): SignInAnswer
  accountPasswordResetStart(email: string): EmailStartAnswer
  accountPasswordResetComplete(email: string, code: string, password: string): SignInAnswer
  accountSignInWith(provider: 'apple' | 'google'): SignInAnswer
  accountCheckProviders(): AccountView['providers']
  accountSignOut(): { ok: true }
  accountSendDownloadLink(
    target: 'desktop' | 'mobile',
  ): { ok: true; emailedTo: string } | { ok: false; error: string }

  setupTestStart(): void
  setupTestStop(): void
  setupPracticeStart(kind: PracticeKind): void
  setupPracticeStop(): void
  setupFinish(): void
  /** Null where they can't be listed, as anywhere but on a Mac. */
  setupKeyboards(): Keyboard[] | null
  keyboardInfo(): KeyboardInfo

  libraryGet(): LibraryView
  libraryAddWord(text: string, visibility: Visibility): LibraryAnswer
  libraryEditWord(id: string, text: string, visibility: Visibility): LibraryAnswer
  libraryRemoveWord(id: string): LibraryAnswer
  libraryAddSnippet(phrase: string, expansion: string, visibility: Visibility): LibraryAnswer
  libraryEditSnippet(id: string, phrase: string, expansion: string, visibility: Visibility): LibraryAnswer
  libraryRemoveSnippet(id: string): LibraryAnswer
  libraryImport(entries: ListedEntry[], visibility: Visibility): ListOutcome
  libraryAcceptSnippetSuggestion(phrase: string, expansion: string): LibraryAnswer
  libraryDismissSnippetSuggestion(key: string): LibraryAnswer
  librarySetStyle(kind: StyleKind, tone: StyleTone, picked?: StyleOptions): LibraryAnswer
  librarySetStyleFormatting(formatting: StyleFormatting): LibraryAnswer

  workspacePick(id: string): void
  workspaceCreate(name: string): Result<{ id: string }>
  workspaceInvite(id: string, emails: string[]): Result
  workspaceJoin(token: string): JoinAnswer
  workspaceUpdate(id: string, changes: UpdateWorkspace): Result

  homeGet(): HomeView
  homeSetTimeRange(range: HomeTimeRange): HomeTimeRange
  insightsGet(): InsightsView
  /** Pictures come as PNG data addresses. */
  insightsCopyImage(dataUrl: string): { ok: boolean }
  insightsSaveImage(dataUrl: string, filename: string): Result<{ saved: boolean }>
  insightsShareSocial(network: 'linkedin' | 'x', dataUrl: string): Result & { copied: boolean }

  wsLoad(): WorkspaceLoad
  wsAct(op: WorkspaceOp): WorkspaceOpAnswer
  wsOpenLink(link: string): JoinCard | null
  wsRequestNew(token: string): { ok: boolean; message: string }
  wsAccept(token: string): JoinAnswer
  wsJoinDomain(id: string): JoinAnswer
  wsRemoveDevice(id: string): Result

  dataExport(): Result
  dataDeleteHistory(): Result<{ count: number }>
  dataImportWords(): Result

  listenPage(request: ListenPageRequest): ListenPage
  listenList(query: string): ListenList
  /** `at`: where to open a book, as an offset into all of it. */
  listenOpen(id: string, at?: number, autoplay?: boolean): Result<OpenedListenItem>
  listenAdd(linkOrText: string): Result<{ id: string }>
  /** Without a question, a summary. */
  listenAsk(request: ListenAskRequest): Result<{ answer: ListenAskAnswer }>
  /** The address that the person forwards mail to; null when there is none. */
  listenInbox(): string | null
  listenAddPdf(name: string, bytes: Uint8Array): Result<{ id: string }>
  listenAddFile(name: string, bytes: Uint8Array): Result<{ id: string }>
  listenCover(bookId: string): ListenCover | null
  listenSearch(bookId: string, query: string): ListenBookSearch | Refusal
  listenMarks(itemId: string): ListenMark[] | Refusal
  /** Adds a bookmark; `at` is an offset into the whole item. */
  listenAddMark(itemId: string, at: number, text: string): ListenMark | Refusal
  listenRemoveMark(id: string): Result
  /** Makes an item of the note with this id. */
  listenAddNote(id: string): Result<{ id: string }>
  /** `next`: the chunks that follow, so that their audio is made in time. */
  listenAudio(chunkId: string, voice: string, next: string[]): Uint8Array | Refusal
  /** Without a voice, here and below: the current one. */
  listenTimings(chunkId: string, voice?: string): ListenTimingsAnswer
  /** The sentence for why a chunk's audio didn't come; null when nothing failed. */
  listenLastError(chunkId: string, voice?: string): string | null
  /** A sample of a voice, as MP3. */
  listenPreview(voice: string): Uint8Array | Refusal
  /** Where the item goes on, as an offset into all of it; null when it is gone. */
  listenPlace(id: string): number | null
  /** `position`: an offset into the whole item. Answers whether it is kept. */
  listenProgress(id: string, position: number, finished: boolean): boolean
  listenRestart(id: string): Result
  listenRemove(id: string): Result
  /** `originalTitle` is null when the item has its own title again. */
  listenRename(id: string, title: string): Result<{ title: string; originalTitle: string | null }>
  /** Null when the list can't be had. */
  listenVoices(): VoiceChoice | null
  listenSetVoice(id: string): void
  /** Starts or resumes it, and doesn't wait for it. */
  listenDownload(id: string): Result
  /** Keeps what has come so far. */
  listenDownloadStop(id: string): void
  listenDownloadRemove(id: string): void
  listenDownloads(): ListenDownloads
  /** Downloads every unfinished item, one after another, and doesn't wait for them. */
  listenDownloadAll(): void
  listenDownloadState(id: string): ListenDownloadState | null
  listenDownloadRemoveAll(): void

  notesList(query: string): NotesList
  notesPage(request: NotesPageRequest): NotesPage
  notesGet(id: string): LocalNote | null
  /** The id of the note that is being recorded. */
  notesCurrent(): string | null
  notesStart(
    kind: NoteKind,
    title: string | undefined,
    calendarEvent: NoteCalendarEvent | null | undefined,
    folderId: string | null,
  ): StartNoteAnswer
  /** Takes the whole text, and the one that it was made from; answers it with what others wrote meanwhile. */
  notesType(id: string, typed: string, from: string): Result<{ typed: string }>
  notesPause(): Result
  notesResume(): Result
  /** Without an id when nothing was being recorded. */
  notesStop(): Result<{ id?: string }>
  notesRetry(id: string): Result
  notesRename(id: string, title: string): Result
  /** Null takes the name away. */
  notesNameThem(id: string, name: string | null): Result
  /** `voice` is the id of one of the note's speakers; null takes the name away. */
  notesNameVoice(id: string, voice: string, name: string | null): Result
  /** Whether the app window is docked beside the call. */
  notesMeetingPanel(): boolean
  notesMeetingPanelDock(docked: boolean): void
  /** `folder` is an id or a name; a name that no folder has makes one. */
  notesMove(id: string, folder: string | null): Result
  notesRemove(id: string): Result
  /** `index` counts the write-up's action items. */
  notesTick(id: string, index: number, on: boolean): Result
  notesShare(id: string, shared: boolean): Result
  /** `message` says what was done. */
  notesSend(id: string, to: 'slack' | 'linear' | 'link'): Result<{ message: string }>
  notesDetected(): DetectedMeeting | null
  notesDismissDetected(key: string): void
  notesSilenceApp(bundleId: string): void
  notesAddAttendee(id: string, attendee: Omit<CalendarAttendee, 'self'>): Result
  notesCancelAutoStop(): void
  notesConfirmStillHere(): void
  notesAutoStopped(): AutoStoppedInfo | null
  notesLive(): MeetingLiveState | null
  notesDismissAutoStopped(id?: string): void
  notesResumeAutoStopped(id: string): Result<{ id: string }>
  /** Answers when the write-up is there; it comes line by line as `notesEnhanceEvent`. */
  notesEnhance(id: string, template?: EnhanceTemplateId): Result<{ id: string }>
  /** The last event of a write-up that runs or has failed. */
  notesEnhanceEvent(id: string): EnhanceEvent | null
  notesFollowUpEmail(id: string): Result<{ draft: FollowUpEmailResponse }>
  /** `token` and `url` are empty while the note has no link. */
  notesGetShare(id: string): Result<{ share: NoteShareState }>
  /** Null when there is nothing to tell: not the person's own meeting, or the service didn't answer. */
  notesAttendeeSend(id: string): AttendeeSendState | null
  notesAttendeeSendCancel(id: string): AttendeeSendState | null
  notesAttendeeLinksOff(id: string): AttendeeSendState | null
  notesUpdateShare(id: string, patch: UpdateNoteShareRequest): Result<{ share: NoteShareState }>
  notesRotateShare(id: string): Result<{ share: NoteShareState }>
  /** `message` says what was copied. */
  notesCopyEnhanced(id: string): Result<{ message: string }>
  /** Copies Markdown as it is read. */
  notesCopyText(markdown: string): void
  notesOpenExternal(url: string): void
  /** Asks for the permission, or opens the system's settings for it; answers how it stands then. */
  notesAllowAudio(state: SystemAudioNeed['state']): PermissionState
  notesAsk(id: string, question: string): Result<{ answer: AskAnswer }>
  notesAskAll(question: string, folderId?: string): Result<{ answer: AskAcrossAnswer }>
  notesConnections(): Result<{ list: ConnectionsList }>
  /** The person goes on in the browser. */
  notesConnect(provider: ConnectionProvider): Result
  notesDisconnect(provider: ConnectionProvider): Result
  notesSendTargets(provider: ConnectionProvider, query?: string): Result<SendTargets>
  notesSendTo(
    id: string,
    provider: ConnectionProvider,
    target: SendTarget,
  ): Result<{ result: SendNoteResult }>
  /** What should have been posted by itself and hasn't been, the latest failure last. */
  notesAutosent(): Autosent[]
  notesFolderSend(folderId: string): Result<FolderSend>
  /** Null stops the posting. */
  notesSetFolderSend(folderId: string, to: (SendTarget & { provider: ConnectionProvider }) | null): Result
  notesSuggestFolder(id: string): NoteFolder | null
  /** Without a format, the person chooses it with the file. */
  notesExport(id: string, format?: ExportFormat): Result<{ path: string }>
  /** Null while nobody's notes are open. */
  notesCreateQuick(options: NewQuickNote): LocalNote | null
  /** The note as it is then; null when it is gone. */
  notesAppendQuick(id: string, text: string): LocalNote | null
  /** `id`: the note that is dictated into, which may be an earlier one. */
  notesQuickDictateStart(id: string): Result<{ id: string }>
  notesQuickDictateStop(): Result
  notesQuickDictation(): QuickDictation | null
  notesFolderCreate(name: string): Result<{ folder: NoteFolder }>
  notesFolderRename(id: string, name: string): Result<{ folder: NoteFolder }>
  /** Its notes stay, in no folder. */
  notesFolderDelete(id: string): Result

  /** Shows the meeting prompt with a sample. */
  promptPreview(): void

  styleInstructionsList(): Result<{ categories: CategoryInstructions[] }>
  styleInstructionsSave(kind: StyleKind, instructions: string): Result<{ category: CategoryInstructions }>
  styleInstructionsTry(input: CustomStyleTry): Result<{ result: CustomStyleTryResult }>

  calendarGet(): Result<ConnectedCalendar>
  calendarConnect(): Result
  calendarDisconnect(): Result
  calendarAppleStatus(): AppleCalendarState
  calendarConnectApple(): AppleCalendarState

  meDeletion(): Result<AccountDeletion>
  meSchedule(confirm: string): Result<{ deleteAt: number | null }>
  meKeep(): Result
  meExport(): Result<{ message: string }>
  meSignOutAll(): Result
  meWeb(next: string): Result

  photoSet(target: PhotoTarget, bytes: Uint8Array, type: string): PhotoAnswer
  photoRemove(target: PhotoTarget): PhotoAnswer

  toolsList(): Result<{ connections: ToolConnection[]; mcpUrl: string }>
  toolsRemove(id: string): Result
  toolsConnect(tool: string): Result<{ finish: string; command?: string }>

  /** `needsFolderPick`: the person has to show where the data is. */
  competitorImportDetect(): { sources: ImportSource[]; needsFolderPick: boolean; available: boolean }
  competitorImportPickFolder(): Result<{ cancelled: boolean; path?: string; sources: ImportSource[] }>
  competitorImportRun(request: CompetitorChoice): Result<ImportReport>

  updateGet(): UpdateState
  updateCheck(): UpdateState
  updateInstall(): void
  updateDownload(): void
  updateWhatsNew(): ReleaseNotes | null
  updateCurrentNotes(): ReleaseNotes | null
}

/** What a page says without waiting for an answer. */
export interface Sends {
  barReadReport(report: BarReadReport): void
  barAction(action: string): void
  barInteractive(on: boolean): void
  shortcutsRecording(on: boolean): void
  floatingHitRects(rects: HitRect[]): void
  appRelaunch(): void
  reportError(report: PageErrorReport): void
  accountCancelSignIn(): void
  accountDismiss(): void
  setupRun(): void
  /** While on, the Listen shortcut reads what is selected in the setup window. */
  setupListenArm(on: boolean): void
  setupListenStop(): void
  listenWarm(chunkId: string, voice?: string): void
  /** Null when the player is idle. */
  listenPlayback(playback: ListenPlayback | null): void
  promptAct(action: PromptAction): void
  promptResize(height: number): void
  promptInteractive(on: boolean): void
  nubAct(action: NubAction): void
  nubInteractive(on: boolean): void
  updateWhatsNewSeen(): void
  updateReport(activity: ActivityReport): void
}

/** What the main process tells pages, by its arguments. */
export interface Pushes {
  barView: [view: BarView]
  barRead: [command: BarReadCommand]
  shortcutsKey: [key: { name: string; down: boolean }]
  shortcutsCancelled: []
  appNavigate: [page: AppPage, sub?: string, meeting?: MeetingContext]
  themeChanged: [theme: Theme]
  uiLocale: [locale: string]
  historyChanged: []
  settingsChanged: [settings: PublicSettings]
  micTestState: [state: { probeId: string; state: MicTestState }]
  analyticsError: [error: { area: string; code: string }]
  permissionsChanged: [permissions: Permissions]
  accountChanged: [account: AccountView]
  setupTest: [test: KeyTest]
  setupPractice: [event: PracticeEvent]
  setupListen: [state: SetupListen]
  libraryChanged: []
  wsJoinCard: [card: JoinCard]
  wsPoke: []
  listenChanged: []
  listenControl: [what: 'pause' | 'resume']
  notesMeetingPanel: [docked: boolean]
  notesDetected: [meeting: DetectedMeeting | null]
  notesAutoStopped: [info: AutoStoppedInfo | null]
  notesEnhanceEvent: [event: EnhanceEvent]
  notesAutosent: [sent: Autosent]
  notesQuickDictation: [state: QuickDictation]
  /** Empty when several notes changed, or it isn't known which. */
  notesChanged: [id: string]
  /** Null once, when the recording ends. */
  notesLive: [state: MeetingLiveState | null]
  promptMeeting: [meeting: DetectedMeeting | null]
  nubState: [state: NubState | null]
  calendarChanged: []
  windowMaximizedChanged: [maximized: boolean]
  updateChanged: [state: UpdateState]
}

export type InvokeKey = keyof Invokes
export type SendKey = keyof Sends
export type PushKey = keyof Pushes

/** The pages of the app window, in the order of its sidebar. */
export const APP_PAGES = [
  'home',
  'notes',
  'listen',
  'history',
  'dictionary',
  'snippets',
  'style',
  'settings',
] as const
export type AppPage = (typeof APP_PAGES)[number]

/** Turns any requested page into one that exists; "library" is the dictionary's former name. */
export function normalizeAppPage(page: string | null | undefined, fallback: AppPage = 'home'): AppPage {
  if (page === 'library') return 'dictionary'
  return APP_PAGES.find((it) => it === page) ?? fallback
}

/** The bar when nothing is happening. */
export const READY_VIEW: BarView = {
  phase: 'ready',
  secs: 0,
  levels: [],
  quiet: false,
  hotkey: 'right ⌥',
  toast: null,
}
