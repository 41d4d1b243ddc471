import './setup'

/** A page may `fetch` the application's own schemes; Chromium refuses such addresses before the host sees them. */
export function fetchOwnSchemes(): void {
  const { schemes, address } = hostSetup
  const original = window.fetch
  window.fetch = async (input, init) => {
    const url = input instanceof Request ? input.url : String(input)
    if (!schemes.some((scheme) => url.startsWith(`${scheme}:`))) return original(input, init)
    const there = `http://${address}/scheme/${encodeURIComponent(url)}`
    const response = await original(input instanceof Request ? new Request(there, input) : there, init)
    return Object.defineProperty(response, 'url', { value: url })
  }
}
