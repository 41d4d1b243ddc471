import { spawnSync } from 'node:child_process'
import { join } from 'node:path'
import { root } from './install.mjs'

/** Builds what the tests of a project look at, in a process of its own: Vite builds otherwise while Vitest runs. */
export function setup({ name }) {
  const { NODE_ENV: _, ...env } = process.env
  const args = [join(root, 'scripts/build.mjs'), '--if-changed', ...(name === 'gallery' ? ['gallery'] : [])]
  const { status } = spawnSync(process.execPath, args, { env, stdio: ['ignore', 'ignore', 'inherit'] })
  if (status !== 0) throw new Error('What the tests look at could not be built')
}
