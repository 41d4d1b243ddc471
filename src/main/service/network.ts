type Fetch = (url: string, init?: RequestInit) => Promise<Response>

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
