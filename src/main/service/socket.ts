import http from 'node:http'
import https from 'node:https'
import { Agent, type AgentConnectOpts } from 'agent-base'
import { HttpsProxyAgent } from 'https-proxy-agent'
import { SocksProxyAgent } from 'socks-proxy-agent'
import { WebSocket } from 'ws'
import { type ServicePlace, serviceRoot } from './client'
import type { Network } from './network'

/** Opens a WebSocket to the service, the way that requests go. `withRecovery` renews what signs it. */
export function openSocket(service: ServicePlace, path: string, headers: Record<string, string>): WebSocket {
  const root = serviceRoot(service.serviceUrl())
  const agent = new NetworkAgent(service.network, root)
  return new WebSocket(root.replace(/^http/, 'ws') + path, { headers, agent, perMessageDeflate: false })
}

const TUNNELS: Partial<Record<string, (host: string) => http.Agent>> = {
  PROXY: (host) => new HttpsProxyAgent(`http://${host}`),
  HTTPS: (host) => new HttpsProxyAgent(`https://${host}`),
  SOCKS: (host) => new SocksProxyAgent(`socks4a://${host}`),
  SOCKS4: (host) => new SocksProxyAgent(`socks4a://${host}`),
  SOCKS5: (host) => new SocksProxyAgent(`socks5h://${host}`),
}

/**
 * The platform's own WebSockets can't be signed, so ours find the proxy by themselves. Only the best way is tried: a
 * dictation whose stream doesn't open goes as an upload.
 */
class NetworkAgent extends Agent {
  constructor(
    private readonly network: Network,
    private readonly url: string,
  ) {
    super()
  }

  override async connect(_request: http.ClientRequest, { secureEndpoint }: AgentConnectOpts) {
    const ways = await this.network.resolveProxy(this.url)
    const [kind = '', host = ''] = ways.split(';')[0]!.trim().split(/\s+/)
    const tunnel = TUNNELS[kind.toUpperCase()]
    if (tunnel) return tunnel(host)
    return secureEndpoint ? new https.Agent() : new http.Agent()
  }
}
