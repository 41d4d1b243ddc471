/** Which call a link leads to. */
export interface MeetingIdentity {
  platform: string
  meetingId: string | null
  meetingUrl: string
}

const PLATFORM_WORDS: Record<string, string> = {
  'google-meet': 'google_meet',
  'google meet': 'google_meet',
  meet: 'google_meet',
  teams: 'msteams',
  'microsoft-teams': 'msteams',
  'microsoft teams': 'msteams',
  'zoom.us': 'zoom',
  'slack-huddle': 'slack',
}

/** Calendars, applications and links name the same platform in different ways. */
export function normalizePlatform(platform: string | null | undefined): string {
  const word = platform?.trim().toLowerCase() ?? ''
  return PLATFORM_WORDS[word] ?? word
}

const ZOOM_HOSTS = /(^|\.)(zoom\.us|zoom\.com|zoomgov\.com)$/
const MEET_HOST = 'meet.google.com'

/** Where people meet; the pattern's group in the path, where there is one, is the meeting's own id. */
const SERVICES: Array<{ platform: string; host: RegExp; path?: RegExp }> = [
  { platform: 'google_meet', host: /^meet\.google\.com$/, path: /^\/([a-z]{3}-[a-z]{4}-[a-z]{3})(?![^/])/i },
  { platform: 'zoom', host: ZOOM_HOSTS, path: /^\/(?:j|s|w|wc(?:\/join)?)\/(\d{9,11})(?!\d)/ },
  {
    platform: 'msteams',
    host: /^teams\.microsoft\.us$|^teams\.cloud\.microsoft$|(^|\.)teams\.(microsoft|live)\.com$/,
  },
  { platform: 'webex', host: /(^|\.)webex\.com$/ },
  { platform: 'video', host: /(^|\.)(whereby\.com|jit\.si)$/ },
  { platform: 'video', host: /^(app\.)?cal\.com$/, path: /^\/video(?![^/])/ },
  { platform: 'video', host: /^calendly\.com$/, path: /^\/events(?![^/])/ },
]

const TEAMS_ID = /\/meet\/(\d{9,20})(?!\d)/
const LINKS = /https?:\/\/[^\s<>"')\]]+/gi
const FILES = /\.(png|jpe?g|gif|svg|webp|pdf|zip|docx?|xlsx?|pptx?)(?=$|[?#])/i
const SAFE_LINKS = /(^|\.)safelinks\.protection\.outlook\.com$/

const parsed = (link: string): URL | null => (URL.canParse(link) ? new URL(link) : null)

/** Mail programs wrap links to check them first; the link inside tells more. */
function unwrapSafeLink(link: string): string {
  const url = parsed(link)
  const inside = url && SAFE_LINKS.test(url.hostname) && url.searchParams.get('url')
  return inside && /^https?:/i.test(inside) ? inside : link
}

/** Finds the first link to a call in a text. */
export function extractMeetingIdentity(text: string | null | undefined): MeetingIdentity | null {
  for (const [found] of text?.matchAll(LINKS) ?? []) {
    const link = found.replace(/[.,;:!?)]+$/, '')
    const identity = FILES.test(link) ? null : identityOf(unwrapSafeLink(link))
    if (identity) return identity
  }
  return null
}

function identityOf(meetingUrl: string): MeetingIdentity | null {
  const url = parsed(meetingUrl)
  if (!url) return null
  for (const { platform, host, path } of SERVICES) {
    if (!host.test(url.hostname)) continue
    const found = (path ?? /^/).exec(url.pathname)
    if (!found) continue
    const id = platform === 'msteams' ? TEAMS_ID.exec(url.pathname)?.[1] : found[1]
    return { platform, meetingId: id?.toLowerCase() ?? null, meetingUrl }
  }
  return null
}

export const ownLink = (link: string | null | undefined): string | null =>
  link?.trim() ? unwrapSafeLink(link.trim()) : null

/** A link to a call as it is best opened: in the call's own application, or as the right person in the browser. */
export function formatJoinUrl(
  link: string,
  { hasZoomApp, email }: { hasZoomApp: boolean; email?: string | null },
): string {
  const address = unwrapSafeLink(link.trim())
  const url = parsed(address)
  if (!url) return address
  const number = ZOOM_HOSTS.test(url.hostname) && /^\/[jsw]\/(\d{9,11})(?!\d)/.exec(url.pathname)?.[1]
  if (number && hasZoomApp) {
    const password = url.searchParams.get('pwd')
    return `zoommtg://zoom.us/join?confno=${number}${password ? `&pwd=${encodeURIComponent(password)}` : ''}`
  }
  if (url.hostname !== MEET_HOST || !email || url.searchParams.has('authuser')) return address
  url.searchParams.set('authuser', email)
  return url.href
}
