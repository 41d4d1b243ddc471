import { mkdtempSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { CoreModule } from '@ravvel/contract/core-module'
import { testAccess } from '../../service/test-service'
import { StoreHub } from '../../store/hub'
import { type ListenEngineDeps, openListen } from '../engine'

/** Listen as the application has it, with a database of its own. Opened again on `dataDir`, it has started again. */
export function openForTest(mod: CoreModule, url: string, deps: Partial<ListenEngineDeps> = {}) {
  const { dataDir = mkdtempSync(join(tmpdir(), 'ravvel-listen-')) } = deps
  const hub = new StoreHub({ dataDir, mod, workspace: () => null })
  // Filled only by the default callbacks: a test that passes its own `changed`, `pokeSync` or
  // `log` replaces them through the spread below.
  const seen = { changes: 0, syncs: 0, log: [] as string[] }
  const engine = openListen({
    service: testAccess(url),
    dataDir,
    store: () => hub.listen(),
    longJob: () => hub.longJob(),
    isSignedIn: () => true,
    personId: () => 'anna',
    settings: () => ({ voice: null }),
    changed: () => void seen.changes++,
    pokeSync: () => void seen.syncs++,
    fetchAhead: true,
    log: (line) => seen.log.push(line),
    ...deps,
  })
  return { ...engine, hub, seen, dataDir }
}
