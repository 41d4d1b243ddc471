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

/** Runs a check; what it says is shown only when it fails, unless it is `loud`. */
const check = (name, program, args, { loud = false } = {}) =>
  new Promise((resolve) => {
    const started = performance.now()
    const child = spawn(program, args, { cwd: root, stdio: loud ? 'inherit' : 'pipe' })
    let output = ''
    for (const stream of [child.stdout, child.stderr]) {
      stream?.on('data', (chunk) => {
        output += chunk
      })
    }
    child.on('exit', (code) => {
      if (code !== 0) console.log(output)
      say(
        `${name}: ${code === 0 ? 'passed' : 'FAILED'} in ${((performance.now() - started) / 1000).toFixed(1)} s`,
      )
      resolve(code === 0)
    })
  })

const checks = await Promise.all([
  check('Lint', bin('biome'), ['check', '--error-on-warnings', '.']),
  check('Types', bin('tsc'), ['-p', 'tsconfig.json']),
  check('Types of the pages', bin('tsc'), ['-p', 'tsconfig.pages.json']),
])
const args = ['run', '--reporter=dot', '--reporter=json', `--outputFile.json=${report}`]
const tested = await check(
  'Tests',
  bin('vitest'),
  [...args, `--maxWorkers=${Math.max(2, availableParallelism() - 2)}`],
  {
    loud: true,
  },
)

let [passed, failed] = [checks.filter(Boolean).length, checks.filter((it) => !it).length]
try {
  const { numPassedTests, numTotalTests, numPendingTests } = JSON.parse(readFileSync(report, 'utf8'))
  passed += numPassedTests
  failed += numTotalTests - numPassedTests - numPendingTests
} catch {
  failed++
}
if (!tested && failed === 0) failed++
console.log(`${passed} passed, ${failed} failed`)
process.exit(failed > 0 ? 1 : 0)
