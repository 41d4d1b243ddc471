import { t } from '../../shared/i18n'
import type { Answers, Listeners } from '../channels'
import type { OpenWindows } from '../open-windows'
import type { SettingsFile } from '../settings'

export interface SetupChannelDeps {
  isSignedIn(): boolean
  settings: Pick<SettingsFile, 'set'>
  windows: OpenWindows
}

export const setupAnswers = ({ isSignedIn, settings, windows }: SetupChannelDeps) =>
  ({
    setupTestStart() {},
    setupTestStop() {},
    setupPracticeStart() {},
    setupPracticeStop() {},
    setupFinish() {
      if (!isSignedIn()) throw new Error(t('main.setup.signInRequired'))
      settings.set({ setupDone: true })
      windows.closeSetup()
      windows.openApp('home', windows.quietly())
    },
    setupKeyboards: () => null,
    keyboardInfo: () => ({}),
  }) satisfies Answers

export const setupListeners = ({ windows }: SetupChannelDeps) =>
  ({
    setupRun: () => windows.openSetup(),
    setupListenArm() {},
    setupListenStop() {},
  }) satisfies Listeners
