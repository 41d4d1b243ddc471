/*
 * Loads two broken modules and records for each failure whether `lacksRuntime` puts it down to
 * Windows.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import { lacksRuntime, loadCoreModule } from './module'

it('tells a database that Windows can’t load from any other fault', () => {
  const folder = mkdtempSync(join(tmpdir(), 'ravvel-module-'))
  const [compiled, broken] = ['compiled.cjs', 'broken.cjs'].map((name) => join(folder, name)) as [
    string,
    string,
  ]
  const part = join(folder, 'part.node')
  writeFileSync(part, 'no program')
  // Requiring a .node file that is no shared library fails with ERR_DLOPEN_FAILED, the code that
  // `lacksRuntime` looks for.
  writeFileSync(compiled, `require(${JSON.stringify(part)})`)
  writeFileSync(broken, 'throw new Error()')
  const causes: boolean[] = []
  const load = (platform: string) =>
    loadCoreModule(
      [compiled, broken],
      () => {},
      (error) => causes.push(lacksRuntime(error, platform)),
    )
  expect([load('win32'), load('linux')]).toEqual([null, null])
  // Each load fails twice, in the order of the paths. The compiled part counts under win32 but not
  // under linux, and a plain Error has no code to match.
  expect(causes).toEqual([true, false, false, false])
  rmSync(folder, { recursive: true })
})
