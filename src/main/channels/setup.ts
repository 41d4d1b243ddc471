/*
 * Answers what pages ask of the main process about setup: the test, the practice dictations, the
 * listening practice and the finish. Test and practice starts go through only while somebody is
 * signed in and the setup window is open; their stops pass at any time. What the pages send is
 * narrowed here before it reaches the steps.
 */
import { t } from '../../shared/i18n'
import type { Keyboard, KeyboardInfo } from '../../shared/records/setup'
import type { ListenPractice } from '../read-selection/practice'
import type { SettingsFile } from '../settings'
import type { SetupHost } from '../setup/host'
import type { OpenWindows } from '../windows/open-windows'
import type { Answers, Listeners } from './answer'

export interface SetupChannelDeps {
  isSignedIn(): boolean
  settings: Pick<SettingsFile, 'remember'>
  windows: OpenWindows
  setupSteps: SetupHost
  /** Where people try to have a text read aloud. */
  listen: { practice: ListenPractice }
  keyboards(): Promise<Keyboard[] | null>
  keyboardInfo(): Promise<KeyboardInfo>
}

export const setupAnswers = (deps: SetupChannelDeps) => {
  const { isSignedIn, settings, windows, setupSteps: steps } = deps
  // What a page asked for just before its window closed would never be ended.
  const isUnderWay = () => isSignedIn() && windows.setup !== null
  return {
    async setupTestStart() {
      if (isUnderWay()) await steps.testStart()
    },
    setupTestStop: () => steps.testStop(),
    async setupPracticeStart(_asker, kind) {
      // 'list' gives the list; anything else, undefined included, becomes the email.
      if (isUnderWay()) await steps.practiceStart(kind === 'list' ? 'list' : 'email')
    },
    setupPracticeStop: () => steps.practiceStop(),
    async setupFinish() {
      if (!isSignedIn()) throw new Error(t('main.setup.signInRequired'))
      // Remembered before the wait, so setup counts as done even if disposing of the steps fails.
      // The window closes last, once they have let go.
      settings.remember({ setupDone: true })
      await steps.dispose()
      windows.finishSetup()
    },
    setupKeyboards: deps.keyboards,
    keyboardInfo: deps.keyboardInfo,
  } satisfies Answers
}

export const setupListeners = ({ windows, listen }: Pick<SetupChannelDeps, 'windows' | 'listen'>) =>
  ({
    setupRun: () => windows.openSetup(),
    setupListenArm: (_asker, on) => listen.practice.arm(on === true),
    setupListenStop: () => listen.practice.stop(),
  }) satisfies Listeners
