import { execFile } from 'node:child_process'
import {
  chmodSync,
  copyFileSync,
  existsSync,
  mkdirSync,
  readdirSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs'
import { dirname, join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { promisify } from 'node:util'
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
  { from: 'companions/helper/index.ts', to: 'helper/index.cjs', shipped: true },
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

async function bundles(only) {
  const wanted = BUNDLES.filter(
    ({ from, to }) => existsSync(join(root, from)) && (!only || to.startsWith(only)),
  )
  await Promise.all(
    wanted.map(async ({ from, to, browser, shipped }) => {
      const contents = await bundleFor(from, join(out, to), browser)
      if (shipped) writeLicenses(join(out, to), contents)
    }),
  )
  const launcher = join(root, 'companions/helper/launcher.sh')
  if (existsSync(launcher)) {
    const target = join(out, 'helper/ravvel-helper')
    mkdirSync(dirname(target), { recursive: true })
    copyFileSync(launcher, target)
    chmodSync(target, 0o755)
  }
}

async function pages() {
  const { build } = await import('vite')
  await build({ configFile: join(root, 'vite.config.ts'), logLevel: 'warn' })
}

/** The pages with the gallery, in a folder of their own. */
export async function buildGallery(outDir) {
  // Vite lets only one build of a project run, for fear of a shared output: this one has its own.
  const build = [join(root, 'node_modules/vite/bin/vite.js'), 'build', '--logLevel', 'error', '--bypass-lock']
  const env = { ...process.env, RAVVEL_GALLERY: '1', RAVVEL_PAGES_OUT: outDir }
  await promisify(execFile)(process.execPath, build, { cwd: root, env })
}

const newest = (path) => {
  if (!existsSync(path)) return 0
  const stat = statSync(path)
  if (!stat.isDirectory()) return stat.mtimeMs
  return Math.max(
    stat.mtimeMs,
    ...readdirSync(path)
      .filter((name) => name !== 'node_modules' && name !== 'out')
      .map((name) => newest(join(path, name))),
  )
}

/** Builds everything, or just what is asked for; with `ifChanged` nothing when no source is newer. */
export async function buildAll({ only, ifChanged = false } = {}) {
  const stamp = join(out, '.built')
  const sources = [
    'src',
    'packages',
    'companions',
    'tests',
    'assets',
    'scripts',
    'package-lock.json',
    'vite.config.ts',
  ]
  if (ifChanged && Math.max(...sources.map((it) => newest(join(root, it)))) < newest(stamp)) return false
  if (!only) rmSync(stamp, { force: true })
  await Promise.all([only === 'pages' ? null : bundles(only), !only || only === 'pages' ? pages() : null])
  if (!only) writeFileSync(stamp, '')
  return true
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const started = performance.now()
  const [, , only, outDir] = process.argv
  if (only === 'gallery') await buildGallery(outDir)
  else await buildAll({ only })
  console.log(`Built in ${((performance.now() - started) / 1000).toFixed(1)} s`)
}
