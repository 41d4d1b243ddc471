import { existsSync } from 'node:fs'
import { resolve } from 'node:path'
import react from '@vitejs/plugin-react'
import { defineConfig } from 'vite'
import { buildSettings } from './scripts/build-settings.mjs'

/** The gallery is for people who build screens: it is served, and built only for our own tests. */
const PAGES = ['app', 'bar', 'nub', 'prompt', ...(process.env.RAVVEL_GALLERY ? ['gallery'] : [])]

export default defineConfig({
  root: resolve(import.meta.dirname, 'src/pages'),
  base: './',
  define: buildSettings(),
  plugins: [react()],
  clearScreen: false,
  server: { port: 5180 },
  build: {
    outDir: resolve(import.meta.dirname, process.env.RAVVEL_PAGES_OUT ?? 'out/pages'),
    emptyOutDir: true,
    target: 'chrome120',
    modulePreload: false,
    rollupOptions: {
      input: Object.fromEntries(
        PAGES.map((page) => [page, resolve(import.meta.dirname, 'src/pages', page, 'index.html')]).filter(
          ([, file]) => existsSync(file as string),
        ),
      ),
    },
  },
})
