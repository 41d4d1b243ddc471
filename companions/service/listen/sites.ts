import { iconOf } from '../reading/icons'
import { Web } from '../reading/web'
import { refuse } from '../refusal'
import { bytes } from '../router'
import type { Area } from '../service'

const PAGE_BYTES = 4 * 1024 * 1024
const ICON_BYTES = 512 * 1024
/** Anybody may ask for an icon, so no more than these are remembered. */
const MOST_ICONS = 100

const ICONS: [type: string, begins: RegExp][] = [
  ['image/png', /^\x89PNG\r\n\x1a\n/],
  ['image/jpeg', /^\xff\xd8\xff/],
  ['image/webp', /^RIFF.{4}WEBP/s],
  ['image/gif', /^GIF8[79]a/],
  ['image/x-icon', /^\0\0\x01\0/],
]

/** What kind of icon a file is, whatever its site says. A drawing is none: it may hold scripts. */
const iconTypeOf = (file: Buffer): string | undefined =>
  ICONS.find(([, begins]) => begins.test(file.toString('latin1', 0, 16)))?.[0]

/** The icons of sites, so that no site learns who has its pages in their list. */
export const sites: Area = ({ route }) => {
  const web = new Web()
  const icons = new Map<string, Promise<{ type: string; bytes: Buffer }>>()

  async function iconFor(host: string) {
    const address = `https://${host}/`
    const page = await web.get(address, PAGE_BYTES).catch(() => ({ address, bytes: Buffer.alloc(0) }))
    const icon = await web.get(iconOf(page.bytes.toString(), page.address), ICON_BYTES)
    const type = iconTypeOf(icon.bytes) ?? refuse('not_found', 'This site has no icon')
    return { type, bytes: icon.bytes }
  }

  // Pictures are loaded without credentials.
  route('GET /v1/listen/favicon', { auth: 'anyone' }, async ({ query }) => {
    const host = query.get('host') ?? ''
    if (!/^[a-z\d-]+(?:\.[a-z\d-]+)+$/.test(host)) refuse('bad_request', 'host: Not allowed')
    const asked = icons.get(host) ?? iconFor(host)
    icons.delete(host)
    icons.set(host, asked)
    if (icons.size > MOST_ICONS) icons.delete(icons.keys().next().value!)
    asked.catch(() => icons.delete(host))
    const icon = await asked
    return bytes(icon.bytes, icon.type, { 'Cache-Control': 'public, max-age=86400' })
  })
}
