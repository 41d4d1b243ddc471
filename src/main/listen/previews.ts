/*
 * Serves voice samples as a response that may still be arriving or as whole bytes, with one cache
 * behind both. The model is part of each key, so a voice whose model changes misses its former
 * sample. Whole, non-empty samples are the only ones kept.
 */
import type { HttpListenApi } from './api'
import { Recent } from './recent'

const MAX_PREVIEW_CACHE = 24
const PASSED_ON = ['content-length', 'content-range', 'etag']

/** The short samples by which people choose a voice. */
export class VoicePreviews {
  private readonly kept = new Recent<Uint8Array>(MAX_PREVIEW_CACHE)

  constructor(
    private readonly api: Pick<HttpListenApi, 'voicePreview'>,
    /** What speaks for a voice, which may change. */
    private readonly modelOf: (voice: string) => string,
  ) {}

  /** Plays before it has arrived; one that was heard whole is kept. */
  async respond(voice: string, range: string | null): Promise<Response> {
    // A range passes the cache by, because the kept answer is the whole sample with status 200.
    const kept = range ? undefined : this.kept.get(this.keyOf(voice))
    if (kept) return sound(kept, 200, { 'content-length': String(kept.length) })
    const { status, headers, body } = await this.api.voicePreview(voice, range)
    if (!body) return new Response(null, { status: 502 })
    const passed = PASSED_ON.flatMap((name) => {
      const value = headers.get(name)
      return value ? [[name, value]] : []
    })
    // A 206 holds just a part; kept, it would later be played as the whole sample.
    if (status !== 200) return sound(body, status, Object.fromEntries(passed))
    // One branch plays while the other is collected. A listener who stops early doesn't end the
    // download, since a teed source is cancelled only when both branches are. If it breaks off,
    // the empty handler swallows the rejection and nothing is kept.
    const [played, stored] = body.tee()
    new Response(stored).arrayBuffer().then(
      (bytes) => this.keep(voice, new Uint8Array(bytes)),
      () => {},
    )
    return sound(played, status, Object.fromEntries(passed))
  }

  async bytes(voice: string): Promise<Uint8Array> {
    const kept = this.kept.get(this.keyOf(voice))
    if (kept) return kept
    const bytes = new Uint8Array(await (await this.api.voicePreview(voice)).arrayBuffer())
    if (bytes.length === 0) throw new Error('empty preview')
    this.keep(voice, bytes)
    return bytes
  }

  private keep(voice: string, bytes: Uint8Array): void {
    if (bytes.length > 0) this.kept.set(this.keyOf(voice), bytes)
  }

  private keyOf = (voice: string): string => `${this.modelOf(voice)}/${voice}`
}

function sound(body: Uint8Array | ReadableStream, status: number, headers: Record<string, string>): Response {
  return new Response(body as RequestInit['body'], {
    status,
    headers: { 'content-type': 'audio/mpeg', 'accept-ranges': 'bytes', ...headers },
  })
}
