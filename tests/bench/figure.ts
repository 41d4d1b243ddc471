import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'

/** A line of `npm run bench`, which fails when a figure isn't `ok`. */
export interface Figure {
  name: string
  value: number
  unit: string
  target?: string
  ok?: boolean
}

export const atMost = (name: string, value: number, unit: string, limit: number): Figure => ({
  name,
  value,
  unit,
  target: `at most ${limit} ${unit}`,
  ok: value <= limit,
})

export function percentile(values: number[], percent: number): number {
  const sorted = values.toSorted((a, b) => a - b)
  return sorted[Math.min(sorted.length - 1, Math.floor((sorted.length * percent) / 100))]!
}

export const median = (values: number[]): number => percentile(values, 50)

/** What is in use once all that can go has gone. */
export async function collectedMemory(): Promise<NodeJS.MemoryUsage> {
  setFlagsFromString('--expose_gc')
  const collect = runInNewContext('gc') as () => void
  // Buffers go with the second round, after whatever held them.
  for (let round = 0; round < 2; round++) {
    await new Promise(setImmediate)
    collect()
  }
  return process.memoryUsage()
}
