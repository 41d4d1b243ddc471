import type { PracticeKind } from '../../shared/records/setup'
import { MicrophoneTestHost } from '../setup/microphone-test'
import { suspendDictation } from './dictation'
import type { Parts } from './parts'

export const wireMicrophoneTest = (parts: Parts): MicrophoneTestHost =>
  new MicrophoneTestHost(parts.helper.manager, (on) => suspendDictation(parts, 'microphoneTest', on))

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
