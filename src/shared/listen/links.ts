const LINK = /^(https?:\/\/)?[\p{L}\p{N}_-]+(\.[\p{L}\p{N}_-]+)+(:\d+)?(\/\S*)?$/iu

/** Whether a text is one web address and nothing else. */
export const looksLikeLink = (text: string): boolean => LINK.test(text.trim())

/** A host of the public web, in lower case. */
const VALID_HOST_RE = /^([a-z0-9]([a-z0-9-]{0,61}[a-z0-9])?\.)+([a-z]{2,63}|xn--[a-z0-9-]{2,59})$/

/** The public website that a stored source or a typed address belongs to; null for everything else, PDFs too. */
export function extractWebHost(text: string | null | undefined): string | null {
  const given = text?.trim() ?? ''
  if (!given || /\s/.test(given) || /^(ravvel|tovik):/.test(given)) return null
  const address = /^https?:\/\//i.test(given) ? given : `https://${given}`
  if (!URL.canParse(address)) return null
  const { pathname, hostname } = new URL(address)
  const host = hostname.toLowerCase().replace(/^www\./, '')
  return !/\.pdf$/i.test(pathname) && VALID_HOST_RE.test(host) ? host : null
}
