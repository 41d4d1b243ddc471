/*
 * Looks for a chunk's sound and timings in the downloads first, then on the device, and asks the
 * service last. Timings from the device or the service go through a shared cache, while downloaded
 * ones are read anew each time.
 */
import type { ListenTimingsAnswer } from '../../shared/records/listen'
import { messageOf } from '../message-of'
import type { HttpListenApi } from './api'
import { type DeviceChunks, soundAnswer } from './device-chunks'
import type { ListenDownloads } from './downloads'
import { ListenTimingsCache } from './timings'

export interface SoundsDeps {
  downloads: Pick<ListenDownloads, 'audio' | 'timings'>
  device: Pick<DeviceChunks, 'has' | 'get'>
  api: Pick<HttpListenApi, 'audioStream' | 'timings'>
  log(line: string): void
}

/** A chunk's sound and word timings, from the nearest place that has them: the disk, the computer's voice, the service. */
export class Sounds {
  private readonly kept = new ListenTimingsCache()

  constructor(private readonly deps: SoundsDeps) {}

  /**
   * An arrow function in a field keeps its `this` when it is handed on as a plain function. `next`
   * matters to the service alone.
   */
  fetch = async (chunkId: string, voice: string, next: readonly string[] = []): Promise<Response> => {
    const { downloads, device, api } = this.deps
    const audio = await downloads.audio(chunkId, voice)
    if (audio) return soundAnswer(audio)
    // The device is asked by chunk id without the voice, and its sound is WAV, so the type has to
    // be given.
    if (device.has(chunkId)) return soundAnswer((await device.get(chunkId)).wav, 'audio/wav')
    return api.audioStream(chunkId, voice, next)
  }

  async timings(chunkId: string, voice: string): Promise<ListenTimingsAnswer> {
    const { downloads, device, api, log } = this.deps
    const timings = await downloads.timings(chunkId, voice)
    if (timings) return { status: 'ok', timings }
    // Passed on as a function, so that neither device nor service is asked before the cache calls
    // it.
    const fetch = async () =>
      device.has(chunkId) ? (await device.get(chunkId)).timings : api.timings(chunkId, voice)
    return this.kept.getOrFetch(chunkId, voice, fetch, (error) =>
      log(`listen timings ${chunkId.slice(0, 8)} failed: ${messageOf(error)}`),
    )
  }
}
