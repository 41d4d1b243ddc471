import { appendFile } from 'node:fs/promises'
import { join } from 'node:path'
import { hotkeyLabel } from '../../shared/shortcuts'
import type { Bar } from '../bar'
import type { BarReader } from '../bar-actions'
import { DictationController } from '../dictation/controller'
import type { DictationDeps, Tuning } from '../dictation/deps'
import { pauseReading } from '../dictation/reading-pause'
import type { Launch } from '../launch'
import type { OpenWindows } from '../open-windows'
import type { ServiceAuth } from '../service/auth'
import { uploadRawDictationAudio } from '../service/raw-audio'
import { DictationSessionClient, pendingSessions } from '../service/segment-session'
import { traffic } from '../service/traffic'
import type { SettingsFile } from '../settings'
import type { StoreHub } from '../store/hub'
import { placeBar } from '../windows'
import type { SetupSteps } from './setup'
import type { speechClients } from './speech'

export interface DictationWiring
  extends Pick<
    DictationDeps,
    | 'helper'
    | 'person'
    | 'library'
    | 'deviceLocale'
    | 'canSendKeys'
    | 'bundleChanged'
    | 'onOutcome'
    | 'onPostPasteEdited'
    | 'log'
  > {
  launch: Launch
  env: NodeJS.ProcessEnv
  speech: ReturnType<typeof speechClients>
  auth: ServiceAuth
  settings: SettingsFile
  store: StoreHub
  windows: OpenWindows
  bar: Bar
  isSignedIn(): boolean
  historyChanged(): void
  /** Reads selected text aloud; null while there is none that could. */
  reader(): BarReader | null
  setupSteps: SetupSteps
}

/** Builds the one dictation of the application. */
export function wireDictation(wiring: DictationWiring): DictationController {
  const { launch, env, speech, auth, settings, store, windows, bar, setupSteps, log } = wiring
  const reader = wiring.reader()
  const followReading = reader && pauseReading(reader)
  // The first view comes while the controller is being built.
  let controller: DictationController | undefined
  controller = new DictationController({
    ...wiring,
    ...speech,
    newSession: (deps, id, sessionId) => new DictationSessionClient(deps, id, sessionId),
    pendingSessions,
    traffic: () => traffic,
    signedIn: wiring.isSignedIn,
    settings: () => settings.get(),
    store,
    practiceProblem: () => null,
    uploadRawAudio: (recording) =>
      speech.isFake() ||
      uploadRawDictationAudio({ serviceUrl: settings.get().serviceUrl, auth, log, ...recording }),
    recordingsDir: join(launch.dataDir, 'recordings'),
    hotkeyLabel: () => hotkeyLabel(settings.get().hotkey),
    selfPid: process.pid,
    onView(view) {
      const begins = isSpeaking(view) && !isSpeaking(bar.dictation)
      if (begins && windows.bar) placeBar(windows.bar)
      if (controller) followReading?.(view, controller.current)
      bar.dictation = view
      bar.send()
      const isFailure = view.toast && view.toast.kind !== 'inserted' && view.toast.kind !== 'cancelled'
      if (setupSteps.practicing && isFailure) setupSteps.practiceFailed(view.toast!.text)
    },
    onShortcut(name) {
      if (name === 'ask') windows.openApp('notes', 'focus', 'ask')
      else if (reader?.active) reader.stop()
      else reader?.start()
    },
    onSaved: wiring.historyChanged,
    onReport: (report) =>
      appendFile(join(launch.dataDir, 'dictations.jsonl'), `${JSON.stringify(report)}\n`).catch(() => {}),
    onOpenSettings: () => windows.openApp('settings'),
    onOpenSignIn: windows.activate,
    tuning: { ...tuningFor(env), ...(launch.testing && testTuning(env)) },
  })
  return controller
}

const isSpeaking = ({ phase }: { phase: string }): boolean => phase === 'preparing' || phase === 'listening'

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
export function keepWarm(dictation: DictationController, isSignedIn: () => boolean): void {
  setInterval(() => {
    const { lastStopAt } = dictation
    const isRecent = lastStopAt !== null && Date.now() - lastStopAt < WARM_FOR_MS
    if (isRecent && isSignedIn()) dictation.warm().catch(() => {})
  }, WARM_EVERY_MS).unref()
}

/** Dictation pauses while anybody else has the keys or the microphone. */
export function suspender(dictation: DictationController) {
  const holders = new Set<'keys' | 'setup' | 'microphoneTest'>()
  return (holder: 'keys' | 'setup' | 'microphoneTest', on: boolean): void => {
    if (on) holders.add(holder)
    else holders.delete(holder)
    dictation.setSuspended(holders.size > 0)
  }
}
