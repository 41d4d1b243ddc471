import { readFileSync } from 'node:fs'
import path from 'node:path'
import type { PageSetup } from './page/setup'
import { headless, server } from './platform'
import { schemes } from './protocol'
import type { BrowserWindowConstructorOptions } from './types'

/**
 * What runs in each new document before its own scripts: for the page's own world, or for the world apart in which
 * the window's bridge script lives.
 */
export function pageScript(
  secret: string,
  options: BrowserWindowConstructorOptions,
  bridge: boolean,
): string {
  const setup: Omit<PageSetup, 'preload'> = {
    address: `${server.origin}/${secret}`,
    crossing: secret,
    frameless: !headless && options.frame === false && options.focusable !== false,
    resizable: options.resizable ?? true,
    transparent: !headless && options.transparent === true,
    closable: !headless && options.focusable !== false,
    schemes,
    process: { platform: process.platform, env: process.env, versions: process.versions },
  }
  const script = readFileSync(path.join(__dirname, 'page.js'), 'utf8')
  const file = options.webPreferences?.preload
  const source = bridge && file ? readFileSync(file, 'utf8') : ''
  const preload = bridge ? `preload(require, process, module, exports) {${source}\n}` : ''
  return `((hostSetup) => {${script}\n})({ ...${JSON.stringify(setup)}, ${preload} })`
}
