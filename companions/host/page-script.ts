import { readFileSync } from 'node:fs'
import path from 'node:path'
import type { PageSetup } from './page/setup'
import { server } from './platform'
import { schemes } from './protocol'

/**
 * What runs in each new document before its own scripts: for the page's own world, or, with a bridge script,
 * for the world apart in which that one lives.
 */
export function pageScript(secret: string, bridgeScript?: string): string {
  const setup: Omit<PageSetup, 'preload'> = {
    address: `${server.origin}/${secret}`,
    crossing: secret,
    schemes,
    process: { platform: process.platform, env: process.env, versions: process.versions },
  }
  const script = readFileSync(path.join(__dirname, 'page.js'), 'utf8')
  const source = bridgeScript ? readFileSync(bridgeScript, 'utf8') : ''
  const preload = bridgeScript === undefined ? '' : `preload(require, process, module, exports) {${source}\n}`
  return `((hostSetup) => {${script}\n})({ ...${JSON.stringify(setup)}, ${preload} })`
}
