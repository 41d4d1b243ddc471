import { net, session } from 'electron'
import type { Launch } from '../launch/launch'
import { type Network, plainNetwork } from '../service/network'

/** The platform's network stack, which knows the person's proxies. It fails every call until the platform is ready. */
export function openNetwork({ testing }: Launch): Network {
  if (testing && process.env.RAVVEL_NET === 'node') return plainNetwork
  return {
    async fetch(url, init) {
      // The platform would keep answers on the disk, as browsers do.
      const unkept = { ...init, cache: 'no-store' }
      return net.fetch(url, unkept)
    },
    resolveProxy: async (url) => session.defaultSession.resolveProxy(url),
  }
}
