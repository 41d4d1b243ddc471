// Everything that a change must pass: lint, types, unit tests and runs of the whole application.
import { spawn } from 'node:child_process'
import { mkdtempSync, readFileSync } from 'node:fs'
import { availableParallelism, tmpdir } from 'node:os'
import { join } from 'node:path'
import { checkNode, electronBinary, installPackages, installPrograms, root, say } from './install.mjs'

checkNode()
installPackages()
installPrograms({ electron: electronBinary(), display: false })

const { buildAll } = await import('./build.mjs')
await buildAll()
say('Built')

const bin = (name) => join(root, 'node_modules/.bin', name)
const report = join(mkdtempSync(join(tmpdir(), 'ravvel-test-')), 'report.json')

/** Runs a check; what it says is shown only when it fails. */
const check = (name, program, args) =>
  new Promise((resolve) => {
    const started = performance.now()
    const child = spawn(program, args, { cwd: root })
    let output = ''
    for (const stream of [child.stdout, child.stderr]) {
      stream.on('data', (chunk) => {
        output += chunk
      })
    }
    child.on('exit', (code) => {
      if (code !== 0) console.log(output)
      const took = ((performance.now() - started) / 1000).toFixed(1)
      say(`${name}: ${code === 0 ? 'passed' : 'FAILED'} in ${took} s`)
      resolve(code === 0)
    })
  })

/** The tests that failed, with what they said. */
function* failures({ testResults }) {
  for (const { name, message, assertionResults } of testResults) {
    if (message && assertionResults.length === 0) yield `${name}\n${message}`
    for (const { status, fullName, failureMessages } of assertionResults) {
      if (status === 'failed') yield `${name}: ${fullName}\n${failureMessages.join('\n')}`
    }
  }
}

const checks = await Promise.all([
  check('Lint', bin('biome'), ['check', '--error-on-warnings', '.']),
  check('Types', bin('tsc'), ['-p', 'tsconfig.json']),
  check('Types of the pages', bin('tsc'), ['-p', 'tsconfig.pages.json']),
  check('Types against the host', process.execPath, [join(root, 'companions/host/check-types.mjs')]),
])
const workers = Math.max(2, availableParallelism() - 2)
const tested = await check('Tests', bin('vitest'), [
  'run',
  '--reporter=json',
  `--outputFile=${report}`,
  `--maxWorkers=${workers}`,
])

let [passed, failed] = [checks.filter(Boolean).length, checks.filter((it) => !it).length]
try {
  const results = JSON.parse(readFileSync(report, 'utf8'))
  for (const failure of failures(results)) console.log(`\n${failure}`)
  passed += results.numPassedTests
  failed += results.numFailedTests
} catch {
  console.log('The tests left no report.')
}
if (!tested && failed === 0) failed++
console.log(`${passed} passed, ${failed} failed`)
process.exit(failed > 0 ? 1 : 0)
