/*
 * Runs snippets in a child Node that loads full-disk.mjs first, and compares exit status and
 * stderr for a full disk and for another fault.
 */
import { spawnSync } from 'node:child_process'
import { join } from 'node:path'
import { expect, it } from 'vitest'

it.runIf(process.platform === 'linux')(
  'a full disk takes one sentence, and any other fault keeps its trace',
  () => {
    const module = JSON.stringify(join(import.meta.dirname, 'full-disk.mjs'))
    const run = (code: string) => {
      const args = ['--input-type=module', '--eval', `import ${module}; import fs from 'node:fs'; ${code}`]
      return spawnSync(process.execPath, args, { encoding: 'utf8' })
    }
    // Linux fails each write to /dev/full with ENOSPC, so no disk has to be filled.
    const full = run(`await fs.promises.writeFile('/dev/full', 'x')`)
    expect(full).toMatchObject({ status: 1, stderr: 'The disk is full. Make some room, then start again.\n' })
    expect(run(`fs.readFileSync('/nowhere')`).stderr).toMatch(/ENOENT.*\n +at /)
  },
)
