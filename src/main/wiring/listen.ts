import type { ListenPlayback } from '../../shared/records/listen'
import { type ListenEngine, openListen } from '../listen/engine'
import { registerListenProtocol } from '../listen/listen-scheme'
import { log } from '../log'
import type { BarReader } from '../windows/bar-actions'
import { isSignedIn, type Parts } from './parts'

/** Reading aloud as the shell uses it. */
export interface Listen extends ListenEngine {
  /** Reads selected text aloud; null while there is none that could. */
  reader: BarReader | null
  /** The player of the Listen screen told what it is doing. */
  followPlayback(playback: ListenPlayback | null): void
  /** The chunks whose sound was asked of the service, for test runs. */
  asked: string[]
}

const TEST_PERSON = 'test-person'

export function wireListen(parts: Parts): Listen {
  const { launch, service, settings, store, sync, windows } = parts
  const { testing, testPerson, dataDir } = launch
  const asked: string[] = []
  const testAuth = { headers: async () => ({ Authorization: 'Bearer test' }), recover: async () => false }
  const engine = openListen({
    service: testPerson ? { ...service, auth: testAuth } : service,
    dataDir,
    store: () => store.listen(),
    isSignedIn: () => isSignedIn(parts),
    personId: () => parts.account.person()?.personId ?? (testPerson ? TEST_PERSON : null),
    settings: () => settings.get(),
    changed: () => windows.broadcast('listenChanged'),
    pokeSync: () => sync.poke(),
    fetchAhead: process.env.RAVVEL_FAKE_AUDIO !== '1',
    onAudio: testing ? (chunkId) => asked.push(chunkId) : undefined,
    log,
  })
  return {
    ...engine,
    reader: null,
    followPlayback(playback) {
      engine.library.followPlayback(playback)
      parts.tray?.refresh()
    },
    asked,
  }
}

const RESUME_AFTER_MS = 5000
const RESUME_EVERY_MS = 300_000

/** The pages can play from now on, and downloads go on by themselves. */
export function serveListen({ listen }: Parts): void {
  const { stream, previews, icons, thumbs, voices, downloads } = listen
  registerListenProtocol({ stream, previews, icons, thumbs, currentVoice: () => voices.current(), log })
  const resume = () => void downloads.resumeAll()
  setTimeout(resume, RESUME_AFTER_MS).unref()
  setInterval(resume, RESUME_EVERY_MS).unref()
}
