import { join } from 'node:path'
import { AccountFailure } from '@ravvel/contract/errors'
import { t } from '../../shared/i18n'
import type { Settings } from '../../shared/records/settings'
import type { Credentials } from '../service/auth'
import type { ServicePlace } from '../service/client'
import type { CoreStore } from '../store/core'
import type { LongJob } from '../store/hub'
import { HttpListenApi } from './api'
import { Books } from './books'
import { DeviceChunks } from './device-chunks'
import { ListenDownloads } from './downloads'
import { FaviconResponseCache } from './icons'
import { ListenLibrary } from './library'
import { VoicePreviews } from './previews'
import { sentenceOf } from './sentences'
import { Sounds } from './sounds'
import { ListenStreamCache } from './stream'
import { ListenThumbs } from './thumbs'
import { Voices } from './voices'

export interface ListenEngineDeps {
  service: ServicePlace & { auth: Credentials }
  dataDir: string
  /** Null when there is no database to keep items in. */
  store(): CoreStore | null
  /** The same for work that takes its time. */
  longJob(): Pick<LongJob, 'store'> | null
  isSignedIn(): boolean
  /** Whose downloads count; null while nobody is signed in. */
  personId(): string | null
  settings(): Pick<Settings, 'voice' | 'listenAutoDownload' | 'listenRemoveFinished'>
  /** The pages read the library again. */
  changed(): void
  pokeSync(): void
  /** False: nothing is fetched before it is asked for. */
  fetchAhead: boolean
  /** Hears of each chunk whose sound is asked of the service. */
  onAudio?(chunkId: string): void
  log(line: string): void
}

export type ListenEngine = ReturnType<typeof openListen>

/** Everything that reads aloud, but the players themselves. */
export function openListen(deps: ListenEngineDeps) {
  const { changed, log, dataDir } = deps
  const api = new HttpListenApi(deps.service, deps.onAudio)
  const voices = new Voices({
    fetch: () => api.voices(),
    file: join(dataDir, 'listen-voices.json'),
    chosen: () => deps.settings().voice,
  })
  const device = new DeviceChunks()
  const books = new Books({
    api,
    changed() {
      library.noteBookLengths()
      changed()
    },
  })
  const downloads: ListenDownloads = new ListenDownloads({
    root: join(dataDir, 'listen-downloads'),
    owner: deps.personId,
    fetchChunk: (chunkId, voice) => api.downloadChunk(chunkId, voice),
    plan: (...plan) => library.plan(...plan),
    isThere: (id) => library.get(id) !== null,
    found: ({ book }) => book && books.keep(book.manifest),
    changed,
    log,
  })
  const sounds = new Sounds({ downloads, device, api, log })
  const stream = new ListenStreamCache({
    fetch: sounds.fetch,
    // Whatever the service didn't refuse, this computer couldn't do.
    sentence: (error) => (error instanceof AccountFailure ? sentenceOf(error) : t('listen.player.playError')),
    log,
  })
  const library: ListenLibrary = new ListenLibrary({
    ...deps,
    ...{ api, books, voices, device, downloads },
    prepare(chunkId, voice) {
      if (!deps.fetchAhead) return
      stream.warm(chunkId, voice)
      void sounds.timings(chunkId, voice)
    },
  })
  const thumbs = new ListenThumbs({ dir: join(dataDir, 'listen-thumbs'), fetch: (id) => api.thumb(id) })
  return {
    ...{ api, voices, device, books, downloads, sounds, stream, library, thumbs },
    previews: new VoicePreviews(api, (voice) => voices.modelOf(voice)),
    icons: new FaviconResponseCache(api),
  }
}
