// Everything that a change must pass: lint, types, unit tests and runs of the whole application. With `--electron`
// those use Electron's own program instead of the host.
import { spawn } from 'node:child_process'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { checkNode, electronBinary, installPackages, installPrograms, root, say } from './install.mjs'
import { onEnd } from './run.mjs'

checkNode()
installPackages()
const electron = await electronBinary()
installPrograms({ electron, display: false })
const onElectron = process.argv.includes('--electron')
if (onElectron && !electron) {
  console.error('Electron’s own program isn’t here, and could not be fetched.')
  process.exit(1)
}

/** Whatever tests leave behind lies in one folder, and goes with it. */
const scratch = mkdtempSync(join(tmpdir(), 'ravvel-'))
process.on('exit', () => rmSync(scratch, { recursive: true, force: true, maxRetries: 20 }))
onEnd(() => process.exit(1))

const { buildAll, buildGallery } = await import('./build.mjs')
/** One for all tests that look at pages. */
const gallery = join(scratch, 'gallery')
await buildAll()
await buildGallery(gallery)
say('Built')

/** Runs a check; what it says is shown only when it fails. Answers its exit code and what it has sent. */
const check = (name, program, args) =>
  new Promise((resolve) => {
    const started = performance.now()
    const child = spawn(process.execPath, [program, ...args], {
      cwd: root,
      env: {
        ...process.env,
        TMPDIR: scratch,
        RAVVEL_GALLERY_BUILT: gallery,
        ...(onElectron && { RAVVEL_ELECTRON: electron }),
      },
      stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
    })
    process.on('exit', () => child.kill())
    let output = ''
    for (const stream of [child.stdout, child.stderr]) {
      stream.on('data', (chunk) => {
        output += chunk
      })
    }
    let sent
    child.on('message', (message) => {
      sent = message
    })
    child.on('close', (code) => {
      if (code !== 0) console.log(output)
      const took = ((performance.now() - started) / 1000).toFixed(1)
      say(`${name}: ${code === 0 ? 'passed' : 'FAILED'} in ${took} s`)
      resolve({ ok: code === 0, sent })
    })
  })

const bin = (name) => join(root, 'node_modules', name)
const checks = await Promise.all([
  check('Lint', bin('@biomejs/biome/bin/biome'), ['check', '--error-on-warnings', '.']),
  check('Types', bin('typescript/bin/tsc'), ['-p', 'tsconfig.json']),
  check('Types of the pages', bin('typescript/bin/tsc'), ['-p', 'tsconfig.pages.json']),
  check('Types against the host', join(root, 'companions/host/check-types.mjs'), []),
])
const tests = await check('Tests', bin('vitest/vitest.mjs'), [
  'run',
  `--reporter=${join(root, 'scripts/test-reporter.mjs')}`,
])

const counts = tests.sent ?? { passed: 0, failed: 0, skipped: 0 }
const passed = counts.passed + checks.filter(({ ok }) => ok).length
let failed = counts.failed + checks.filter(({ ok }) => !ok).length
if (!tests.ok && failed === 0) failed = 1
console.log(`${passed} passed, ${failed} failed${counts.skipped ? `, ${counts.skipped} skipped` : ''}`)
process.exit(failed > 0 ? 1 : 0)
