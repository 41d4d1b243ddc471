/*
 * Fetches a web page by link while keeping the connection to public addresses. A link is parsed
 * and its scheme and literal address checked before a request goes out, and a redirect's target
 * passes the same check. Host names are judged later, inside the DNS lookup of the connection
 * itself, so that the address checked is the address used. The body is then unpacked and gathered
 * up to the caller's limit. Failures on the way reach the caller as a Refusal.
 */
import { lookup } from 'node:dns'
import http from 'node:http'
import https from 'node:https'
import { BlockList, isIP, type LookupFunction } from 'node:net'
import { pipeline } from 'node:stream'
import { createBrotliDecompress, createGunzip, createInflate } from 'node:zlib'
import { Refusal, refuse } from '../refusal'

const PRIVATE = new BlockList()
const NETWORKS =
  '0.0.0.0/8 10.0.0.0/8 100.64.0.0/10 127.0.0.0/8 169.254.0.0/16 172.16.0.0/12 192.0.0.0/24 192.0.2.0/24 192.88.99.0/24 192.168.0.0/16 198.18.0.0/15 198.51.100.0/24 203.0.113.0/24 224.0.0.0/3 ::/96 ::ffff:0:0/96 64:ff9b::/96 64:ff9b:1::/48 100::/64 2001::/23 2001:db8::/32 2002::/16 fc00::/7 fe80::/10 fec0::/10 ff00::/8'
for (const network of NETWORKS.split(' ')) {
  const [address = '', bits] = network.split('/')
  PRIVATE.addSubnet(address, Number(bits), address.includes(':') ? 'ipv6' : 'ipv4')
}

/**
 * Expects a literal address, not a host name.
 */
const isPublicAddress = (address: string): boolean =>
  !PRIVATE.check(address, isIP(address) === 6 ? 'ipv6' : 'ipv4')

/** Whether a link is fit for a browser to follow; what its name stands for isn't known yet. */
export function isPublicLink(link: string): boolean {
  const { protocol, hostname } = new URL(link)
  // URL keeps the brackets of an IPv6 host, as in "[::1]", and isIP takes the address only without
  // them.
  const host = hostname.replace(/^\[|\]$/g, '')
  // A name needs a dot, which turns down "localhost". The link must be absolute and well formed,
  // or new URL throws above.
  return /^https?:$/.test(protocol) && (isIP(host) ? isPublicAddress(host) : host.includes('.'))
}

export interface Page {
  /** Where the last redirect led. */
  address: string
  type: string
  /**
   * Already decompressed, and no longer than the limit given to get.
   */
  bytes: Buffer
}

const REDIRECTS = 8
const TIME_LIMIT_MS = 30_000
const BROWSER = 'Mozilla/5.0 (compatible; Ravvel Listen)'

const DECODERS: Record<string, () => NodeJS.ReadWriteStream> = {
  gzip: createGunzip,
  'x-gzip': createGunzip,
  deflate: createInflate,
  br: createBrotliDecompress,
}

const blocked = () =>
  new Refusal('bad_request', 'This link leads to no public web page.', { reason: 'url_blocked' })
const failed = (why: string) =>
  new Refusal('provider_error', `This page can’t be reached: ${why}.`, { reason: 'fetch_failed' })

/**
 * Gets what people add by a link. A link may name this computer or one beside it, whose pages are nobody's to read,
 * by its address, by a name or in a redirect: so the address is checked to which the connection really goes.
 */
export class Web {
  /** Sites of a test, such as "http://127.0.0.1:4000". */
  readonly allowed = new Set<string>()

  async get(link: string, limit: number): Promise<Page> {
    // One signal serves the whole chain, so the 30 seconds are shared by the redirects and the
    // reading of the body rather than starting anew.
    const signal = AbortSignal.timeout(TIME_LIMIT_MS)
    let url = this.checked(link)
    // Counts from 0 to 8, so up to nine requests go out: eight redirects are followed, and a ninth
    // ends the loop with the refusal below.
    for (let redirects = 0; redirects <= REDIRECTS; redirects++) {
      const answer = await this.request(url, signal)
      const { statusCode = 0, headers } = answer
      // A 3xx answer without a Location falls through and is refused by its status.
      const to = statusCode >= 300 && statusCode < 400 && headers.location
      if (to) {
        answer.destroy()
        url = this.checked(to, url.href)
        continue
      }
      if (statusCode < 200 || statusCode > 299) {
        answer.destroy()
        throw failed(`it answers ${statusCode}`)
      }
      return { address: url.href, type: headers['content-type'] ?? '', bytes: await body(answer, limit) }
    }
    throw failed('it leads in a circle')
  }

  private checked(link: string, from?: string): URL {
    if (!URL.canParse(link, from)) throw blocked()
    const url = new URL(link, from)
    if (!/^https?:$/.test(url.protocol))
      refuse('bad_request', 'This link leads to no web page.', { reason: 'url_scheme' })
    const host = url.hostname.replace(/^\[|\]$/g, '')
    // A literal address is connected to without a lookup, so publicLookup would not see it and it
    // has to be judged here. Names pass for now.
    if (isIP(host) && !isPublicAddress(host) && !this.allowed.has(url.origin)) throw blocked()
    return url
  }

  private request(url: URL, signal: AbortSignal): Promise<http.IncomingMessage> {
    const { get } = url.protocol === 'https:' ? https : http
    const headers = {
      'User-Agent': BROWSER,
      Accept: 'text/html,application/xhtml+xml,application/pdf,*/*;q=0.8',
      'Accept-Encoding': 'gzip, deflate, br',
    }
    return new Promise((resolve, reject) => {
      // With agent false the request gets a connection of its own, so no pooled one can bypass the
      // lookup.
      const lookup = this.allowed.has(url.origin) ? undefined : publicLookup
      const request = get(url, { headers, signal, lookup, agent: false }, resolve)
      request.on('error', (error) => {
        // A refusal from publicLookup arrives as a request error and keeps its own reason,
        // url_blocked, instead of becoming fetch_failed.
        if (error instanceof Refusal) reject(error)
        else reject(failed(signal.aborted ? 'it takes too long' : error.message))
      })
    })
  }
}

/** Finds a host's addresses and refuses it when one of them isn't public. */
const publicLookup: LookupFunction = (host, options, done) =>
  lookup(host, { ...options, all: true }, (error, addresses) => {
    if (error) return done(error, '', 0)
    if (!addresses.every(({ address }) => isPublicAddress(address))) return done(blocked(), '', 0)
    // Node may ask for the whole list, to try several addresses, or for a single one; the two
    // callbacks differ in shape.
    if (options.all) return done(null, addresses)
    done(null, addresses[0]!.address, addresses[0]!.family)
  })

async function body(answer: http.IncomingMessage, limit: number): Promise<Buffer> {
  const decoder = DECODERS[answer.headers['content-encoding'] ?? '']?.()
  // Errors surface in the loop below, because pipeline destroys the decoder when the answer breaks
  // off; the callback has nothing left to do.
  const contents = decoder ? pipeline(answer, decoder, () => {}) : answer
  const pieces: Buffer[] = []
  let size = 0
  try {
    for await (const piece of contents as AsyncIterable<Buffer>) {
      // Counts unpacked bytes, so a small compressed answer that swells is stopped as soon as it
      // passes the limit.
      size += piece.length
      if (size > limit)
        refuse('payload_too_large', 'This page is too long to be read.', { reason: 'not_readable' })
      pieces.push(piece)
    }
  } catch (error) {
    throw error instanceof Refusal ? error : failed('the connection ended')
  } finally {
    answer.destroy()
  }
  return Buffer.concat(pieces)
}
