import { existsSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { app, BrowserWindow, clipboard, ipcMain, nativeTheme, shell } from 'electron'
import { CH } from '../shared/ipc'
import type { AccountView } from '../shared/records/account'
import type { Settings } from '../shared/records/settings'
import { Bar } from './bar'
import { answer, listen, push } from './channels'
import { accountAnswers, accountListeners } from './channels/account'
import { appAnswers } from './channels/app'
import { barListeners } from './channels/bar'
import { dataAnswers } from './channels/data'
import { historyAnswers } from './channels/history'
import { homeAnswers } from './channels/home'
import { libraryAnswers } from './channels/library'
import { listenAnswers, listenListeners } from './channels/listen'
import { notesAnswers, notesListeners } from './channels/notes'
import { permissionAnswers } from './channels/permissions'
import { servicePageAnswers } from './channels/service-pages'
import { settingsAnswers } from './channels/settings'
import { setupAnswers, setupListeners } from './channels/setup'
import { updateAnswers, updateListeners } from './channels/updates'
import { workspaceAnswers } from './channels/workspaces'
import type { BarAction } from './dictation/machine'
import { deleteRecording } from './dictation/recordings'
import { haunt } from './ghost-windows'
import { HelperKeys } from './helper/keys'
import { HelperManager } from './helper/manager'
import { resolveHelperBinary } from './helper/paths'
import { PermissionKeeper } from './helper/permissions'
import { helperStatus, keepHelperReady } from './helper/readiness'
import { selectionHelper } from './helper/selection'
import { wireUiLanguage } from './i18n'
import { readLaunch } from './launch'
import { log } from './log'
import { OpenWindows } from './open-windows'
import { Outside } from './outside'
import { serviceAuth } from './service/auth'
import { SettingsFile, useReleaseDefaults } from './settings'
import { StoreHub } from './store/hub'
import { loadCoreModule } from './store/module'
import { testCommands } from './test-control/commands'
import { startTestControl } from './test-control/server'
import { TestTarget } from './test-control/target'
import { createBarWindow, placeBar } from './windows'
import { SIGNED_OUT, shownAccount } from './wiring/account'
import { wireDictation } from './wiring/dictation'
import { speechClients } from './wiring/speech'

const { env, platform } = process
const launch = readLaunch({
  env,
  platform,
  argv: process.argv,
  execPath: process.execPath,
  packaged: app.isPackaged,
  storeEdition: process.mas === true,
  builtForTests: false,
  appDataDir: app.getPath('appData'),
})
app.setName(launch.appName)
app.setPath('userData', launch.dataDir)
if (launch.releaseDefaults) useReleaseDefaults(platform)
if (launch.ghostWindows) haunt()

const settings = new SettingsFile(join(launch.dataDir, 'settings.json'), platform, {
  releaseLocked: launch.releaseBuild,
})

const applyUiLanguage = wireUiLanguage({
  preferredLanguages: () => app.getPreferredSystemLanguages(),
  applicationLocale: () => app.getLocale(),
  override: env.RAVVEL_LOCALE,
  answerPages: (locale) =>
    ipcMain.on(CH.uiLocaleSync, (event) => {
      event.returnValue = locale()
    }),
  tellWindows: (locale) => {
    for (const window of BrowserWindow.getAllWindows()) push(window, 'uiLocale', locale)
  },
})

const recordingsDir = join(launch.dataDir, 'recordings')
const store = new StoreHub({
  dataDir: launch.dataDir,
  mod:
    env.RAVVEL_STORE === 'jsonl'
      ? null
      : loadCoreModule([env.RAVVEL_CORE_NODE, join(app.getAppPath(), 'out/core/index.cjs')], log),
  prefer: env.RAVVEL_STORE,
  workspace: () => settings.get().workspaceId,
  recordingsDir,
  deleteRecording,
  log,
})

const place = {
  platform,
  packaged: launch.packaged,
  resourcesDir: process.resourcesPath,
  appDir: app.getAppPath(),
}
const builtHelper = join(app.getAppPath(), 'out/helper/ravvel-helper')
const helperPath = resolveHelperBinary({
  ...place,
  homeDir: homedir(),
  override: env.RAVVEL_HELPER || (existsSync(builtHelper) ? builtHelper : undefined),
})
const helper = new HelperManager({ command: helperPath, log })

let isQuitting = false
const isSignedIn = (): boolean => launch.testPerson
const accountView = (): AccountView => shownAccount(SIGNED_OUT, launch.testPerson)
const useFake = (): boolean =>
  !launch.releaseBuild && (env.RAVVEL_FAKE_SERVICE === '1' || settings.get().fakeService)

const outside = new Outside({
  release: launch.releaseBuild,
  testing: launch.testing,
  openExternal: (address) => shell.openExternal(address),
  log,
})

const windows: OpenWindows = new OpenWindows({
  testing: launch.testing,
  windowMode: env.RAVVEL_WINDOW,
  startedHidden: () => false,
  accountReady: () => true,
  setupDone: () => settings.get().setupDone,
  isQuitting: () => isQuitting,
  hidesOnClose: () => platform !== 'darwin' && !launch.testing && settings.get().minimizeToTray !== false,
  onAppWindow: (event) => {
    if (event === 'focus') void permissions.refreshPermissions()
  },
  beforeSetup: () => {},
  onSetupClosed: () => {},
  log,
})

const permissions = new PermissionKeeper({
  helper,
  platform,
  storeEdition: launch.storeEdition,
  simulated:
    launch.testing && env.RAVVEL_SIMULATE_PERMISSIONS === '1'
      ? { accessibility: 'notDetermined', microphone: 'notDetermined', inputMonitoring: 'notDetermined' }
      : undefined,
  bundleChanged: () => false,
  openSettings: (address) => void outside.open(address),
  onChanged: (now) => {
    windows.broadcast('permissionsChanged', now)
    void keys.startTap()
  },
  onMicAnswered: () => {},
  log,
})

const keys = new HelperKeys({
  helper,
  settings,
  platform,
  permissions: () => permissions.current,
  checkEdition: async () => false,
  keyboardType: env.RAVVEL_E2E ? env.RAVVEL_E2E_KEYBOARD_TYPE : undefined,
  onRecording: (on) => dictation.setSuspended(on),
  onSettingsChanged: () => windows.broadcast('settingsChanged', publicSettings()),
  onTapChanged: () => windows.broadcast('permissionsChanged', permissions.current),
  log,
})

const publicSettings = () => ({
  ...settings.get(),
  openAtLogin: settings.get().openAtLogin !== false,
  openAtLoginStatus: 'unsupported' as const,
  fakeService: useFake(),
  hasDeviceKey: false,
  devControls: !launch.releaseBuild,
  training: null,
})

const auth = serviceAuth({
  account: () => null,
  setupDone: () => settings.get().setupDone,
  setupOpen: () => windows.setup !== null,
  optOutPending: () => false,
  forgetWorkspace: () => settings.set({ workspaceId: null }),
})

const speech = speechClients({
  launch,
  env,
  serviceUrl: () => settings.get().serviceUrl,
  auth,
  isSignedIn,
  useFake,
})

const bar = new Bar({ windows, settings: () => settings.get(), learned: () => null, reading: () => null })
const historyChanged = () => windows.broadcast('historyChanged')
const libraryChanged = () => windows.broadcast('libraryChanged')

const target = new TestTarget()
const dictationHelper = launch.testing
  ? selectionHelper(helper, {
      app: () => target.app,
      page: () => target.page,
      holdsSelection: env.RAVVEL_TEST_SELECTION === 'target',
    })
  : helper

const status = () => ({
  helper: helperStatus(helper, helperPath),
  store: store.kind,
  service: useFake() ? 'fake' : 'real',
  hotkey: keys.tapState,
  version: app.getVersion(),
})

const dictation = wireDictation({
  launch,
  env,
  helper: dictationHelper,
  speech,
  auth,
  settings,
  store,
  windows,
  bar,
  isSignedIn,
  person: () => (launch.testPerson ? 'test-person' : null),
  library: async () => ({ words: await store.words(), style: null, finish: (text) => text }),
  deviceLocale: () => app.getPreferredSystemLanguages()[0] ?? app.getLocale(),
  canSendKeys: () => true,
  bundleChanged: () => false,
  historyChanged,
  log,
})

keepHelperReady({
  helper,
  permissions,
  keys,
  pushPermissions: () => windows.broadcast('permissionsChanged', permissions.current),
  onReady: () => {},
  signedIn: isSignedIn,
  resumePending: () => dictation.resumePending(),
  onEscape: () => {},
  onRecordedKey: (key) => push(windows.app, 'shortcutsKey', key),
  onCrash: () => {},
  log,
})

function applySettings(before: Settings, now: Settings): void {
  if (now.uiLanguage !== before.uiLanguage) applyUiLanguage(now.uiLanguage)
  if (now.appearance !== before.appearance) {
    nativeTheme.themeSource = now.appearance
    windows.applyTheme()
  }
  bar.send()
}

app.whenReady().then(async () => {
  applyUiLanguage(settings.get().uiLanguage)
  nativeTheme.themeSource = settings.get().appearance
  nativeTheme.on('updated', windows.applyTheme)
  answer({
    ...listenAnswers,
    ...notesAnswers,
    ...appAnswers({
      status,
      analytics: { enabled: false, launchId: '', appVersion: app.getVersion() },
      open: outside.open,
    }),
    ...settingsAnswers({
      settings,
      helper,
      keys,
      publicSettings,
      applySettings,
      broadcast: (shown) => windows.broadcast('settingsChanged', shown),
    }),
    ...permissionAnswers(permissions),
    ...accountAnswers({ view: accountView }),
    ...workspaceAnswers(),
    ...servicePageAnswers(),
    ...historyAnswers({
      store,
      historyChanged,
      copy: (text) => clipboard.writeText(text),
      repolish: async (item) => item.formatted,
      log,
    }),
    ...libraryAnswers({ store, libraryChanged, log }),
    ...dataAnswers({ store, historyChanged }),
    ...homeAnswers({ hotkey: () => settings.get().hotkey }),
    ...setupAnswers({ isSignedIn, settings, windows }),
    ...updateAnswers(),
  })
  listen({
    ...listenListeners,
    ...notesListeners,
    ...accountListeners,
    ...barListeners({ act: (action) => dictation.act(action as BarAction) }),
    ...setupListeners({ isSignedIn, settings, windows }),
    ...updateListeners,
    shortcutsRecording: (_asker, on) => void keys.setShortcutRecordingMode(on === true),
    appRelaunch() {},
    reportError() {},
  })

  const barWindow = createBarWindow()
  windows.bar = barWindow
  barWindow.webContents.on('did-finish-load', bar.send)
  setInterval(() => placeBar(barWindow), 1500)

  if (launch.controlSocket) {
    const commands = testCommands({
      dictation,
      bar,
      act: (action) => dictation.act(action as BarAction),
      helper,
      keys,
      permissions,
      store,
      settings,
      windows,
      outside,
      target,
      fakes: speech.fakes,
      status,
      account: accountView,
      settingsChanged: () => applyUiLanguage(settings.get().uiLanguage),
      historyChanged,
      activate: windows.activate,
      handleUrl: () => {},
    })
    await startTestControl(launch.controlSocket, commands, log)
  }

  if (settings.get().setupDone) windows.openApp('home')
  else windows.openSetup()
  await helper.start().catch((error) => log(`the helper did not start: ${error}`))
})

app.on('window-all-closed', () => {})
app.on('before-quit', () => {
  isQuitting = true
})
app.on('will-quit', () => {
  dictation.dispose()
  void helper.stop()
  store.close()
})
