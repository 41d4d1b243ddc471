/*
 * Connects the windows with the other parts of the main process, mostly through callbacks that
 * look a part up at the moment they run. Events of the app window arrive in one function, which
 * sorts them by how far the page has gone: out of focus, out of sight, or ended. The bar window is
 * made separately, is held in windows.bar until it closes, and is put back in its place by a timer
 * and by display changes.
 */
import { app, type BrowserWindow, screen, shell } from 'electron'
import type { Settings } from '../../shared/records/settings'
import { Outside } from '../launch/outside'
import { log } from '../log'
import { type AppWindowEvent, OpenWindows } from '../windows/open-windows'
import { push } from '../windows/push'
import { createBarWindow, placeBar } from '../windows/windows'
import type { Parts } from './parts'
import { keepLastWords } from './quitting'

export const wireOutside = ({ launch }: Parts): Outside =>
  new Outside({
    release: launch.releaseBuild,
    testing: launch.testing,
    openExternal: (address) => shell.openExternal(address),
    log,
  })

/** Who closes the window in a meeting doesn't mean its recording. */
export const afterClosing = ({ minimizeToTray }: Settings, isRecording: boolean) =>
  minimizeToTray === false && !isRecording ? 'quit' : 'hide'

export function wireWindows(parts: Parts): OpenWindows {
  // launch and settings are read at once, so both must be built by now. Parts such as notes, links
  // and microphoneTest are reached only inside the callbacks and may come later.
  const { launch, settings } = parts
  // The settings and the current meeting are read at each close, so a changed setting counts for
  // the very next one.
  const onClose = () => {
    if (process.platform === 'darwin' || launch.testing) return 'stay'
    return afterClosing(settings.get(), parts.notes.meeting.current !== null)
  }
  return new OpenWindows({
    testing: launch.testing,
    windowMode: process.env.RAVVEL_WINDOW,
    startedHidden: () => parts.launchedAtLogin && !launch.headless,
    isSettled: () => parts.links.isSettled,
    setupDone: () => settings.get().setupDone,
    isQuitting: () => parts.isQuitting,
    onClose,
    quit: () => app.quit(),
    keepLastWords: () => keepLastWords(parts),
    onAppWindow: (event) => followAppWindow(parts, event),
    beforeSetup: () => void parts.microphoneTest.stop(),
    onSetupLeft: () => forgetSetup(parts),
    log,
  })
}

const ENDS_PAGE: AppWindowEvent[] = ['crashed', 'leaving', 'closed']
/**
 * The lists are nested: blur ends shortcut recording alone, hide and minimize also stop the
 * microphone test, and closed does both and clears what the page had reported.
 */
const LEAVES_MICROPHONE: AppWindowEvent[] = ['hide', 'minimize', ...ENDS_PAGE]
const LEAVES_KEYS: AppWindowEvent[] = ['blur', ...LEAVES_MICROPHONE]

/** A page that goes out of sight gives back the keyboard and the microphone; with one that ends, all that it said ends. */
function followAppWindow(parts: Parts, event: AppWindowEvent): void {
  const { helper, refreshes, windows, notes, microphoneTest } = parts
  if (event === 'focus') {
    void helper.permissions.refreshPermissions()
    refreshes.refreshMeSoon()
  }
  // Without a shortcut being recorded nothing is pushed, so an ordinary blur doesn't tell the page
  // of a cancellation.
  if (LEAVES_KEYS.includes(event) && helper.keys.recordingKeys) {
    void helper.keys.setShortcutRecordingMode(false)
    push(windows.app, 'shortcutsCancelled')
  }
  if (LEAVES_MICROPHONE.includes(event)) void microphoneTest.stop()
  if (ENDS_PAGE.includes(event)) forgetAppPage(parts)
  notes.offers.nub.update()
}

function forgetAppPage({ account, updates, listen, notes }: Parts): void {
  account.leaveSignIn()
  updates.host.report({ listenPlaying: false, noteUnsaved: false })
  listen.followPlayback(null)
  notes.quickNotes.stopSpeaking()
}

function forgetSetup({ account, setupSteps, listen }: Parts): void {
  account.leaveSignIn()
  listen.practice.arm(false)
  void setupSteps.dispose()
}

const PLACE_MS = 1500

export function openBar({ windows, bar, listen }: Parts): void {
  const window = createBarWindow()
  windows.bar = window
  windows.follow(window, 'bar')
  window.webContents.on('did-finish-load', bar.send)
  // What it was playing is gone with it.
  window.webContents.on('render-process-gone', () => listen.reader.stop())
  keepBarInPlace(window)
  window.on('closed', () => {
    windows.bar = null
  })
}

/** The bar follows the person from display to display. Where there is only one, it moves when that one changes. */
function keepBarInPlace(window: BrowserWindow): void {
  // One pending timer at most: again clears the old one first, so several display events in a row
  // don't start several loops. With two displays the bar is placed every 1500 ms; with one, a
  // change places it at once and once more after 1500 ms, and then the loop ends.
  let timer: NodeJS.Timeout | undefined
  const again = () => {
    clearTimeout(timer)
    timer = setTimeout(place, PLACE_MS)
  }
  const place = () => {
    if (window.isDestroyed()) return
    placeBar(window)
    if (screen.getAllDisplays().length > 1) again()
  }
  const changed = () => {
    place()
    // A system may move windows about after it has told.
    again()
  }
  screen.on('display-added', changed)
  screen.on('display-removed', changed)
  screen.on('display-metrics-changed', changed)
  changed()
}
