import { protocol } from 'electron'
import { isValidVoiceId } from '../../shared/listen/ids'
import { messageOf } from '../message-of'
import type { FaviconResponseCache } from './icons'
import type { VoicePreviews } from './previews'
import type { ListenStreamCache } from './stream'
import type { ListenThumbs } from './thumbs'

/** Brings the sound and the pictures of Listen to the pages; the platform has to know it before it is ready. */
const LISTEN_SCHEME = 'ravvel-listen'

export function announceListenScheme(): void {
  const privileges = { standard: true, secure: true, supportFetchAPI: true, corsEnabled: true, stream: true }
  protocol.registerSchemesAsPrivileged([{ scheme: LISTEN_SCHEME, privileges }])
}

export interface ListenSchemeDeps {
  stream: Pick<ListenStreamCache, 'respond'>
  previews: Pick<VoicePreviews, 'respond'>
  icons: Pick<FaviconResponseCache, 'respond'>
  thumbs: Pick<ListenThumbs, 'respond'>
  currentVoice(): string
  log(line: string): void
}

const MOST_NEXT = 2

export function registerListenProtocol(deps: ListenSchemeDeps): void {
  protocol.handle(LISTEN_SCHEME, async (request) => {
    const response = await answerAddress(deps, new URL(request.url), request.headers.get('range'))
    // Pages come from files, so that every answer is of another origin to them.
    response.headers.set('access-control-allow-origin', '*')
    return response
  })
}

/** The host of an address says what it asks for, its path which one. */
function answerAddress(deps: ListenSchemeDeps, address: URL, range: string | null): Promise<Response> {
  const { host, pathname, searchParams: query } = address
  const name = pathname.replace(/^\/+/, '')
  if (host === 'favicon') return deps.icons.respond(query.get('host') ?? '')
  if (host === 'thumb') return deps.thumbs.respond(name)
  if (host === 'preview') return preview(deps, name, range)
  const next = (query.get('next') ?? '').split(',').filter(Boolean).slice(0, MOST_NEXT)
  return deps.stream.respond(name, query.get('voice') ?? deps.currentVoice(), next, range)
}

async function preview({ previews, log }: ListenSchemeDeps, name: string, range: string | null) {
  // What a valid id holds is never encoded.
  if (!isValidVoiceId(name)) return new Response('Invalid voice id', { status: 400 })
  try {
    return await previews.respond(name, range)
  } catch (error) {
    log(`voice preview ${name} failed: ${messageOf(error)}`)
    return new Response('Preview unavailable', { status: 503 })
  }
}
