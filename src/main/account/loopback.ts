import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { AccountFailure } from '@ravvel/contract/errors'
import { localeTag, t } from '../../shared/i18n'

export interface Loopback {
  /** Where the provider sends the browser back to. */
  address: string
  code: Promise<string>
  close(): void
}

const HERE = 'http://127.0.0.1'

/** Waits on this computer for the browser that comes back from a sign-in; `state` proves that it is the right one. */
export async function loopback(path: string, state: string): Promise<Loopback> {
  let settle = (_code: string | null) => {}
  const code = new Promise<string>((resolve, reject) => {
    settle = (given) => (given ? resolve(given) : reject(notFinished('The sign-in was not finished')))
  })
  // Nobody may be waiting any more when the browser comes back.
  code.catch(() => {})

  const server = createServer(({ url = '/' }, response) => {
    // Any page may ask for anything here, also for what is no address, such as "//".
    const asked = URL.canParse(url, HERE) ? new URL(url, HERE) : null
    response.setHeader('connection', 'close')
    if (asked?.pathname !== path) response.writeHead(404).end()
    else if (asked.searchParams.get('state') !== state) response.writeHead(400).end()
    else {
      const given = asked.searchParams.get('code')
      response.once('close', () => settle(given))
      response.writeHead(200, { 'content-type': 'text/html; charset=utf-8' }).end(page(Boolean(given)))
    }
  })
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject)
    server.listen(0, '127.0.0.1', resolve)
  })
  const { port } = server.address() as AddressInfo
  return { address: `${HERE}:${port}${path}`, code, close: () => server.close() }
}

/** The browser came back without the proof that was asked for. */
export const notFinished = (message: string) =>
  new AccountFailure(401, 'unauthorized', message, 'identity_provider')

const page = (isSignedIn: boolean) => `<!doctype html>
<html lang="${localeTag()}">
<meta name="viewport" content="width=device-width">
<title>Ravvel</title>
<style>
  body { display: grid; place-items: center; min-height: 100vh; margin: 0; background: #17171a; color: #ededf0;
    font: 16px system-ui, sans-serif }
</style>
<p>${t(isSignedIn ? 'workspace.auth.browser.signedIn' : 'workspace.auth.browser.failed')}</p>
`
