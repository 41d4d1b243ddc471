import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { buildSync } from 'esbuild'
import { root } from './install.mjs'

const CATALOG = join(root, 'src/shared/i18n/catalog')
const ENGLISH = join(CATALOG, 'en/index.ts')
const GROUPS = readdirSync(join(CATALOG, 'en'))
  .filter((file) => file !== 'index.ts')
  .map((file) => file.replace('.ts', '.json'))

/** These windows are there all the time and draw few texts: they carry only those whose keys begin so. */
export const SMALL_WINDOWS = ['bar', 'nub', 'prompt']
export const SMALL_TEXTS = [
  'bar.',
  'common.',
  'keys.',
  'listen.bar.',
  'notes.brief.',
  'notes.date.',
  'notes.prompt.',
]

/** The texts of a language, in its groups. */
function groupsOf(code) {
  if (code === 'en') {
    const options = { entryPoints: [ENGLISH], bundle: true, format: 'iife', globalName: 'en', write: false }
    return new Function(`${buildSync(options).outputFiles[0].text}; return en.default`)()
  }
  const files = GROUPS.map((group) => join(CATALOG, code, group))
  // Half a language would be worse than none.
  return files.every((file) => existsSync(file))
    ? files.map((file) => JSON.parse(readFileSync(file, 'utf8')))
    : null
}

/** The texts of a language as a script, which pages run and the main process reads as JSON. */
function scriptOf(code, isWanted = () => true) {
  const groups = groupsOf(code)
  if (!groups) return null
  const texts = Object.entries(Object.assign({}, ...groups)).filter(([key]) => isWanted(key))
  return `ravvelTexts=${JSON.stringify(Object.fromEntries(texts))}`
}

const isSmall = (key) => SMALL_TEXTS.some((start) => key.startsWith(start))

/** Each language lies beside the pages, as `languages/de.js`, and for the small windows as `languages/small/de.js`. */
export const languages = {
  name: 'languages',
  /** Pages have their English from its script, like any other language. */
  load: (id) => (id === ENGLISH ? 'export default [window.ravvelTexts]' : null),
  transformIndexHtml(_html, { path }) {
    const folder = SMALL_WINDOWS.includes(basename(dirname(path))) ? 'languages/small' : 'languages'
    const attrs = { id: 'english', src: `../${folder}/en.js` }
    return [{ tag: 'script', attrs, injectTo: 'head' }]
  },
  generateBundle() {
    for (const code of readdirSync(CATALOG)) {
      const source = scriptOf(code)
      if (!source) continue
      this.emitFile({ type: 'asset', fileName: `languages/${code}.js`, source })
      this.emitFile({
        type: 'asset',
        fileName: `languages/small/${code}.js`,
        source: scriptOf(code, isSmall),
      })
    }
  },
  configureServer({ middlewares, watcher, ws }) {
    watcher.add(CATALOG)
    watcher.on('change', (file) => {
      if (file.startsWith(CATALOG)) ws.send({ type: 'full-reload' })
    })
    middlewares.use('/languages', ({ url }, response) => {
      const source = scriptOf(basename(url, '.js'), url.startsWith('/small/') ? isSmall : undefined)
      response.writeHead(source ? 200 : 404, { 'Content-Type': 'text/javascript' })
      response.end(source)
    })
  },
}
