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
  private readonly renders = new Recent<Promise<RenderedChunk | null>>(MOST_RENDERED)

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

  /** Null when the computer has no voice for it; the next time it looks again, for the person may have added one. */
  get(chunkId: string): Promise<RenderedChunk | null> {
    const chunk = this.noted.get(chunkId)
    if (!chunk) return Promise.resolve(null)
    const running = this.renders.get(chunkId)
    if (running) return running
    const render = this.render(chunk.text, chunk.language, chunkId)
    this.renders.set(chunkId, render)
    void render.then((rendered) => rendered ?? this.renders.delete(chunkId))
    return render
  }

  /** The chunk's sound as an answer; it fails with a `NoDeviceVoice`. */
  async respond(chunkId: string): Promise<Response> {
    const rendered = await this.get(chunkId)
    if (rendered) return soundAnswer(rendered.wav, 'audio/wav')
    throw new NoDeviceVoice(this.noted.peek(chunkId)?.language ?? '')
  }
}

export const soundAnswer = (bytes: Uint8Array, type = 'audio/mpeg'): Response =>
  new Response(bytes as Uint8Array<ArrayBuffer>, {
    headers: { 'content-type': type, 'content-length': String(bytes.length) },
  })
