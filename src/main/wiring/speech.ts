import { HttpDictationService } from '../service/dictation'
import { HttpSessionApi } from '../service/dictation-session-api'
import { HttpEditService } from '../service/edit'
import { FakeDictationService, FakeEditService, FakeSessionApi } from '../service/fakes'
import { createDictationStreamFactory } from '../service/stream'
import { isSignedIn, type Parts, useFake } from './parts'

const delay = (value: string | undefined): number | undefined => (value ? Number(value) : undefined)

/** The clients that turn speech into text; each is asked for anew, so that a change of settings counts at once. */
export function speechClients(parts: Parts) {
  const { launch, service } = parts
  const { env } = process
  const fakes = {
    dictation: new FakeDictationService(delay(env.RAVVEL_FAKE_DELAY_MS)),
    sessions: new FakeSessionApi(delay(env.RAVVEL_FAKE_TAIL_MS)),
    edits: new FakeEditService(delay(env.RAVVEL_FAKE_DELAY_MS)),
  }
  const isFake = () => useFake(parts) || launch.fakeSpeech
  const noSessions = launch.testing && env.RAVVEL_SESSIONS === 'off'
  return {
    fakes,
    isFake,
    service: () => (isFake() ? fakes.dictation : new HttpDictationService(service)),
    stream: () =>
      isSignedIn(parts) && !isFake() && env.RAVVEL_STREAM !== 'off'
        ? createDictationStreamFactory({ service })
        : null,
    sessions() {
      if (!isSignedIn(parts) || noSessions) return null
      return isFake() ? fakes.sessions : new HttpSessionApi(service)
    },
    edit: () => (isFake() ? fakes.edits : new HttpEditService(service)),
  }
}
