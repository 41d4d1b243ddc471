/*
 * Turns a web address into a Response holding the site's icon, or a 404. The host is looked up
 * among the recent answers first, and only a miss waits for its turn to ask the service. Failures
 * are remembered as well, but just for a minute.
 */
import { extractWebHost } from '../../shared/listen/links'
import type { ListenCover } from '../../shared/records/listen'
import type { HttpListenApi } from './api'
import { Recent } from './recent'

const MOST_ICONS = 128
const MOST_BYTES = 512 * 1024
const ASK_AGAIN_MS = 60_000
/** A slow site holds a connection to the service, of which there are six for everything. */
const MOST_AT_ONCE = 2

/** The icons of websites, as the service fetches them: the sites don't learn who listens to them. */
export class FaviconResponseCache {
  private readonly kept = new Recent<ListenCover | { missingUntil: number }>(MOST_ICONS)
  private asking = 0
  private readonly waiting: Array<() => void> = []

  constructor(
    private readonly api: Pick<HttpListenApi, 'favicon'>,
    private readonly now: () => number = Date.now,
  ) {}

  async respond(text: string): Promise<Response> {
    const host = extractWebHost(text)
    const icon = host && (await this.get(host))
    // Not cached by the page, so a later request gets here and can find the icon after all.
    if (!icon) return new Response(null, { status: 404, headers: { 'cache-control': 'no-store' } })
    const headers = { 'content-type': icon.type, 'cache-control': 'public, max-age=86400' }
    return new Response(icon.bytes as Uint8Array<ArrayBuffer>, { headers })
  }

  private async get(host: string): Promise<ListenCover | null> {
    const kept = this.kept.get(host)
    if (kept && 'bytes' in kept) return kept
    if (kept && this.now() < kept.missingUntil) return null
    // A thrown error counts as a missing icon, so respond answers 404 instead of rejecting.
    const icon = await this.inTurn(() => this.fetch(host)).catch(() => null)
    this.kept.set(host, icon ?? { missingUntil: this.now() + ASK_AGAIN_MS })
    return icon
  }

  private async inTurn<Result>(ask: () => Promise<Result>): Promise<Result> {
    if (this.asking === MOST_AT_ONCE) await new Promise<void>((resolve) => this.waiting.push(resolve))
    else this.asking++
    try {
      return await ask()
    } finally {
      // The turn passes straight to the longest waiting request, and the count stays at 2.
      // Lowering it first would let a newcomer in before the woken one runs, making three.
      const next = this.waiting.shift()
      if (next) next()
      else this.asking--
    }
  }

  private async fetch(host: string): Promise<ListenCover | null> {
    const response = await this.api.favicon(host)
    const type = response.headers.get('content-type') || 'image/png'
    if (!response.ok || !/^image\//i.test(type)) return null
    const bytes = new Uint8Array(await response.arrayBuffer())
    // An empty body or one above 524288 bytes counts as missing.
    return bytes.length > 0 && bytes.length <= MOST_BYTES ? { bytes, type } : null
  }
}
