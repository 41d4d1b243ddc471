import { execFile } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { promisify } from 'node:util'

/** Installs packages with the compiled parts of another system, into a folder of their own. */
export async function fetchPackages(folder, { os, cpu }, packages) {
  writeFileSync(join(folder, 'package.json'), '{}')
  const args = ['install', '--force', `--os=${os}`, `--cpu=${cpu}`, '--no-audit', '--no-fund', ...packages]
  // There, npm is a script.
  const shell = process.platform === 'win32'
  await promisify(execFile)('npm', args, { cwd: folder, shell })
}
