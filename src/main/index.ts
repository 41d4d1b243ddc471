import { join } from 'node:path'
import { app, nativeTheme, safeStorage, shell } from 'electron'
import { WEB_DOMAIN } from '../shared/build'
import { t } from '../shared/i18n'
import type { Settings } from '../shared/records/settings'
import { hotkeyLabel } from '../shared/shortcuts'
import { EncryptedSecrets, MemorySecrets, type Secrets, systemEncryption } from './account/secrets'
import { installAppMenu } from './app-menu'
import { Bar } from './bar'
import { type BarReader, handleBarAction } from './bar-actions'
import { push } from './channels'
import { helperStatus, keepHelperReady } from './helper/readiness'
import { startupWindowMode } from './launch-arguments'
import { LearnedNotice } from './learned-notice'
import { type LibraryFilesDeps, pruneHistory } from './library-files'
import { Links } from './links'
import { announceListenScheme } from './listen-scheme'
import { createListenSelectionBridge } from './listen-shortcut'
import { log } from './log'
import { type AppWindowEvent, OpenWindows } from './open-windows'
import { Outside } from './outside'
import { reportOutcome } from './reports/dictation'
import { serviceAuth } from './service/auth'
import { messageOf } from './service/failure'
import { SettingsFile } from './settings'
import { claimInstance } from './single-instance'
import { SmokeRun } from './smoke'
import { StoredSets } from './stored-sets'
import { testCommands } from './test-control/commands'
import { startTestControl } from './test-control/server'
import { TestTarget } from './test-control/target'
import type { TrayIcon } from './tray/tray'
import { createBarWindow, placeBar } from './windows'
import { type Account, noAccount, shownAccount, type Workspaces } from './wiring/account'
import { chooseExportFile, chooseFolder, chooseImportFile } from './wiring/dialogs'
import { keepWarm, suspender, wireDictation } from './wiring/dictation'
import { wireHelper } from './wiring/helper'
import { followUiLanguage } from './wiring/language'
import { settleLaunch } from './wiring/launch'
import { loginItemFor, wasLaunchedAtLogin } from './wiring/login-item'
import { type Notes, noNotes } from './wiring/notes'
import { answerPages } from './wiring/pages'
import { followPower } from './wiring/power'
import { wireReports } from './wiring/reports'
import { followSession } from './wiring/session'
import { applySettings, publicSettings } from './wiring/settings'
import { type MicrophoneTest, noMicrophoneTest, noSetupSteps, type SetupSteps } from './wiring/setup'
import { speechClients } from './wiring/speech'
import { keepLoginItem, moveToApplications, setDockPresence } from './wiring/start'
import { findCoreModule, openStore } from './wiring/store'
import { noSync, Refreshes, type Sync } from './wiring/sync'
import { wireTray } from './wiring/tray'
import { DOWNLOAD_PAGE, wireUpdates } from './wiring/updates'

const PLACE_BAR_MS = 1500
const PRUNE_MS = 3_600_000
const HELPER_START_MS = 10_000

const { env, platform } = process
const launch = settleLaunch()
if (platform !== 'darwin' && !launch.testing && !claimInstance(launch.dataDir)) process.exit(0)
announceListenScheme()

let isQuitting = false
let tray: TrayIcon | null = null
let secrets: Secrets = new MemorySecrets()
const account: Account = noAccount
const workspaces: Workspaces | null = null

const settings = new SettingsFile(join(launch.dataDir, 'settings.json'), platform, {
  releaseLocked: launch.releaseBuild,
})
const applyUiLanguage = followUiLanguage()
applyUiLanguage(settings.get().uiLanguage)

const useFake = (): boolean =>
  !launch.releaseBuild && (env.RAVVEL_FAKE_SERVICE === '1' || settings.get().fakeService)
const isSignedIn = (): boolean => launch.testPerson || account.person() !== null
const accountView = () => shownAccount(account.view(), launch.testPerson)

const smoke = new SmokeRun(launch.smokeReport)
const reports = wireReports({
  launch,
  settings: () => settings.get(),
  session: () => account.liveToken(),
  useFake,
  isQuitting: () => isQuitting,
  windows: () => windows,
  log,
})
const loginItem = loginItemFor(launch)
const launchedAtLogin = wasLaunchedAtLogin(launch)
const startHidden = launchedAtLogin && settings.get().setupDone

const core = findCoreModule(launch, log)
const store = openStore(launch, core, settings, log)
const outside = new Outside({
  release: launch.releaseBuild,
  testing: launch.testing,
  openExternal: (address) => shell.openExternal(address),
  log,
})
const openDownloadPage = () => shell.openExternal(DOWNLOAD_PAGE)

const windows: OpenWindows = new OpenWindows({
  testing: launch.testing,
  windowMode: env.RAVVEL_WINDOW,
  startedHidden: () => startHidden && !launch.headless,
  accountReady: () => app.isReady(),
  setupDone: () => settings.get().setupDone,
  isQuitting: () => isQuitting,
  hidesOnClose: () => platform !== 'darwin' && !launch.testing && settings.get().minimizeToTray !== false,
  onAppWindow,
  beforeSetup: () => void microphoneTest.stop(),
  onSetupClosed: () => void setupSteps.dispose(),
  log,
})
const { broadcast } = windows

// The engines of sync, notes, setup and reading aloud take the place of these.
const sync: Sync = noSync
const notes: Notes = noNotes
const microphoneTest: MicrophoneTest = noMicrophoneTest
const setupSteps: SetupSteps = noSetupSteps
const reader = (): BarReader | null => null

const refreshes = new Refreshes({
  sync,
  useFake,
  refreshMe: () => account.refreshMe(),
  pokeWorkspacePages: () => broadcast('wsPoke'),
})
store.setOnWrite(refreshes.wrote)
const historyChanged = () => broadcast('historyChanged')
const libraryChanged = () => broadcast('libraryChanged')
const storedSets = new StoredSets({ store, pokeSync: sync.poke })

const auth = serviceAuth({
  account: () => account,
  setupDone: () => settings.get().setupDone,
  setupOpen: () => windows.setup !== null,
  optOutPending: () => training.noLog,
  forgetWorkspace: () => settings.set({ workspaceId: null }),
})
const training = {
  value: true,
  noLog: false,
  unavailable: true,
  load: async () => true,
  save: async () => {},
}
const shownSettings = () =>
  publicSettings({
    launch,
    settings,
    loginItem,
    training,
    useFake,
    hasDeviceKey: () => secrets.get('sharedKey') !== null,
  })

const target = new TestTarget()
const helper = wireHelper({
  launch,
  settings,
  target,
  bundleChanged: (reason) => updates.bundle.check(reason),
  openSettings: (address) => void outside.open(address),
  onPermissions: (now) => microphoneTest.updatePermission(now.microphone),
  onMicAnswered(result, surface) {
    reports.live().event({ event: 'mic_permission', result, surface })
    if (result === 'denied') {
      reports.live().error('microphone', 'permission_denied', 'Microphone permission was denied')
    }
  },
  onRecordingKeys: (on) => suspendDictation('keys', on),
  onSettingsChanged: () => broadcast('settingsChanged', shownSettings()),
  pushPermissions: () => broadcast('permissionsChanged', helper.permissions.current),
  log,
})

const learned = new LearnedNotice(() => bar.send())
const bar = new Bar({
  windows,
  settings: () => settings.get(),
  learned: () => learned.toast,
  reading: reader,
})

const speech = speechClients({
  launch,
  env,
  serviceUrl: () => settings.get().serviceUrl,
  auth,
  isSignedIn,
  useFake,
})
const dictation = wireDictation({
  launch,
  env,
  helper: helper.link,
  speech,
  auth,
  settings,
  store,
  windows,
  bar,
  reader,
  setupSteps,
  isSignedIn,
  person: () => accountView().personId,
  library: async () => ({ words: await store.words(), style: null, finish: (text) => text }),
  deviceLocale: () => app.getPreferredSystemLanguages()[0] ?? app.getLocale(),
  canSendKeys: () =>
    !helper.edition.blocked && !(launch.storeEdition && helper.permissions.current.postEvents !== 'granted'),
  bundleChanged: () => updates.bundle.check('dictation permission failure'),
  historyChanged,
  onOutcome: (outcome) => reportOutcome(reports.live(), outcome),
  log,
})
const suspendDictation = suspender(dictation)
keepWarm(dictation, isSignedIn)
const isDictating = () => ['listening', 'sending', 'inserting'].includes(dictation.current.kind)

keepHelperReady({
  helper: helper.manager,
  permissions: helper.permissions,
  keys: helper.keys,
  pushPermissions: () => broadcast('permissionsChanged', helper.permissions.current),
  onReady: notes.refreshCalendar,
  signedIn: isSignedIn,
  resumePending: () => dictation.resumePending(),
  onEscape: () => dictation.current.kind !== 'listening' && reader()?.stop(),
  onRecordedKey: (key) => push(windows.app, 'shortcutsKey', key),
  onCrash: (code) =>
    isQuitting || reports.live().error('helper', code, 'The native helper process ended unexpectedly'),
  log,
})

const updates = wireUpdates({
  launch,
  settings,
  windows,
  dictating: isDictating,
  lastDictationAt: () => dictation.lastStopAt ?? 0,
  recordingMeeting: () => notes.current !== null,
  readingAloud: () => reader()?.active ?? false,
  setQuitting: (on) => {
    isQuitting = on
  },
  openDownloadPage,
  onLine: () => tray?.refresh(),
  log,
})

const links = new Links({
  windows,
  joinToken: () => null,
  openJoinLink: () => null,
  openPdf: () => windows.openApp('listen'),
  calendarConnected,
  deliverCallback: (link) => account.deliverCallback(link),
})

const files: LibraryFilesDeps = {
  store,
  keepHistory: () => settings.get().keepHistory,
  workspaceName: () => account.view().workspace?.name ?? null,
  notes: async () => [],
  parseWords: (text) =>
    text
      .split(/\r?\n/)
      .map((line) => line.trim())
      .filter(Boolean),
  chooseExportFile,
  chooseImportFile,
  historyChanged,
  libraryChanged,
  log,
}

const barAct = (action: string) =>
  handleBarAction(action, {
    isSignedIn,
    microphoneTestActive: () => microphoneTest.active,
    selectionHelper: helper.link,
    listenBridge,
    reading: reader,
    openApp: (page) => windows.openApp(page),
    startNewMeetingNote: () => windows.openApp('notes', 'focus', notes.current?.id ?? 'new-meeting'),
    openSignIn: windows.activate,
    requestMicrophone: () => void helper.permissions.askMicrophone(),
    dictationAct: (act) => dictation.act(act),
  })
const listenBridge = createListenSelectionBridge(helper.link)

function calendarConnected(): void {
  notes.refreshCalendar()
  broadcast('calendarChanged')
}

/** A page that goes out of sight leaves the keyboard and the microphone. */
function onAppWindow(event: AppWindowEvent): void {
  if (event === 'focus') {
    void helper.permissions.refreshPermissions()
    refreshes.refreshMeSoon()
  }
  const { recordingKeys } = helper.keys
  if (recordingKeys && event !== 'focus' && event !== 'show') {
    void helper.keys.setShortcutRecordingMode(false)
    push(windows.app, 'shortcutsCancelled')
  }
  if (event !== 'focus' && event !== 'show' && event !== 'blur') void microphoneTest.stop()
}

function applyChanges(before: Settings, now: Settings, patch: Partial<Settings>): Promise<void> {
  const wiring = {
    helper: helper.manager,
    keys: helper.keys,
    bar,
    windows,
    applyUiLanguage,
    pushProfile: () => {},
    checkProviders: () => void account.checkProviders(),
    refreshTray: () => tray?.refresh(),
    pruneHistory: () => void pruneHistory(files),
    setReadRate: () => {},
    meetingNotificationsChanged: notes.look,
  }
  return applySettings(wiring, before, now, patch)
}

const status = () => ({
  helper: helperStatus(helper.manager, helper.path),
  store: store.kind,
  service: useFake() ? 'fake' : 'real',
  hotkey: helper.keys.tapState,
  version: app.getVersion(),
})

if (launch.packaged && !launch.testing) {
  for (const scheme of launch.appName === 'Ravvel' ? ['ravvel', 'ravvel-dev'] : ['ravvel-dev']) {
    app.setAsDefaultProtocolClient(scheme)
  }
}
app.on('open-url', (event, link) => {
  event.preventDefault()
  links.handleUrl(link)
})
app.on('open-file', (event, path) => {
  event.preventDefault()
  links.openFile(path)
})
app.on('second-instance', (_event, argv, folder) => {
  if (!isQuitting) links.secondLaunch(argv, folder)
})
app.on('browser-window-focus', refreshes.focused)
let ignoreActivationUntil = 0
app.on('activate', activated)
// The tray, the menu bar and the keys go on without a window.
app.on('window-all-closed', () => {})
app.on('before-quit', () => {
  isQuitting = true
})

function activated(): void {
  if (Date.now() < ignoreActivationUntil) return
  windows.activate()
  refreshes.focused()
}

app
  .whenReady()
  .then(start)
  .catch((error) => {
    log(`startup failed: ${messageOf(error)}`)
    smoke.fail('startup', error)
  })

async function start(): Promise<void> {
  smoke.mark('mainReady')
  installAppMenu({
    openSettings: () => windows.openApp('settings'),
    openSupport: () => void outside.open(`https://${WEB_DOMAIN}/support/`),
    replayTour: () => windows.openSetup(),
  })
  setDockPresence(launch, startHidden)
  keepLoginItem({ launch, settings, loginItem, launchedAtLogin, log })
  if (await moveToApplications(launch, log)) return
  if (launch.testing && env.RAVVEL_TEST_TARGET === '1') app.setAccessibilitySupportEnabled(true)

  openAccount()
  reports.flushLater()
  followPower({ notes, refreshes, updates })
  account.announceLoaded()

  nativeTheme.themeSource = settings.get().appearance
  nativeTheme.on('updated', () => {
    windows.applyTheme()
    tray?.refresh()
  })
  answerAllPages()
  openBar()
  if (launch.controlSocket) await startTestControl(launch.controlSocket, commands(), log)
  log(`data in ${launch.dataDir}; store ${store.kind}; service ${useFake() ? 'fake' : 'real'}`)
  if (!useFake()) refreshPerson()
  if (!launch.testing && !launch.headless) tray = await openTray()
  openFirstWindow()
  links.firstWindowSettled()
  if (platform !== 'darwin') links.takeArguments(process.argv)

  await startHelper()
  links.ready()
  if (!launch.smokeReport) {
    updates.updater.start()
    updates.bundle.start()
  }
  keepHistoryShort()
  await smoke.check(helper.manager)
}

/** The account manager and the client of the workspace screens begin here. */
function openAccount(): void {
  const isForgetful = launch.headless || (launch.testing && env.RAVVEL_SECRETS === 'memory')
  if (!isForgetful) {
    secrets = new EncryptedSecrets(join(launch.dataDir, 'secrets.bin'), systemEncryption(safeStorage))
  }
  const formerKey = settings.takeLegacyKey()
  if (formerKey) secrets.set('sharedKey', formerKey)

  let workspaceId = account.activeWorkspaceId()
  account.onChange((view) => {
    broadcast('accountChanged', shownAccount(view, launch.testPerson))
    if (view.activeWorkspaceId === workspaceId) return
    workspaceId = view.activeWorkspaceId
    historyChanged()
    libraryChanged()
  })
  followSession({
    account,
    notes,
    sync,
    store,
    broadcast,
    startSync: () => {},
    endDictation: () => dictation.endSession(),
    endListen: () => reader()?.stop(),
    endTests() {
      void setupSteps.dispose()
      void microphoneTest.stop()
    },
  })
}

function refreshPerson(): void {
  if (launch.testDeviceCalls) account.ensureDevice().catch(() => {})
  void account.refreshMe()
}

function answerAllPages(): void {
  answerPages({
    launch,
    auth,
    isFake: speech.isFake,
    account: () => account,
    workspaces: () => workspaces,
    accountView,
    isSignedIn,
    sync,
    outside,
    settings,
    training,
    loginItem,
    setDeviceKey: (key) => secrets.set('sharedKey', key),
    helper: helper.manager,
    permissions: helper.permissions,
    dictation,
    windows,
    microphoneTest,
    setupSteps,
    updates,
    store,
    sets: storedSets,
    files,
    localCalendar: { status: 'notDetermined', eventCount: 0, refresh: async () => {} },
    otherAppsData: {
      appStore: launch.storeEdition,
      isSignedIn,
      coreDetect: core?.detectCompetitors,
      coreInspectPath: core?.inspectCompetitorPath,
      coreImport: (choice) => store.importCompetitor(choice),
      openFolderDialog: chooseFolder,
      onLibraryChanged: libraryChanged,
      onNotesChanged: () => broadcast('notesChanged', ''),
      onHistoryChanged: historyChanged,
      onSyncedWrite: sync.poke,
      log,
    },
    status,
    publicSettings: shownSettings,
    applySettings: applyChanges,
    libraryView: async () => ({
      available: store.available,
      words: store.listWords(),
      snippets: store.listSnippets(),
      styles: store.listStyles(),
      formatting: store.getStyleFormatting(),
      suggestions: [],
    }),
    home: async () => ({
      greeting: '',
      date: '',
      hotkey: hotkeyLabel(settings.get().hotkey),
      nextMeeting: null,
      preferredRange: 'week',
      dictated: false,
      words: 0,
    }),
    setTimeRange: async (range) => range,
    insights: async () => null,
    sentenceFor: () => t('workspace.error.generic'),
    chooseExportFile,
    openDownloadPage,
    openLoginItemSettings: () =>
      void outside.open('x-apple.systempreferences:com.apple.LoginItems-Settings.extension'),
    openJoinLink: async () => null,
    isRecordingMeeting: () => notes.current !== null,
    pokeSync: () => refreshes.pokeSyncSoon(5000),
    historyChanged,
    libraryChanged,
    dataChanged() {
      historyChanged()
      libraryChanged()
    },
    calendarChanged: calendarConnected,
    barAct,
    relaunch: updates.relaunch,
    reportFromPage: reports.fromPage,
    recordShortcut: (on) => void helper.keys.setShortcutRecordingMode(on),
    log,
  })
}

function openBar(): void {
  const window = createBarWindow()
  windows.bar = window
  windows.follow(window, 'bar')
  window.webContents.on('did-finish-load', bar.send)
  const timer = setInterval(() => placeBar(window), PLACE_BAR_MS)
  window.on('closed', () => {
    clearInterval(timer)
    windows.bar = null
  })
}

const openTray = () =>
  wireTray(launch, {
    actions: {
      openRavvel: windows.activate,
      startDictation: ifSignedIn(() => dictation.act('dictate')),
      recordMeeting: ifSignedIn(() => windows.openApp('notes', 'focus', 'new-meeting')),
      newQuickNote: ifSignedIn(() => windows.openApp('notes')),
      checkForUpdates() {
        void updates.updater.check(true)
        if (isSignedIn()) windows.openApp('settings', 'focus', 'about')
      },
      quitRavvel: () => app.quit(),
    },
    listenItems: async () => [],
    updateLine: updates.trayLine,
    log,
  })

const ifSignedIn = (act: () => void) => () => (isSignedIn() ? act() : windows.activate())

/** After an update, the person is back where they were. */
function openFirstWindow(): void {
  const resume = updates.host.takeResume()
  if (resume) {
    log(
      `updates: restarted from ${resume.fromVersion} into ${resume.toVersion} in ${Date.now() - resume.at} ms`,
    )
    // The platform activates what it has just opened.
    if (!resume.windowVisible) ignoreActivationUntil = Date.now() + 5000
  }
  const { setupDone } = settings.get()
  const mode = startupWindowMode(env.RAVVEL_WINDOW, launchedAtLogin, setupDone)
  const show = mode === 'inactive' ? 'inactive' : 'focus'
  if (resume && setupDone) {
    if (resume.windowVisible) windows.openApp(resume.page, 'focus', resume.sub ?? undefined)
  } else if (mode !== 'none') {
    if (setupDone) windows.openApp('home', show)
    else windows.openSetup(show)
  }
}

/** Keys and microphone are worth waiting for, but not for ever. */
async function startHelper(): Promise<void> {
  const late = new Promise<never>((_resolve, reject) => {
    setTimeout(() => reject(new Error('it takes longer than expected')), HELPER_START_MS).unref()
  })
  await Promise.race([helper.manager.start(), late]).catch((error) => {
    const hint = launch.packaged ? '' : ' (npm run build makes it)'
    log(`the helper did not start: ${messageOf(error)}${hint}`)
  })
}

function keepHistoryShort(): void {
  const prune = () =>
    void pruneHistory(files).catch((error) => log(`pruning the History failed: ${messageOf(error)}`))
  prune()
  setInterval(prune, PRUNE_MS).unref()
}

const commands = () =>
  testCommands({
    dictation,
    bar,
    act: barAct,
    helper: helper.manager,
    keys: helper.keys,
    permissions: helper.permissions,
    store,
    settings,
    windows,
    outside,
    target,
    fakes: speech.fakes,
    status,
    account: accountView,
    settingsChanged() {
      applyUiLanguage(settings.get().uiLanguage)
      tray?.refresh()
    },
    historyChanged,
    activate: activated,
    handleUrl: links.handleUrl,
  })

let isDown = false
app.on('will-quit', (event) => {
  if (isDown) return
  event.preventDefault()
  void shutDown().finally(() => {
    isDown = true
    app.quit()
  })
})

/** Takes everything down in order; the stores close last, when nothing writes any more. */
async function shutDown(): Promise<void> {
  isQuitting = true
  tray?.destroy()
  updates.updater.stop()
  updates.host.stop()
  updates.bundle.stop()
  notes.dispose()
  void sync.stop()
  account.dispose()
  await Promise.allSettled([setupSteps.dispose(), microphoneTest.stop()])
  dictation.dispose()
  await helper.manager.stop()
  store.close()
}
