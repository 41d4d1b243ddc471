import type { Database } from '@ravvel/database/sqlite'
import type { LanguageModel } from './language-model/language-model'
import type { TalkReader } from './language-model/talks'
import type { Migrate } from './migrations'
import type { Router } from './router'
import type { Voices } from './speaking/voices'
import type { Recogniser } from './speech/recogniser'
import type { VoicePrints } from './speech/voice-prints'
import type { Translator } from './translation/translator'

/** What each area is given to register its routes and keep its data. */
export interface Service {
  db: Database
  migrate: Migrate
  route: Router['route']
  socket: Router['socket']
  now: () => number
  testing: boolean
  /** Whether to load at the start what somebody will wait for. */
  warm: boolean
  mail: (address: string, text: string) => void
  post: (place: string, text: string) => void
  /** Shared by all, for each of its processes holds a model in its memory. */
  recogniser: Recogniser
  voicePrints: VoicePrints
  /** Only where somebody has named one: nothing else leaves this service. */
  languageModel: LanguageModel | undefined
  talkReader: TalkReader | undefined
  translator: Translator
  /** Who reads aloud. */
  voices: Voices
  /** This service's own address, for links and photos. */
  address: () => string
  /** Looks after something at these intervals, as long as the service runs. */
  every: (ms: number, look: () => void) => void
  /** Called when the service stops. */
  onClose: (close: () => void) => void
}

/** An area of the service: a function that makes its tables and registers its routes. */
export type Area = (service: Service) => void
