import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { basename, join } from 'node:path'
import { root } from './install.mjs'

const CATALOG = join(root, 'src/shared/i18n/catalog')
const GROUPS = readdirSync(join(CATALOG, 'en'))
  .filter((file) => file !== 'index.ts')
  .map((file) => file.replace('.ts', '.json'))

/** All texts of a language as a script, which pages run and the main process reads as JSON. */
function scriptOf(code) {
  const files = GROUPS.map((group) => join(CATALOG, code, group))
  // Half a language would be worse than none.
  if (!files.every((file) => existsSync(file))) return null
  const groups = files.map((file) => JSON.parse(readFileSync(file, 'utf8')))
  return `ravvelTexts=${JSON.stringify(Object.assign({}, ...groups))}`
}

/** English is part of every page; each other language lies beside them, as `languages/de.js`. */
export const languages = {
  name: 'languages',
  generateBundle() {
    for (const code of readdirSync(CATALOG)) {
      const source = scriptOf(code)
      if (source) this.emitFile({ type: 'asset', fileName: `languages/${code}.js`, source })
    }
  },
  configureServer({ middlewares }) {
    middlewares.use('/languages', ({ url }, response) => {
      const source = scriptOf(basename(url, '.js'))
      response.writeHead(source ? 200 : 404, { 'Content-Type': 'text/javascript' })
      response.end(source)
    })
  },
}
