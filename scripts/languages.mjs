import { readdirSync, readFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { root } from './install.mjs'

const CATALOG = join(root, 'src/shared/i18n/catalog')

/** All texts of a language as a script, which pages run and the main process reads as JSON. */
function scriptOf(code) {
  const folder = join(CATALOG, code)
  const groups = readdirSync(folder).map((file) => JSON.parse(readFileSync(join(folder, file), 'utf8')))
  return `ravvelTexts=${JSON.stringify(Object.assign({}, ...groups))}`
}

/** English is part of every page; each other language lies beside them, as `languages/de.js`. */
export const languages = {
  name: 'languages',
  generateBundle() {
    for (const entry of readdirSync(CATALOG, { withFileTypes: true })) {
      if (!entry.isDirectory() || entry.name === 'en') continue
      this.emitFile({ type: 'asset', fileName: `languages/${entry.name}.js`, source: scriptOf(entry.name) })
    }
  },
  configureServer({ middlewares }) {
    middlewares.use('/languages', ({ url }, response) => {
      response.setHeader('Content-Type', 'text/javascript')
      response.end(scriptOf(basename(url, '.js')))
    })
  },
}
