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

export default defineConfig({
  root: resolve(import.meta.dirname, 'src/pages'),
  base: './',
  define: buildSettings(),
  plugins: [react(), fontLicence, languages],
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
})
