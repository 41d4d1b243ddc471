import { existsSync } from 'node:fs'
import { createRequire } from 'node:module'
import type { CoreModule } from '@ravvel/contract/core-module'
import { messageOf } from '../message-of'

/** Windows doesn't bring what the database's compiled part is linked to. */
export const lacksRuntime = (error: unknown, platform: string): boolean =>
  platform === 'win32' && (error as NodeJS.ErrnoException).code === 'ERR_DLOPEN_FAILED'

/** The first of the paths that exists and loads; null leaves the application with its plain History file. */
export function loadCoreModule(
  paths: readonly (string | undefined)[],
  log: (line: string) => void,
  onFailed?: (error: unknown) => void,
): CoreModule | null {
  for (const path of paths) {
    if (!path || !existsSync(path)) continue
    try {
      const loaded = createRequire(path)(path)
      if (typeof loaded?.Store?.open === 'function') return loaded
      log(`the core module at ${path} has no store`)
    } catch (error) {
      log(`the core module at ${path} did not load: ${messageOf(error)}`)
      onFailed?.(error)
    }
  }
  return null
}
