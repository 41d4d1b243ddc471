/*
 * Starts the main process in two stages and later takes it down in order. The module body first
 * builds the long-lived parts into one shared `parts` object, which most wiring functions receive
 * and read. Order counts there: what a function reads at once must be assigned above it, while
 * callbacks may name parts that come later. `start` runs once Electron is ready, replaces the
 * secrets and the account, opens the windows and then the helper. `shutDown` goes to `quitInOrder`
 * and closes the store at its end.
 */
import { app, session } from 'electron'
import { WEB_DOMAIN } from '../shared/build'
import { MemorySecrets } from './account/secrets'
import { takeWindowsOfX } from './launch/display'
import { lookForKeyRing } from './launch/key-ring'
import { claimInstance } from './launch/single-instance'
import { SmokeRun } from './launch/smoke'
import { LearnedNotice } from './library/learned-notice'
import { StoredSets } from './library/stored-sets'
import { announceListenScheme } from './listen/listen-scheme'
import { log } from './log'
import { messageOf } from './message-of'
import { TestTarget } from './test-control/target'
import { installAppMenu } from './windows/app-menu'
import { keepPagesInPlace, refusePermissions, reloadLostPages } from './windows/page-guard'
import { offerTextMenus } from './windows/text-menu'
import {
  followAccount,
  openAccount,
  openSecrets,
  openWorkspaces,
  refreshPerson,
  wireService,
} from './wiring/account'
import { keepWarm, wireBar, wireBarActions, wireDictation } from './wiring/dictation'
import { keepFloatingInFront } from './wiring/floating'
import { followHelper, startHelper, wireHelper } from './wiring/helper'
import { wireHome } from './wiring/home'
import { followUiLanguage } from './wiring/language'
import { settleLaunch } from './wiring/launch'
import { wireLearning } from './wiring/library'
import { serveListen, wireListen } from './wiring/listen'
import { loginItemFor, wasLaunchedAtLogin } from './wiring/login-item'
import { openNetwork } from './wiring/network'
import { wireNotes } from './wiring/notes'
import { hearTheSystem, wireLinks } from './wiring/outside-calls'
import { answerPages } from './wiring/pages'
import { emptyParts, useFake } from './wiring/parts'
import { followPower } from './wiring/power'
import { holdUpSessionEnd, quitInOrder } from './wiring/quitting'
import { wireReports } from './wiring/reports'
import { followSession } from './wiring/session'
import { followAppearance, keepHistoryShort, openSettings } from './wiring/settings'
import { wireMicrophoneTest, wireSetupSteps } from './wiring/setup'
import { speechClients } from './wiring/speech'
import { keepLoginItem, moveToApplications, openFirstWindow, setDockPresence } from './wiring/start'
import { findCoreModule, openStore, wireFiles } from './wiring/store'
import { wirePersonalData, wireRefreshes, wireSync } from './wiring/sync'
import { serveTestRun, showFieldsToTests } from './wiring/test-run'
import { wireTraining } from './wiring/training'
import { openTray } from './wiring/tray'
import { wireUpdates } from './wiring/updates'
import { openBar, wireOutside, wireWindows } from './wiring/windows'

// Both calls work on Chromium's command line, so they come before anything is built and before
// Electron is ready. The first may start the application again with `--ozone-platform=x11` and
// exit this process.
takeWindowsOfX()
lookForKeyRing()

// First, everything that lives as long as the application. Nothing here waits for the platform.

const parts = emptyParts()
parts.launch = settleLaunch()
parts.smoke = new SmokeRun(parts.launch.smokeReport)
// A second copy ends here, before it opens settings or a store. The exit code is 1 where a smoke
// report is wanted, so that such a run counts as failed, and 0 for a person who simply launched
// twice.
if (!claimInstance(parts.launch)) {
  log('Ravvel is open already, and comes to the front')
  parts.smoke.fail('loading', 'another copy of the application is running')
  process.exit(parts.launch.smokeReport ? 1 : 0)
}
announceListenScheme()

parts.network = openNetwork(parts.launch)
parts.settings = openSettings(parts)
parts.applyUiLanguage = followUiLanguage(parts)
// Holds the place until `start` puts in what `openSecrets` answers and opens the account anew.
// Code wired in between has to look both up in `parts` when it needs them; a reference kept from
// here would be the replaced one.
parts.secrets = new MemorySecrets()
parts.account = openAccount(parts)
parts.workspaces = openWorkspaces(parts)
parts.training = wireTraining(parts)
parts.service = wireService(parts)
parts.reports = wireReports(parts)
parts.loginItem = loginItemFor(parts.launch)
parts.launchedAtLogin = wasLaunchedAtLogin(parts.launch)
parts.outside = wireOutside(parts)
keepPagesInPlace(parts.outside.open)
// Passed as a function, so the flag is read when a page is lost, not now.
reloadLostPages(() => parts.isQuitting)
offerTextMenus()
parts.windows = wireWindows(parts)

parts.core = findCoreModule(parts.launch)
parts.store = openStore(parts)
parts.sync = wireSync(parts)
parts.personal = wirePersonalData(parts)
parts.refreshes = wireRefreshes(parts)
// The store is handed over itself and so must be open by now, while sync is looked up at each
// poke.
parts.storedSets = new StoredSets({ store: parts.store, pokeSync: () => parts.sync.poke() })
parts.files = wireFiles(parts)

parts.target = new TestTarget()
parts.helper = wireHelper(parts)
parts.notes = wireNotes(parts)
parts.microphoneTest = wireMicrophoneTest(parts)
parts.setupSteps = wireSetupSteps(parts)
parts.listen = wireListen(parts)
parts.home = wireHome(parts)
// `parts.bar` is assigned two lines further down; the arrow function puts off reading it until a
// notice is sent.
parts.learned = new LearnedNotice(() => parts.bar.send())
parts.learning = wireLearning(parts)
parts.bar = wireBar(parts)
parts.barAct = wireBarActions(parts)
parts.speech = speechClients(parts)
parts.dictation = wireDictation(parts)
followHelper(parts)
keepFloatingInFront(parts)
keepWarm(parts)

parts.updates = wireUpdates(parts)
parts.links = wireLinks(parts)
hearTheSystem(parts)
quitInOrder(parts, shutDown)
holdUpSessionEnd(parts)
app.whenReady().then(start).catch(failed)

/** The platform is ready: from here on there are windows. */
async function start(): Promise<void> {
  // The account and the secrets are left out here because they are replaced below.
  const { launch, smoke, links, updates, helper, store, windows, outside } = parts
  smoke.mark('mainReady')
  refusePermissions(session)
  installAppMenu({
    openSettings: () => windows.openApp('settings'),
    openSupport: () => void outside.open(`https://${WEB_DOMAIN}/support/`),
    replayTour: () => windows.openSetup(),
  })
  setDockPresence(parts)
  keepLoginItem(parts)
  // An answer of true ends the start: no secrets are opened, and neither window nor helper
  // follows.
  if (await moveToApplications(parts)) return
  showFieldsToTests(parts)

  parts.secrets = openSecrets(parts)
  parts.account = openAccount(parts)
  followAccount(parts)
  followSession(parts)
  parts.reports.flushLater()
  followPower(parts)
  // Stands after `followAccount` and `followSession`, so that what they set up is there when the
  // account is announced.
  parts.account.announceLoaded()

  serveListen(parts)
  followAppearance(parts)
  answerPages(parts)
  openBar(parts)
  await serveTestRun(parts)
  log(`data in ${launch.dataDir}; store ${store.kind}; service ${useFake(parts) ? 'fake' : 'real'}`)
  refreshPerson(parts)
  parts.tray = await openTray(parts)
  openFirstWindow(parts)
  // On macOS links and files arrive as events instead. Elsewhere they are taken before
  // `firstWindowSettled`, so a note's link waits in the queue and opens with the next line.
  if (process.platform !== 'darwin') links.takeArguments(process.argv)
  links.firstWindowSettled()

  await startHelper(parts)
  // The person may quit while the helper starts. Going on would start the updaters after
  // `shutDown` has stopped them.
  if (parts.isQuitting) return
  links.startIsOver()
  if (!launch.smokeReport) {
    updates.updater.start()
    updates.bundle.start()
  }
  keepHistoryShort(parts)
  await smoke.check(helper.manager)
}

function failed(error: unknown): void {
  log(`startup failed: ${messageOf(error)}`)
  parts.smoke.fail('startup', error)
}

/** The stores close last, when nobody writes any more. */
async function shutDown(): Promise<void> {
  const { updates, notes, sync, account, setupSteps, microphoneTest, dictation, helper, store } = parts
  // There is no tray yet when the quit comes early in `start`.
  parts.tray?.destroy()
  updates.updater.stop()
  updates.host.stop()
  updates.bundle.stop()
  notes.dispose()
  await sync.stop()
  account.dispose()
  await setupSteps.dispose()
  await microphoneTest.stop()
  dictation.dispose()
  await helper.manager.stop()
  store.close()
}
