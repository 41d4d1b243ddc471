/*
 * Answers the pages about settings, and takes their patches apart. Fields with an effect outside
 * the settings file, such as the login item, the device key, the training choice and the
 * microphone, are handled one after another, and what remains goes to changeSettings in one piece.
 * The answer is then read afresh through publicSettings, so a page sees what was kept and not what
 * it asked for. The handlers also list languages and devices, and start a microphone test only
 * when the asking page may have one and nothing else is using the microphone.
 */
import { Languages } from '@ravvel/contract/voice'
import type {
  Language,
  Microphone,
  MicTestState,
  PublicSettings,
  Settings,
  SettingsPatch,
  TrainingView,
} from '../../shared/records/settings'
import type { TrainingPreference } from '../account/training-preference'
import type { DictationController } from '../dictation/controller'
import type { HelperManager } from '../helper/manager'
import type { Launch } from '../launch/launch'
import type { LoginItemBackend } from '../launch/login-item'
import { setLoginItem } from '../launch/login-item'
import { messageOf } from '../message-of'
import { ServiceClient, type ServicePlace } from '../service/client'
import type { SettingsFile } from '../settings'
import type { SetupHost } from '../setup/host'
import type { MicrophoneTestHost } from '../setup/microphone-test'
import type { OpenWindows } from '../windows/open-windows'
import { push } from '../windows/push'
import type { Answers, Asker } from './answer'

export interface SettingsChannelDeps {
  launch: Pick<Launch, 'releaseBuild'>
  service: ServicePlace
  settings: SettingsFile
  training: TrainingPreference
  loginItem: LoginItemBackend
  setDeviceKey(key: string | null): void
  helper: Pick<HelperManager, 'call'>
  dictation: Pick<DictationController, 'isUnderWay'>
  windows: OpenWindows
  microphoneTest: Pick<MicrophoneTestHost, 'start' | 'stop'>
  setupSteps: SetupHost
  isSignedIn(): boolean
  isRecordingMeeting(): boolean
  publicSettings(): PublicSettings
  /** Carries out what changed, wherever it matters. */
  changeSettings(patch: Partial<Settings>): Promise<void>
  openLoginItemSettings(): void
  pokeSync(): void
  /** A recording that test runs play in place of a microphone. */
  sourceFile: string | undefined
  log(line: string): void
}

const UUID = /^[0-9a-f-]{36}$/i
/**
 * One hour, the time for which a loaded list of languages is used without asking the service
 * again.
 */
const LANGUAGES_MS = 3_600_000

/** Only the main process sets these. */
const OWN_FIELDS = [
  'openAtLoginDefaultApplied',
  'openAtLoginConsentChecked',
  'hotkeyScheme',
  'profileOf',
  'workspaceId',
] as const
/** A release speaks to its own service, and takes its code from its own feed. */
const RELEASE_FIELDS = ['serviceUrl', 'fakeService', 'updateFeedUrl'] as const

export function settingsAnswers(deps: SettingsChannelDeps) {
  const { launch, settings, training, loginItem, helper, windows, microphoneTest, log } = deps
  let languages: { list: Language[]; at: number } | null = null

  // The choice is stored before the system is asked, so it stays even if the system refuses. A
  // failure is logged and not thrown, which lets the rest of the same patch go on.
  function openAtLogin(on: boolean): void {
    settings.set({ openAtLogin: on, openAtLoginDefaultApplied: true, openAtLoginConsentChecked: true })
    try {
      const { status } = setLoginItem(on, loginItem)
      log(`open at login ${on ? 'on' : 'off'}: ${status}`)
      if (on && status === 'requires-approval') deps.openLoginItemSettings()
    } catch (error) {
      log(`open at login failed: ${messageOf(error)}`)
    }
  }

  /** A device that the helper refuses isn't kept. */
  async function acceptedMicrophone(uid: unknown): Promise<Partial<Settings>> {
    // A patch that doesn't mention the microphone gives undefined here and changes nothing, while
    // null is a choice of its own. With 'desk' stored, asking for 'desk' again spares the helper a
    // call.
    const isChoice = typeof uid === 'string' || uid === null
    if (!isChoice || uid === settings.get().microphone) return {}
    return helper.call('selectDevice', { uid }).then(
      () => ({ microphone: uid }),
      () => ({}),
    )
  }

  const isAppWindow = ({ page }: Asker): boolean => windows.app?.webContents === page

  // The asking page must belong to the app window, and that window must be visible and not
  // minimized, so no test starts out of sight.
  function mayTestMicrophone(asker: Asker, probeId: unknown): boolean {
    const isShown = windows.app?.isVisible() === true && !windows.app.isMinimized()
    return isShown && isAppWindow(asker) && UUID.test(String(probeId)) && deps.isSignedIn()
  }

  // Setup, a practice, a meeting recording and a dictation each hold the microphone, and a test
  // must not run beside them.
  function isMicrophoneTaken(): boolean {
    const { testing, practicing } = deps.setupSteps
    const { isUnderWay } = deps.dictation
    return windows.setup !== null || testing || practicing !== null || deps.isRecordingMeeting() || isUnderWay
  }

  return {
    settingsGet() {
      deps.pokeSync()
      return deps.publicSettings()
    },
    async settingsTraining(): Promise<TrainingView> {
      const value = await training.load()
      return { training: value, pendingOptOut: training.noLog, unavailable: training.unavailable }
    },
    // The order matters: a refused training choice rejects before the microphone and the remaining
    // fields are touched. The login item and the device key come earlier and stay as set.
    async settingsSet(_asker, given) {
      const asked: SettingsPatch = typeof given === 'object' ? (given ?? {}) : {}
      const { deviceKey, training: wish, microphone, openAtLogin: atLogin, ...rest } = asked
      const patch: Partial<Settings> = rest
      // The types don't bind what a page sends, so these fields are removed at run time. The patch
      // is a fresh object, and the page's own stays whole.
      for (const field of OWN_FIELDS) delete patch[field]
      if (launch.releaseBuild) for (const field of RELEASE_FIELDS) delete patch[field]
      const { hotkey, hotkeyNotice } = settings.get()
      if (patch.hotkey !== undefined && patch.hotkey !== hotkey) {
        // Whoever restores the defaults, shortcuts and all, has chosen none: their keyboard may need another.
        patch.hotkeyChosen = patch.shortcuts ? undefined : true
        if (hotkeyNotice) patch.hotkeyNotice = 'seen'
      }

      if (typeof atLogin === 'boolean') openAtLogin(atLogin)
      // Spaces around a key are cut off, and a key of nothing but spaces becomes null.
      if (typeof deviceKey === 'string' && !launch.releaseBuild) deps.setDeviceKey(deviceKey.trim() || null)
      if (typeof wish === 'boolean') await training.save(wish)
      // Merges either the accepted device or nothing, so a refused microphone doesn't hold back
      // the other changes.
      Object.assign(patch, await acceptedMicrophone(microphone))

      await deps.changeSettings(patch)
      return deps.publicSettings()
    },
    async settingsLanguages() {
      if (languages && Date.now() - languages.at < LANGUAGES_MS) return languages.list
      try {
        const client = new ServiceClient(deps.service, null)
        const { translateTo } = await client.json({ path: '/v1/languages', timeoutMs: 5000 }, Languages)
        // The time is taken after the answer has arrived, and a failed load leaves both list and
        // time as they were.
        languages = { list: translateTo, at: Date.now() }
      } catch (error) {
        log(`the languages did not load: ${messageOf(error)}`)
      }
      // After a failure an older list still serves, even past its hour, and the next call tries
      // again. Null means that none has ever loaded.
      return languages?.list ?? null
    },
    async settingsDevices(): Promise<Microphone[]> {
      if (deps.sourceFile) return [{ uid: 'recording', name: 'Recorded line (test input)', default: true }]
      // A helper that fails gives an empty list, so the page needs no error case.
      const answer = await helper.call('listDevices').catch(() => null)
      return answer?.devices ?? []
    },
    micTestStart(asker, probeId) {
      // Permission comes before availability: a page that may not test hears 'failed', and never
      // learns whether the microphone is busy.
      if (!mayTestMicrophone(asker, probeId)) return 'failed'
      if (isMicrophoneTaken()) return 'busy'
      const { window, page } = asker
      // Each state carries the id of its test, so the page can tell it from the states of an
      // earlier one.
      const send = (state: MicTestState) => push(window, 'micTestState', { probeId, state })
      return microphoneTest.start(page.id, probeId, settings.get().microphone, send)
    },
    async micTestStop(asker, probeId) {
      // Stopping asks less than starting: the app window may be hidden by now, and its test must
      // still end.
      if (isAppWindow(asker) && typeof probeId === 'string') await microphoneTest.stop(asker.page.id, probeId)
    },
  } satisfies Answers
}
