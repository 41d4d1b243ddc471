import type { MicTestState } from '../../shared/records/settings'
import type { PracticeKind } from '../../shared/records/setup'

/** The microphone's test in Settings, as the shell uses it. */
export interface MicrophoneTest {
  readonly active: boolean
  /** `owner` is the page that started it. */
  start(
    owner: number,
    probeId: string,
    uid: string | null,
    send: (state: MicTestState) => void,
  ): 'busy' | null
  /** Stops the test, if it is this page's and this one. */
  stop(owner?: number, probeId?: string): Promise<void>
  updatePermission(microphone: string): void
}

export const noMicrophoneTest: MicrophoneTest & { start(): never } = {
  active: false,
  start() {
    throw new Error('there is no microphone test')
  },
  stop: async () => {},
  updatePermission() {},
}

/** The steps of the setup that need the helper, as the shell uses them. */
export interface SetupSteps {
  readonly testing: boolean
  readonly practicing: PracticeKind | null
  testStart(): Promise<void>
  testStop(): Promise<void>
  practiceStart(kind: PracticeKind): Promise<void>
  practiceStop(): Promise<void>
  practiceFailed(sentence: string): void
  simulateQuiet(): boolean
  dispose(): Promise<void>
}

export const noSetupSteps: SetupSteps = {
  testing: false,
  practicing: null,
  testStart: async () => {},
  testStop: async () => {},
  practiceStart: async () => {},
  practiceStop: async () => {},
  practiceFailed() {},
  simulateQuiet: () => false,
  dispose: async () => {},
}
