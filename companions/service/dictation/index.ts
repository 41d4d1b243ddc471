import type { Area } from '../server'
import { Recogniser } from '../speech/recogniser'
import { liveStream } from './live'
import { segmentSessions } from './segments'
import { uploads } from './uploads'

/** From speech to text, on each of the three ways that a recording can come. */
export const dictation: Area = (service) => {
  const recogniser = new Recogniser()
  if (service.warm) recogniser.warm()
  service.onClose(() => recogniser.close())
  uploads(service, recogniser)
  segmentSessions(service, recogniser)
  liveStream(service, recogniser)
}
