import { join } from 'node:path'
import { log } from '../log'
import { SetupHost } from '../setup/host'
import { MicrophoneTestHost } from '../setup/microphone-test'
import { push } from '../windows/push'
import { suspendDictation } from './dictation'
import { isSignedIn, type Parts } from './parts'
import { recordingsFolder } from './store'

export const wireMicrophoneTest = (parts: Parts): MicrophoneTestHost =>
  new MicrophoneTestHost(parts.helper.manager, (on) => suspendDictation(parts, 'microphoneTest', on))

export const wireSetupSteps = (parts: Parts): SetupHost =>
  new SetupHost({
    helper: parts.helper.manager,
    suspendDictation: (on) => suspendDictation(parts, 'setup', on),
    dropDictation: () => parts.dictation.drop(),
    setPractice: (practice) => parts.dictation.setPractice(practice),
    isSignedIn: () => isSignedIn(parts),
    beforeTest: () => parts.microphoneTest.stop(),
    path: join(recordingsFolder(parts.launch), 'setup-probe.wav'),
    sourceFile: process.env.RAVVEL_AUDIO_SOURCE_FILE,
    onProbe: (probe) => push(parts.windows.setup, 'setupTest', probe),
    onPractice: (event) => push(parts.windows.setup, 'setupPractice', event),
    onError: (code, error) => parts.reports.live().error('setup', code, 'A setup step failed', error),
    log,
  })
