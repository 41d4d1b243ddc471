import type { Launch } from '../launch'
import type { ServiceAuth } from '../service/auth'
import { HttpDictationService } from '../service/dictation'
import { HttpEditService } from '../service/edit'
import { FakeDictationService, FakeEditService, FakeSessionApi } from '../service/fakes'
import { HttpSessionApi } from '../service/session-api'
import { createDictationStreamFactory } from '../service/stream'

export interface SpeechDeps {
  launch: Pick<Launch, 'testing' | 'fakeSpeech'>
  env: NodeJS.ProcessEnv
  serviceUrl(): string
  auth: ServiceAuth
  isSignedIn(): boolean
  /** The whole service is a stand-in. */
  useFake(): boolean
}

const delay = (value: string | undefined): number | undefined => (value ? Number(value) : undefined)

/** The clients that turn speech into text; each is asked for anew, so that a change of settings counts at once. */
export function speechClients({ launch, env, serviceUrl, auth, isSignedIn, useFake }: SpeechDeps) {
  const fakes = {
    dictation: new FakeDictationService(delay(env.RAVVEL_FAKE_DELAY_MS)),
    sessions: new FakeSessionApi(delay(env.RAVVEL_FAKE_TAIL_MS)),
    edits: new FakeEditService(delay(env.RAVVEL_FAKE_DELAY_MS)),
  }
  const isFake = () => useFake() || launch.fakeSpeech
  const noSessions = launch.testing && env.RAVVEL_SESSIONS === 'off'
  return {
    fakes,
    isFake,
    service: () => (isFake() ? fakes.dictation : new HttpDictationService(serviceUrl(), auth)),
    stream: () =>
      isSignedIn() && !isFake() && env.RAVVEL_STREAM !== 'off'
        ? createDictationStreamFactory({ serviceUrl: serviceUrl(), auth })
        : null,
    sessions() {
      if (!isSignedIn() || noSessions) return null
      return isFake() ? fakes.sessions : new HttpSessionApi(serviceUrl(), auth)
    },
    edit: () => (isFake() ? fakes.edits : new HttpEditService(serviceUrl(), auth)),
  }
}
