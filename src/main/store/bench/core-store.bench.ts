/*
 * Measures how long the event loop is held up while a StoreHub empties a History of 5,000
 * dictations. The store is filled in a fresh temporary folder before the delay monitor starts, so
 * that only the deletion counts. Two figures come back: the 99th percentile of the delay and the
 * total time.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { monitorEventLoopDelay } from 'node:perf_hooks'
import * as core from '../../../../companions/core'
import { atMost, type Figure } from '../../../../tests/bench/figure'
import { StoreHub } from '../hub'

const DICTATIONS = 5000
const TEXT = 'I would move the summary to the top, and the second chart still needs a source. '.repeat(4)

/** How long a dictation that begins meanwhile has to wait for the History to be deleted. */
export async function run(): Promise<Figure[]> {
  const dataDir = mkdtempSync(join(tmpdir(), 'ravvel-bench-'))
  const hub = new StoreHub({ dataDir, mod: core, workspace: () => null })
  try {
    for (let n = 0; n < DICTATIONS; n++)
      await hub.add({ formatted: `${n}: ${TEXT}`, raw: TEXT, durationMs: 9000 })
    const waits = monitorEventLoopDelay({ resolution: 1 })
    waits.enable()
    const start = performance.now()
    await hub.deleteAllHistory()
    const took = performance.now() - start
    waits.disable()
    // The monitor reports nanoseconds, so 1e6 turns them into milliseconds.
    return [
      atMost('wait while 5,000 dictations are deleted, 99 of 100', waits.percentile(99) / 1e6, 'ms', 100),
      { name: 'until all are gone', value: took, unit: 'ms' },
    ]
  } finally {
    // The hub is closed before its folder goes, also when a step above throws.
    hub.close()
    rmSync(dataDir, { recursive: true, force: true })
  }
}
