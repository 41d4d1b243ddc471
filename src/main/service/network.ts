import http from 'node:http'
import https from 'node:https'
import { Agent, type AgentConnectOpts } from 'agent-base'
import { HttpsProxyAgent } from 'https-proxy-agent'
import { SocksProxyAgent } from 'socks-proxy-agent'

export type Fetch = (url: string, init?: RequestInit) => Promise<Response>

/** The way out of this computer. The platform's own knows the proxies that the person's network wants. */
export interface Network {
  fetch: Fetch
  /** The ways to an address, the best one first: "PROXY host:port; DIRECT". */
  resolveProxy(url: string): Promise<string>
}

/** The runtime's own stack, which knows no proxies. */
export const plainNetwork: Network = {
  fetch: (url, init) => fetch(url, init),
  resolveProxy: async () => 'DIRECT',
}

const TUNNELS: Partial<Record<string, (host: string) => http.Agent>> = {
  PROXY: (host) => new HttpsProxyAgent(`http://${host}`),
  HTTPS: (host) => new HttpsProxyAgent(`https://${host}`),
  SOCKS: (host) => new SocksProxyAgent(`socks4a://${host}`),
  SOCKS4: (host) => new SocksProxyAgent(`socks4a://${host}`),
  SOCKS5: (host) => new SocksProxyAgent(`socks5h://${host}`),
}

/**
 * Takes WebSockets, which the platform leaves to us, the way that its requests to `url` go. Only the best way is
 * tried: a dictation whose stream doesn't open goes as an upload.
 */
export class NetworkAgent extends Agent {
  constructor(
    private readonly network: Network,
    private readonly url: string,
  ) {
    super()
  }

  override async connect(_request: http.ClientRequest, { secureEndpoint }: AgentConnectOpts) {
    const ways = await this.network.resolveProxy(this.url)
    const [kind = '', host = ''] = ways.split(';')[0]!.trim().split(/\s+/)
    const direct = secureEndpoint ? https.globalAgent : http.globalAgent
    return TUNNELS[kind.toUpperCase()]?.(host) ?? direct
  }
}
