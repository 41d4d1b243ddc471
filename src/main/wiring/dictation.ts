import { appendFile } from 'node:fs/promises'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { app, BrowserWindow } from 'electron'
import { practiceProblem } from '../../shared/setup-practice'
import { hotkeyLabel } from '../../shared/shortcuts'
import { DictationController } from '../dictation/controller'
import type { Tuning } from '../dictation/deps'
import { pauseReading } from '../dictation/reading-pause'
import { log } from '../log'
import { reportOutcome } from '../reports/dictation'
import { DictationSessionClient, pendingSessions } from '../service/dictation-session'
import { uploadRawDictationAudio } from '../service/raw-audio'
import { traffic } from '../service/traffic'
import { Bar } from '../windows/bar'
import { handleBarAction } from '../windows/bar-actions'
import { push } from '../windows/push'
import { tellScreenReader } from '../windows/screen-reader'
import { placeBar } from '../windows/windows'
import { accountView } from './account'
import { learnFromEdits, libraryForDictation } from './library'
import { historyChanged, isSignedIn, type Parts } from './parts'
import { cycleReadSpeed } from './settings'
import { recordingsFolder } from './store'

/** A page that takes longer hangs. */
const PAGE_MS = 500

export const wireBar = (parts: Parts): Bar =>
  new Bar({
    windows: parts.windows,
    settings: () => parts.settings.get(),
    learned: () => parts.learned.toast,
    reading: () => parts.listen.reader,
    tellFailure: (text) => void tellScreenReader(text),
  })

/** What the clicks on the bar do. */
export function wireBarActions(parts: Parts): (action: string) => unknown {
  const { helper, windows, microphoneTest, notes, listen } = parts
  return (action) => {
    if (action === 'forgetLearned') return parts.learning.forgetLearned()
    return handleBarAction(action, {
      isSignedIn: () => isSignedIn(parts),
      microphoneTestActive: () => microphoneTest.active,
      selectionHelper: helper.link,
      listenBridge: listen.selection,
      reader: listen.reader,
      cycleReadSpeed: () => void cycleReadSpeed(parts),
      openApp: (page) => windows.openApp(page),
      startNewMeetingNote: () => windows.openApp('notes', 'focus', notes.meeting.current ?? 'new-meeting'),
      openSignIn: windows.activate,
      requestMicrophone: () => void helper.permissions.askMicrophone(),
      dictationAct: (act) => parts.dictation.act(act),
    })
  }
}

/** Builds the one dictation of the application. */
export function wireDictation(parts: Parts): DictationController {
  const { launch, speech, service, settings, store, windows, bar, helper } = parts
  const { notes, setupSteps, training } = parts
  const { reader, item, practice } = parts.listen
  const followReading = [reader, item].map(pauseReading)
  // The first view comes while the controller is being built.
  let controller: DictationController | undefined
  controller = new DictationController({
    helper: helper.link,
    ...speech,
    newSession: (deps, id, sessionId) => new DictationSessionClient(deps, id, sessionId),
    pendingSessions,
    traffic: () => traffic,
    signedIn: () => isSignedIn(parts),
    person: () => accountView(parts).personId,
    settings: () => settings.get(),
    store,
    library: libraryForDictation(parts),
    practiceProblem,
    addToNote: (id, text) => void notes.quickNotes.append(id, text),
    uploadRawAudio(recording) {
      if (speech.isFake()) return
      void uploadRawDictationAudio(service, { log, isShared: () => training.load(), ...recording })
    },
    recordingsDir: recordingsFolder(launch),
    hotkeyLabel: () => hotkeyLabel(settings.get().hotkey),
    altGrTypes: () => helper.keys.altGrTypes,
    deviceLocale: () => app.getPreferredSystemLanguages()[0] ?? app.getLocale(),
    selfPid: process.pid,
    async isNowhere() {
      const page = BrowserWindow.getFocusedWindow()?.webContents
      const isInField = page?.executeJavaScript(`document.activeElement.matches(':read-write')`)
      return (await Promise.race([isInField, pause(PAGE_MS)]).catch(() => true)) === false
    },
    canSendKeys: () => maySendKeys(parts),
    bundleChanged: () => parts.updates.bundle.check('dictation permission failure'),
    onView(view) {
      const begins = isSpeaking(view) && !isSpeaking(bar.dictation)
      if (begins && windows.bar) placeBar(windows.bar)
      // A recording that is played in History tells nobody of it.
      if (begins) push(windows.app, 'listenControl', 'pause')
      if (controller) for (const follow of followReading) follow(view, controller.current)
      bar.dictation = view
      bar.send()
      notes.quickNotes.follow(view)
      const isFailure = view.toast && view.toast.kind !== 'inserted' && view.toast.kind !== 'cancelled'
      if (setupSteps.practicing && isFailure) setupSteps.practiceFailed(view.toast!.text)
    },
    onShortcut(name) {
      if (name === 'ask') windows.openApp('notes', 'focus', windows.app?.isFocused() ? 'toggle-ask' : 'ask')
      else if (!practice.begin()) reader.toggle()
    },
    onSaved: () => historyChanged(parts),
    onPostPasteEdited: learnFromEdits(parts),
    onReport(report) {
      const file = join(launch.dataDir, 'dictations.jsonl')
      appendFile(file, `${JSON.stringify(report)}\n`, { mode: 0o600 }).catch(() => {})
    },
    onOutcome: (outcome) => reportOutcome(parts.reports.live(), outcome),
    onOpenSettings: () => windows.openApp('settings'),
    onOpenSignIn: windows.activate,
    log,
    tuning: { ...tuningFor(process.env), ...(launch.testing && testTuning(process.env)) },
  })
  return controller
}

const isSpeaking = ({ phase }: { phase: string }): boolean => phase === 'preparing' || phase === 'listening'

/** Two editions must not both type, and one in the sandbox needs the system's leave. */
function maySendKeys({ launch, helper }: Parts): boolean {
  const isAllowed = !launch.storeEdition || helper.permissions.current.postEvents === 'granted'
  return isAllowed && !helper.edition.blocked
}

const tuningFor = (env: NodeJS.ProcessEnv): Tuning => ({
  sourceFile: env.RAVVEL_AUDIO_SOURCE_FILE,
  insertRoute: env.RAVVEL_INSERT_ROUTE === 'copy' ? 'copy' : undefined,
})

const above0 = (value: string | undefined): number | undefined =>
  Number(value) > 0 ? Number(value) : undefined

const testTuning = (env: NodeJS.ProcessEnv): Tuning => ({
  segmentFormat: env.RAVVEL_SEGMENT_FORMAT === 'wav' ? 'wav' : undefined,
  sessionAt: env.RAVVEL_SESSION_AT === 'cut' ? 'cut' : 'press',
  tailMs: above0(env.RAVVEL_TAIL_MS),
  segmentMaxSeconds: above0(env.RAVVEL_SEGMENT_MAX_S),
  fallbackAfterMs: above0(env.RAVVEL_FALLBACK_AFTER_MS),
  maxSeconds: above0(env.RAVVEL_MAX_SECONDS),
})

const WARM_EVERY_MS = 45_000
const WARM_FOR_MS = 600_000

/** Between dictations, the connection to the service stays open for the next one. */
export function keepWarm(parts: Parts): void {
  const { dictation } = parts
  setInterval(() => {
    const { lastStopAt } = dictation
    const isRecent = lastStopAt !== null && Date.now() - lastStopAt < WARM_FOR_MS
    if (isRecent && isSignedIn(parts)) dictation.warm().catch(() => {})
  }, WARM_EVERY_MS).unref()
}

type Holder = 'keys' | 'setup' | 'microphoneTest'
const holders = new Set<Holder>()

/** Dictation pauses while anybody else has the keys or the microphone. */
export function suspendDictation({ dictation }: Parts, holder: Holder, on: boolean): void {
  if (on) holders.add(holder)
  else holders.delete(holder)
  dictation.setSuspended(holders.size > 0)
}
