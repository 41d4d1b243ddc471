import { existsSync, readFileSync } from 'node:fs'
import { resolve } from 'node:path'
import react from '@vitejs/plugin-react'
import { defineConfig, type Plugin } from 'vite'
import { buildSettings } from './scripts/build-settings.mjs'
import { languages } from './scripts/languages.mjs'

/** The gallery is for people who build screens: it is served, and built only for our own tests. */
const PAGES = ['app', 'bar', 'nub', 'prompt', ...(process.env.RAVVEL_GALLERY ? ['gallery'] : [])]

/** The fonts travel with their licence, as it demands; those of the packages stand in `licenses.md`. */
const fontLicence: Plugin = {
  name: 'font-licence',
  generateBundle() {
    const source = readFileSync(
      resolve(import.meta.dirname, 'node_modules/@fontsource-variable/geist/LICENSE'),
    )
    this.emitFile({ type: 'asset', fileName: 'assets/geist-licence.txt', source })
  },
}

/** Marks the scripts that Vite writes into pages while somebody works on them. */
const DEV_NONCE = 'development'

/**
 * Pages run our own scripts only, so that a text which ends up as HTML can't do anything. Photos come from the service,
 * which may run on this computer.
 */
function contentPolicy(): Plugin {
  let policy: string
  return {
    name: 'content-policy',
    configResolved({ env, command }) {
      const own = command === 'serve' ? `'self' 'nonce-${DEV_NONCE}'` : "'self'"
      // For a page that is a file, 'self' is every file of this computer: none may be read.
      const reached = [command === 'serve' && "'self'", 'ravvel-listen:', env.VITE_ANALYTICS_HOST]
      policy = [
        "default-src 'none'",
        `script-src ${own}`,
        `style-src ${own}`,
        "font-src 'self' data:",
        "img-src 'self' data: blob: ravvel-listen: https: http://127.0.0.1:*",
        "media-src 'self' data: blob: ravvel-listen:",
        `connect-src ${reached.filter(Boolean).join(' ')}`,
        "worker-src 'none'",
        "base-uri 'none'",
        "form-action 'none'",
      ].join('; ')
    },
    transformIndexHtml: (html) =>
      html.replace('<head>', `$&\n    <meta http-equiv="Content-Security-Policy" content="${policy}" />`),
  }
}

export default defineConfig(({ command }) => ({
  root: resolve(import.meta.dirname, 'src/pages'),
  base: './',
  define: buildSettings(),
  plugins: [react(), fontLicence, languages, contentPolicy()],
  html: command === 'serve' ? { cspNonce: DEV_NONCE } : {},
  clearScreen: false,
  server: { port: 5180 },
  build: {
    outDir: resolve(import.meta.dirname, process.env.RAVVEL_PAGES_OUT ?? 'out/pages'),
    emptyOutDir: true,
    target: 'chrome120',
    modulePreload: false,
    license: { fileName: 'licenses.md' },
    rollupOptions: {
      input: Object.fromEntries(
        PAGES.map((page) => [page, resolve(import.meta.dirname, 'src/pages', page, 'index.html')]).filter(
          ([, file]) => existsSync(file as string),
        ),
      ),
    },
  },
}))
