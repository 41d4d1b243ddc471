/*
 * Describes the page's whole interface as data: a table of entries that say which channel to use
 * and how, without doing any messaging here. Four small builders turn a key into an entry, taking
 * the channel name from `CH` at run time and the signature from `Invokes`, `Sends` or `Pushes` at
 * compile time. `BRIDGE` groups the entries by area, and `Bridge` maps that same table to the
 * functions a page sees. Table and type therefore can't drift apart: an entry added, renamed or
 * removed in `BRIDGE` changes `Bridge` with it.
 */
import { CH, type InvokeKey, type Invokes, type Pushes, type PushKey, type SendKey, type Sends } from './ipc'
import type { NoteCalendarEvent } from './records/calendar'
import type { NewQuickNote, NoteKind } from './records/notes'

/**
 * A call that gets an answer. `Args` is what the page passes, which may be looser than what is
 * sent over the channel, and `Answer` is what the promise resolves to.
 */
type Ask<Args extends unknown[], Answer> = {
  /**
   * The literal tells the three entry types apart, so code that reads the table can switch on it
   * and have the other fields narrowed.
   */
  kind: 'invoke'
  /**
   * Not unique in the table: `getTheme` and `onTheme` share the channel of `themeChanged`, one to
   * ask and one to listen. An entry is identified by its kind together with its channel, never by
   * the channel alone.
   */
  channel: string
  /**
   * Maps the page's arguments to the full list to send. For `listen.list`, a call without a query
   * gives `['']` and a call with "tea" gives `['tea']`. Its result is loosely typed here, since
   * the check against the channel's own parameters happens in `invoke`.
   */
  args?: (...args: Args) => unknown[]
  /**
   * Exists for the type checker only: no builder sets it, so it is undefined at run time and must
   * not be called. It carries the signature that `Method` reads back out. Without it `Answer`
   * would appear nowhere in the type, and `Bridge` could not recover it.
   */
  method?: (...args: Args) => Promise<Answer>
}
/**
 * A one-way message. Its method returns nothing, so a page can't wait for it or learn from it
 * whether the work succeeded; an action whose outcome matters to the page belongs with `invoke`.
 * As in `Ask`, `method` is only a carrier for the signature.
 */
type Tell<Args extends unknown[]> = { kind: 'send'; channel: string; method?: (...args: Args) => void }
/**
 * A subscription. `Payload` is a tuple, so one push can hand several arguments to the callback, or
 * none at all when the tuple is empty.
 */
type Hear<Payload extends unknown[]> = {
  kind: 'subscribe'
  channel: string
  /**
   * What is left of `Payload` at run time, when types are gone: true if the callback is to receive
   * the pushed values, false if it is to be called bare. It has to agree with the type parameter,
   * which is why `on` and `onBare` set both together.
   */
  payload: boolean
  /**
   * Only a type, like the other two. It takes the page's callback and gives back a function
   * without arguments, so every subscription in `Bridge` has the same shape whatever its payload.
   */
  method?: (callback: (...payload: Payload) => void) => () => void
}

/** `args` fills in what the page left out; without it the arguments pass through unchanged. */
function invoke<K extends InvokeKey, Args extends unknown[] = Parameters<Invokes[K]>>(
  key: K,
  args?: (...args: Args) => Parameters<Invokes[K]>,
): Ask<Args, ReturnType<Invokes[K]>> {
  // With an `args` function, the page's signature is inferred from that function's parameters,
  // while its result is still checked against what the channel expects. That is how `query` can be
  // optional for the page and required on the channel. For `notes.start`, a call with only a kind
  // yields `[kind, undefined, undefined, null]`: the folder alone is turned into null, and the
  // list keeps its four places. Without `args` the page's signature is the channel's own.
  return { kind: 'invoke', channel: CH[key], args }
}

/**
 * Takes no `args` function, unlike `invoke`, so the page must pass exactly what `Sends` declares
 * for the key; there is no place here to fill in a default.
 */
function send<K extends SendKey>(key: K): Tell<Parameters<Sends[K]>> {
  return { kind: 'send', channel: CH[key] }
}

/**
 * Keeps the key as a type parameter so that the callback's arguments follow from it. A change to a
 * payload in `Pushes` then shows up as a type error in each page that listens with the old shape.
 */
function on<K extends PushKey>(key: K): Hear<Pushes[K]> {
  return { kind: 'subscribe', channel: CH[key], payload: true }
}

/** For events that only say "read again": the callback gets nothing, whatever is pushed. */
function onBare(key: PushKey): Hear<[]> {
  // The key needs no type parameter, because the payload type that belongs to it is deliberately
  // dropped. Pages see `Hear<[]>`, so a callback that requires an argument doesn't compile. If a
  // page comes to need the pushed value, its entry has to move to `on`, which changes the flag and
  // the type at once.
  return { kind: 'subscribe', channel: CH[key], payload: false }
}

/** Every method of `window.ravvel`, by namespace. */
export const BRIDGE = {
  window: {
    minimize: invoke('windowMinimize'),
    maximizeToggle: invoke('windowMaximizeToggle'),
    close: invoke('windowClose'),
    isMaximized: invoke('windowIsMaximized'),
    onMaximizedChanged: on('windowMaximizedChanged'),
  },
  floating: {
    setHitRects: send('floatingHitRects'),
  },
  bar: {
    onView: on('barView'),
    act: send('barAction'),
    setInteractive: send('barInteractive'),
    onRead: on('barRead'),
    readReport: send('barReadReport'),
  },
  shortcuts: {
    recording: send('shortcutsRecording'),
    onKey: on('shortcutsKey'),
    onCancelled: onBare('shortcutsCancelled'),
  },
  app: {
    onNavigate: on('appNavigate'),
    status: invoke('appStatus'),
    getTheme: invoke('themeChanged'),
    onTheme: on('themeChanged'),
    getLocale: invoke('uiLocale'),
    onLocale: on('uiLocale'),
    openLegal: invoke('appOpenLegal'),
    relaunch: send('appRelaunch'),
  },
  account: {
    get: invoke('accountGet'),
    onChanged: on('accountChanged'),
    emailStart: invoke('accountEmailStart'),
    emailVerify: invoke('accountEmailVerify'),
    passwordSignIn: invoke('accountPasswordSignIn'),
    passwordResetStart: invoke('accountPasswordResetStart'),
    passwordResetComplete: invoke('accountPasswordResetComplete'),
    signInWith: invoke('accountSignInWith'),
    cancelSignIn: send('accountCancelSignIn'),
    checkProviders: invoke('accountCheckProviders'),
    signOut: invoke('accountSignOut'),
    dismissNotice: send('accountDismiss'),
    sendDownloadLink: invoke('accountSendDownloadLink'),
  },
  keyboard: {
    info: invoke('keyboardInfo'),
  },
  setup: {
    testStart: invoke('setupTestStart'),
    testStop: invoke('setupTestStop'),
    onTest: on('setupTest'),
    practiceStart: invoke('setupPracticeStart'),
    practiceStop: invoke('setupPracticeStop'),
    onPractice: on('setupPractice'),
    finish: invoke('setupFinish'),
    run: send('setupRun'),
    keyboards: invoke('setupKeyboards'),
    listenArm: send('setupListenArm'),
    listenStop: send('setupListenStop'),
    onListen: on('setupListen'),
  },
  library: {
    get: invoke('libraryGet'),
    onChanged: onBare('libraryChanged'),
    addWord: invoke('libraryAddWord'),
    editWord: invoke('libraryEditWord'),
    removeWord: invoke('libraryRemoveWord'),
    addSnippet: invoke('libraryAddSnippet'),
    editSnippet: invoke('libraryEditSnippet'),
    removeSnippet: invoke('libraryRemoveSnippet'),
    import: invoke('libraryImport'),
    acceptSnippetSuggestion: invoke('libraryAcceptSnippetSuggestion'),
    dismissSnippetSuggestion: invoke('libraryDismissSnippetSuggestion'),
    setStyle: invoke('librarySetStyle'),
    setStyleFormatting: invoke('librarySetStyleFormatting'),
  },
  workspace: {
    pick: invoke('workspacePick'),
    create: invoke('workspaceCreate'),
    invite: invoke('workspaceInvite'),
    join: invoke('workspaceJoin'),
    updateWorkspace: invoke('workspaceUpdate'),
  },
  home: {
    get: invoke('homeGet'),
    setTimeRange: invoke('homeSetTimeRange'),
  },
  insights: {
    get: invoke('insightsGet'),
    copyImage: invoke('insightsCopyImage'),
    saveImage: invoke('insightsSaveImage'),
    shareSocial: invoke('insightsShareSocial'),
  },
  ws: {
    load: invoke('wsLoad'),
    act: invoke('wsAct'),
    onJoin: on('wsJoinCard'),
    onPoke: on('wsPoke'),
    openLink: invoke('wsOpenLink'),
    accept: invoke('wsAccept'),
    requestNew: invoke('wsRequestNew'),
    joinDomain: invoke('wsJoinDomain'),
    removeDevice: invoke('wsRemoveDevice'),
  },
  listen: {
    list: invoke('listenList', (query?: string) => [query ?? '']),
    page: invoke('listenPage'),
    open: invoke('listenOpen'),
    addLinkOrText: invoke('listenAdd'),
    ask: invoke('listenAsk'),
    inbox: invoke('listenInbox'),
    addPdf: invoke('listenAddPdf'),
    addFile: invoke('listenAddFile'),
    cover: invoke('listenCover'),
    search: invoke('listenSearch'),
    marks: invoke('listenMarks'),
    addMark: invoke('listenAddMark'),
    removeMark: invoke('listenRemoveMark'),
    addNote: invoke('listenAddNote'),
    audio: invoke('listenAudio'),
    timings: invoke('listenTimings'),
    warm: send('listenWarm'),
    lastError: invoke('listenLastError'),
    download: invoke('listenDownload'),
    downloadStop: invoke('listenDownloadStop'),
    downloadRemove: invoke('listenDownloadRemove'),
    downloads: invoke('listenDownloads'),
    downloadAll: invoke('listenDownloadAll'),
    downloadState: invoke('listenDownloadState'),
    downloadRemoveAll: invoke('listenDownloadRemoveAll'),
    place: invoke('listenPlace'),
    progress: invoke('listenProgress'),
    restart: invoke('listenRestart'),
    remove: invoke('listenRemove'),
    rename: invoke('listenRename'),
    voices: invoke('listenVoices'),
    setVoice: invoke('listenSetVoice'),
    preview: invoke('listenPreview'),
    onChanged: onBare('listenChanged'),
    playback: send('listenPlayback'),
    onControl: on('listenControl'),
  },
  styleInstructions: {
    list: invoke('styleInstructionsList'),
    save: invoke('styleInstructionsSave'),
    tryIt: invoke('styleInstructionsTry'),
  },
  calendar: {
    get: invoke('calendarGet'),
    connect: invoke('calendarConnect'),
    disconnect: invoke('calendarDisconnect'),
    onChanged: onBare('calendarChanged'),
    appleStatus: invoke('calendarAppleStatus'),
    connectApple: invoke('calendarConnectApple'),
  },
  me: {
    deletion: invoke('meDeletion'),
    scheduleDeletion: invoke('meSchedule'),
    keepAccount: invoke('meKeep'),
    exportAll: invoke('meExport'),
    signOutEverywhere: invoke('meSignOutAll'),
    openWeb: invoke('meWeb'),
  },
  photo: {
    set: invoke('photoSet'),
    remove: invoke('photoRemove'),
  },
  tools: {
    list: invoke('toolsList'),
    remove: invoke('toolsRemove'),
    connect: invoke('toolsConnect'),
  },
  notes: {
    list: invoke('notesList', (query?: string) => [query ?? '']),
    page: invoke('notesPage'),
    get: invoke('notesGet'),
    current: invoke('notesCurrent'),
    start: invoke(
      'notesStart',
      (
        kind: NoteKind,
        title?: string,
        calendarEvent?: NoteCalendarEvent | null,
        folderId?: string | null,
      ) => [kind, title, calendarEvent, folderId ?? null],
    ),
    createQuickNote: invoke('notesCreateQuick', (options?: NewQuickNote) => [options ?? {}]),
    appendQuickNote: invoke('notesAppendQuick'),
    startQuickDictation: invoke('notesQuickDictateStart'),
    stopQuickDictation: invoke('notesQuickDictateStop'),
    quickDictation: invoke('notesQuickDictation'),
    onQuickDictation: on('notesQuickDictation'),
    createFolder: invoke('notesFolderCreate'),
    renameFolder: invoke('notesFolderRename'),
    deleteFolder: invoke('notesFolderDelete'),
    type: invoke('notesType'),
    pause: invoke('notesPause'),
    resume: invoke('notesResume'),
    stop: invoke('notesStop'),
    cancelAutoStop: invoke('notesCancelAutoStop'),
    confirmStillHere: invoke('notesConfirmStillHere'),
    autoStopped: invoke('notesAutoStopped'),
    dismissAutoStopped: invoke('notesDismissAutoStopped'),
    resumeAfterAutoStop: invoke('notesResumeAutoStopped'),
    enhance: invoke('notesEnhance'),
    followUpEmail: invoke('notesFollowUpEmail'),
    getShare: invoke('notesGetShare'),
    attendeeSend: invoke('notesAttendeeSend'),
    cancelAttendeeSend: invoke('notesAttendeeSendCancel'),
    attendeeLinksOff: invoke('notesAttendeeLinksOff'),
    updateShare: invoke('notesUpdateShare'),
    rotateShare: invoke('notesRotateShare'),
    copyEnhanced: invoke('notesCopyEnhanced'),
    copyText: invoke('notesCopyText'),
    retry: invoke('notesRetry'),
    rename: invoke('notesRename'),
    nameThem: invoke('notesNameThem'),
    nameVoice: invoke('notesNameVoice'),
    meetingPanel: invoke('notesMeetingPanel'),
    onMeetingPanel: on('notesMeetingPanel'),
    dockMeetingPanel: invoke('notesMeetingPanelDock'),
    move: invoke('notesMove'),
    addAttendee: invoke('notesAddAttendee'),
    openExternal: invoke('notesOpenExternal'),
    remove: invoke('notesRemove'),
    tick: invoke('notesTick'),
    share: invoke('notesShare'),
    send: invoke('notesSend'),
    allowSystemAudio: invoke('notesAllowAudio'),
    ask: invoke('notesAsk'),
    askAll: invoke('notesAskAll'),
    connections: invoke('notesConnections'),
    connect: invoke('notesConnect'),
    disconnect: invoke('notesDisconnect'),
    sendTargets: invoke('notesSendTargets'),
    sendTo: invoke('notesSendTo'),
    folderSend: invoke('notesFolderSend'),
    setFolderSend: invoke('notesSetFolderSend'),
    unposted: invoke('notesAutosent'),
    onAutosent: on('notesAutosent'),
    suggestFolder: invoke('notesSuggestFolder'),
    exportNote: invoke('notesExport'),
    detected: invoke('notesDetected'),
    dismissDetected: invoke('notesDismissDetected'),
    silenceApp: invoke('notesSilenceApp'),
    onChanged: on('notesChanged'),
    live: invoke('notesLive'),
    onLive: on('notesLive'),
    onDetected: on('notesDetected'),
    writeUp: invoke('notesEnhanceEvent'),
    onEnhanceEvent: on('notesEnhanceEvent'),
    onAutoStopped: on('notesAutoStopped'),
  },
  prompt: {
    onMeeting: on('promptMeeting'),
    act: send('promptAct'),
    resize: send('promptResize'),
    setInteractive: send('promptInteractive'),
    preview: invoke('promptPreview'),
  },
  nub: {
    onState: on('nubState'),
    act: send('nubAct'),
    setInteractive: send('nubInteractive'),
  },
  data: {
    exportAll: invoke('dataExport'),
    deleteHistory: invoke('dataDeleteHistory'),
    importWords: invoke('dataImportWords'),
  },
  history: {
    list: invoke('historyList'),
    page: invoke('historyPage'),
    searchCount: invoke('historySearchCount'),
    sources: invoke('historySources'),
    get: invoke('historyGet'),
    delete: invoke('historyDelete'),
    copy: invoke('historyCopy'),
    repolish: invoke('historyRepolish'),
    audio: invoke('historyAudio'),
    onChanged: onBare('historyChanged'),
  },
  analytics: {
    boot: invoke('analyticsBoot'),
    onError: on('analyticsError'),
    report: send('reportError'),
  },
  settings: {
    get: invoke('settingsGet'),
    getTraining: invoke('settingsTraining'),
    set: invoke('settingsSet'),
    onChanged: on('settingsChanged'),
    devices: invoke('settingsDevices'),
    micTestStart: invoke('micTestStart'),
    micTestStop: invoke('micTestStop'),
    onMicTest: on('micTestState'),
    languages: invoke('settingsLanguages'),
  },
  permissions: {
    get: invoke('permissionsGet'),
    request: invoke('permissionsRequest'),
    onChanged: on('permissionsChanged'),
  },
  update: {
    get: invoke('updateGet'),
    check: invoke('updateCheck'),
    install: invoke('updateInstall'),
    onChanged: on('updateChanged'),
    download: invoke('updateDownload'),
    whatsNew: invoke('updateWhatsNew'),
    currentNotes: invoke('updateCurrentNotes'),
    whatsNewSeen: send('updateWhatsNewSeen'),
    report: send('updateReport'),
  },
  competitorImport: {
    detect: invoke('competitorImportDetect'),
    pickFolder: invoke('competitorImportPickFolder'),
    run: invoke('competitorImportRun'),
  },
}

/**
 * Pulls the signature out of an entry of any of the three kinds, since all of them keep it under
 * the same name. `NonNullable` takes off the undefined that comes with an optional field;
 * otherwise pages would have to test each method before calling it.
 */
type Method<Entry> = Entry extends { method?: infer M } ? NonNullable<M> : never

/** The one object through which a page reaches the main process. */
export type Bridge = {
  /**
   * Reads the names from the value itself, which works because `BRIDGE` has no type annotation.
   * Annotating it with something like `Record<string, ...>` would widen the names to any string,
   * and misspelled areas or methods would then compile.
   */
  [Area in keyof typeof BRIDGE]: {
    /**
     * Swaps each description for the function it stands for: `listen.list`, an `Ask` in the table,
     * becomes a function with an optional query that returns a promise.
     */
    [Name in keyof (typeof BRIDGE)[Area]]: Method<(typeof BRIDGE)[Area][Name]>
  }
} & {
  /**
   * These three are plain values and have no entry in `BRIDGE`, so whatever builds the object from
   * the table must add them itself. An area in the table must not take one of these names, because
   * the intersection would demand a value that is both a string or boolean and a group of methods.
   */
  platform: string
  locale: string
  appStore: boolean
}
