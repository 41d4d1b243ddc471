import { LISTEN_FAVICON_URL_MAX_CHARS } from '@ravvel/contract/listen'

const attribute = (tag: string, name: string): string =>
  new RegExp(`\\s${name}\\s*=\\s*(?:"([^"]*)"|'([^']*)'|([^\\s>]+))`, 'i')
    .exec(tag)
    ?.slice(1)
    .find(Boolean) ?? ''

/**
 * A site's touch icon, or else the largest that its page declares, or else where icons have always been. Drawings are
 * passed over: they may hold scripts.
 */
export function iconOf(html: string, address: string): string {
  const tags = [...html.matchAll(/<link\b[^>]*>/gi)].filter(([tag]) => !/\bsvg\b/i.test(tag))
  const links = tags.map(([tag]) => ({
    rel: attribute(tag, 'rel').toLowerCase().split(/\s+/),
    href: attribute(tag, 'href').replaceAll('&amp;', '&'),
    size: Number.parseInt(attribute(tag, 'sizes'), 10) || 0,
  }))
  const declared =
    links.find(({ rel }) => rel.includes('apple-touch-icon')) ??
    links.filter(({ rel }) => rel.includes('icon')).sort((a, b) => b.size - a.size)[0]
  const usable = [declared?.href, '/favicon.ico'].flatMap((href) =>
    href && URL.canParse(href, address) ? new URL(href, address) : [],
  )
  const icon = usable.find(
    ({ protocol, href }) => /^https?:$/.test(protocol) && href.length <= LISTEN_FAVICON_URL_MAX_CHARS,
  )
  return icon?.href ?? ''
}
