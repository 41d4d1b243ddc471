import { execFile } from 'node:child_process'
import {
  chmodSync,
  copyFileSync,
  cpSync,
  existsSync,
  readdirSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { parseArgs, promisify } from 'node:util'
import { buildSettings } from './build-settings.mjs'
import { writeLicenses } from './licenses.mjs'

const root = dirname(dirname(fileURLToPath(import.meta.url)))
const out = join(root, 'out')

/**
 * What Node loads: one bundle each, beside the packages that bring compiled parts of their own. Those that people get
 * have the licences of their packages beside them.
 */
const BUNDLES = [
  { from: 'src/main/index.ts', to: 'main/index.cjs', shipped: true },
  { from: 'src/bridge/index.ts', to: 'bridge/index.cjs' },
  { from: 'companions/core/index.ts', to: 'core/index.cjs', shipped: true },
  { from: 'companions/helper/linux/index.ts', to: 'helper/index.cjs', shipped: true },
  {
    from: 'companions/helper/windows/index.ts',
    to: 'helper-win/index.cjs',
    shipped: true,
    within: ['koffi', 'node'],
  },
  { from: 'companions/service/index.ts', to: 'service/index.cjs' },
  { from: 'companions/host/index.ts', to: 'host/index.cjs' },
  { from: 'companions/host/launch.ts', to: 'host/launch.cjs' },
  { from: 'tests/demo.ts', to: 'tests/demo.cjs' },
  { from: 'tests/electron.ts', to: 'tests/electron.cjs' },
  { from: 'companions/host/page/index.ts', to: 'host/page.js', browser: true },
]
const EXTERNAL = [
  'electron',
  'libsql',
  'koffi',
  'playwright-core',
  'sherpa-onnx-node',
  'fxtranslate',
  'electron-updater',
  'bufferutil',
  'utf-8-validate',
]

/** Bundles one entry for Node, or for a page of Chromium; answers what went into it. */
export async function bundleFor(from, to, browser = false) {
  const { build } = await import('esbuild')
  const { metafile } = await build({
    absWorkingDir: root,
    entryPoints: [from],
    outfile: to,
    bundle: true,
    format: browser ? 'iife' : 'cjs',
    platform: browser ? 'browser' : 'node',
    target: browser ? 'chrome120' : 'node20',
    external: browser ? [] : EXTERNAL,
    define: { ...buildSettings(), 'import.meta.dirname': JSON.stringify(dirname(join(root, from))) },
    sourcemap: true,
    metafile: true,
    logLevel: 'warning',
  })
  return metafile
}

/** What Node loads, or one folder of it. */
export async function buildBundles(only) {
  const wanted = BUNDLES.filter(
    ({ from, to }) => existsSync(join(root, from)) && (!only || to.startsWith(only)),
  )
  await Promise.all(
    wanted.map(async ({ from, to, browser, shipped, within }) => {
      const contents = await bundleFor(from, join(out, to), browser)
      if (shipped) writeLicenses(join(out, to), contents, within)
    }),
  )
  if (!only || only.startsWith('helper')) layOutHelper()
}

const KOFFI = ['package.json', 'LICENSE.txt', 'index.cjs', 'src/koffi/index.cjs', 'src/koffi/src/static.cjs']

/** What lies beside the bundle of the helper for Linux, which runs outside of any package. */
function layOutHelper() {
  const source = join(root, 'companions/helper/linux')
  if (!existsSync(source)) return
  const target = join(out, 'helper')
  copyFileSync(join(source, 'launcher.sh'), join(target, 'ravvel-helper'))
  chmodSync(join(target, 'ravvel-helper'), 0o755)
  cpSync(join(source, 'wayland/installed'), join(target, 'installed'), { recursive: true })
  const packages = join(root, 'node_modules')
  for (const file of KOFFI) cpSync(join(packages, 'koffi', file), join(target, 'node_modules/koffi', file))
  cpSync(join(packages, '@koromix'), join(target, 'node_modules/@koromix'), { recursive: true })
}

async function pages() {
  const { build } = await import('vite')
  await build({ configFile: join(root, 'vite.config.ts'), logLevel: 'warn' })
}

const newest = (path) => {
  if (!existsSync(path)) return 0
  const stat = statSync(path)
  if (!stat.isDirectory()) return stat.mtimeMs
  return Math.max(
    stat.mtimeMs,
    ...readdirSync(path)
      .filter((name) => name !== 'node_modules' && name !== 'out' && !name.includes('.test.'))
      .map((name) => newest(join(path, name))),
  )
}

const PAGE_SOURCES = ['src', 'packages', 'scripts', 'package-lock.json', 'vite.config.ts']
const SOURCES = [...PAGE_SOURCES, 'companions', 'tests', 'assets']

/** Builds something unless that was done since its sources changed; answers whether it did. */
async function buildFrom(sources, name, { ifChanged }, build) {
  const stamp = join(out, name)
  if (ifChanged && newest(stamp) > Math.max(...sources.map((it) => newest(join(root, it))))) return false
  // What changes in the meantime may be missing from this build.
  const started = new Date()
  rmSync(stamp, { force: true })
  await build()
  writeFileSync(stamp, '')
  utimesSync(stamp, started, started)
  return true
}

/** Builds everything; with `ifChanged` nothing when no source is newer. */
export const buildAll = ({ ifChanged = false } = {}) =>
  buildFrom(SOURCES, '.built', { ifChanged }, () => Promise.all([buildBundles(), pages()]))

/** The pages with the gallery, where tests look at them. */
export const buildGallery = ({ ifChanged = false } = {}) =>
  buildFrom(PAGE_SOURCES, '.built-gallery', { ifChanged }, async () => {
    // Vite lets only one build of a project run, for fear of a shared output: this one has its own.
    const build = [
      join(root, 'node_modules/vite/bin/vite.js'),
      'build',
      '--logLevel',
      'error',
      '--bypass-lock',
    ]
    const env = { ...process.env, RAVVEL_GALLERY: '1', RAVVEL_PAGES_OUT: join(out, 'gallery') }
    await promisify(execFile)(process.execPath, build, { cwd: root, env })
  })

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const started = performance.now()
  const { values, positionals } = parseArgs({
    options: { 'if-changed': { type: 'boolean' } },
    allowPositionals: true,
  })
  const ifChanged = values['if-changed']
  const [only] = positionals
  if (only === 'gallery') await buildGallery({ ifChanged })
  else if (only === 'pages') await pages()
  else if (only) await buildBundles(only)
  else await buildAll({ ifChanged })
  console.log(`Built in ${((performance.now() - started) / 1000).toFixed(1)} s`)
}
