import { existsSync } from 'node:fs'
import { createRequire } from 'node:module'
import type { CoreModule } from '@ravvel/contract/core-module'
import { messageOf } from '../message-of'

/** The first of the paths that exists and loads; null leaves the application with its plain History file. */
export function loadCoreModule(
  paths: readonly (string | undefined)[],
  log: (line: string) => void,
): CoreModule | null {
  for (const path of paths) {
    if (!path || !existsSync(path)) continue
    try {
      const loaded = createRequire(path)(path)
      if (typeof loaded?.Store?.open === 'function') return loaded
      log(`the core module at ${path} has no store`)
    } catch (error) {
      log(`the core module at ${path} did not load: ${messageOf(error)}`)
    }
  }
  return null
}
