import { AccountFailure } from '@ravvel/contract/errors'
import type { ListenChunk } from '@ravvel/contract/listen'
import { readsOnDevice } from '../../shared/listen/ids'
import { languageName, type RenderedChunk, renderDevice } from './device-voice'
import { Recent } from './recent'

/** Its message names the language in English. */
export class NoDeviceVoice extends AccountFailure {
  constructor(language: string) {
    const message = `This computer has no voice for ${languageName(language)}. Add one in your system's speech settings.`
    super(415, 'unsupported_format', message, 'language')
  }
}

const MOST_NOTED = 5000
const MOST_RENDERED = 64

/** The chunks that the computer's own voice reads; each is spoken once while it is in use. */
export class DeviceChunks {
  private readonly noted = new Recent<{ text: string; language: string }>(MOST_NOTED)
  private readonly renders = new Recent<Promise<RenderedChunk>>(MOST_RENDERED)

  constructor(private readonly render = renderDevice) {}

  /** Remembers what such chunks say. `offset`: where the text starts in what the chunks count from. */
  note(text: string, chunks: readonly ListenChunk[], offset = 0): void {
    for (const { id, start, end, language } of chunks) {
      if (readsOnDevice(language))
        this.noted.set(id, { text: text.slice(start - offset, end - offset), language })
    }
  }

  has(chunkId: string): boolean {
    return this.noted.peek(chunkId) !== undefined
  }

  /** Fails with a `NoDeviceVoice` while there is none; the next time it looks again, for the person may have added one. */
  get(chunkId: string): Promise<RenderedChunk> {
    const running = this.renders.get(chunkId)
    if (running) return running
    const render = this.speak(chunkId)
    this.renders.set(chunkId, render)
    render.catch(() => this.renders.delete(chunkId))
    return render
  }

  private async speak(chunkId: string): Promise<RenderedChunk> {
    const { text = '', language = '' } = this.noted.get(chunkId) ?? {}
    const rendered = await this.render(text, language, chunkId)
    if (!rendered) throw new NoDeviceVoice(language)
    return rendered
  }
}

export const soundAnswer = (bytes: Uint8Array, type = 'audio/mpeg'): Response =>
  new Response(bytes as Uint8Array<ArrayBuffer>, {
    headers: { 'content-type': type, 'content-length': String(bytes.length) },
  })
