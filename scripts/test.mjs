// Everything that a change must pass: lint, types, unit tests and runs of the whole application. With words, such as
// `npm test notes` or `npm test tests/notes.test.ts`, only the tests with one of them in their path. With `--electron`
// runs of the application use Electron's own program instead of the host.
import { spawn } from 'node:child_process'
import { chmodSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { parseArgs } from 'node:util'
import { findFiles } from './files.mjs'
import { checkNode, electronBinary, installPackages, installProgramsFor, root, say } from './install.mjs'
import { onEnd } from './run.mjs'
import { installSpeechModel } from './small-speech-model.mjs'

const { values, positionals: words } = parseArgs({
  options: { electron: { type: 'boolean' } },
  allowPositionals: true,
})
const files = findFiles(/\.test\.tsx?$/, words)
if (files.length === 0) {
  console.error(`No test has ${words.join(' or ')} in its path.`)
  process.exit(1)
}

checkNode()
installPackages()
const electron = values.electron ? await electronBinary() : null
if (values.electron && !electron) {
  console.error('Electron’s own program isn’t here, and could not be fetched.')
  process.exit(1)
}
installProgramsFor(files)
if (!(await installSpeechModel())) process.exit(1)

/** Whatever tests leave behind lies in one folder, and goes with it. */
const scratch = mkdtempSync(join(tmpdir(), 'ravvel-'))
// A desktop that refuses root runs as somebody else, and has its sockets in there.
chmodSync(scratch, 0o711)
process.on('exit', () => rmSync(scratch, { recursive: true, force: true, maxRetries: 20 }))
onEnd(() => process.exit(1))

/** Runs a check; what it says is shown only when it fails, unless `live`. Answers its exit code and what it has sent. */
const check = (name, program, args, { live = false } = {}) =>
  new Promise((resolve) => {
    const started = performance.now()
    const child = spawn(process.execPath, [program, ...args], {
      cwd: root,
      env: { ...process.env, TMPDIR: scratch, ...(electron && { RAVVEL_ELECTRON: electron }) },
      stdio: ['ignore', live ? 'inherit' : 'pipe', 'pipe', 'ipc'],
    })
    process.on('exit', () => child.kill())
    let output = ''
    for (const stream of [child.stdout, child.stderr]) {
      stream?.on('data', (chunk) => {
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
const checks = () => [
  check('Lint', bin('@biomejs/biome/bin/biome'), ['check', '--error-on-warnings', '.']),
  check('Types', bin('typescript/bin/tsc'), ['-p', 'tsconfig.json']),
  check('Types of the pages', bin('typescript/bin/tsc'), ['-p', 'tsconfig.pages.json']),
  check('Types against the host', join(root, 'companions/host/check-types.mjs'), []),
  check('Nothing unused', bin('knip/bin/knip.js'), []),
]
const reporter = `--reporter=${join(root, 'scripts/test-reporter.mjs')}`
const [tests, ...others] = await Promise.all([
  check('Tests', bin('vitest/vitest.mjs'), ['run', reporter, ...(words.length > 0 ? files : [])], {
    live: true,
  }),
  ...(words.length > 0 ? [] : checks()),
])

const counts = tests.sent ?? { passed: 0, failed: 0, skipped: 0 }
const passed = counts.passed + others.filter(({ ok }) => ok).length
let failed = counts.failed + others.filter(({ ok }) => !ok).length
if (!tests.ok && failed === 0) failed = 1
console.log(`${passed} passed, ${failed} failed${counts.skipped ? `, ${counts.skipped} skipped` : ''}`)
process.exit(failed > 0 ? 1 : 0)
