/** Chance that comes again with the same seed. */
export class Chance {
  constructor(private state: number) {}

  /** From 0 to just below 1. */
  next(): number {
    this.state = (this.state + 0x6d2b79f5) | 0
    let mixed = Math.imul(this.state ^ (this.state >>> 15), 1 | this.state)
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32
  }

  pick<T>(list: readonly T[]): T {
    return list[Math.floor(this.next() * list.length)]!
  }
}

/**
 * Plays many runs, each with a chance of its own. A failure tells its seed, with which `RAVVEL_SEED` plays that run
 * alone, and the story of what happened in it. `RAVVEL_RUNS` plays another number of them.
 */
export async function inAnyOrder(
  runs: number,
  play: (chance: Chance, story: string[]) => Promise<void>,
): Promise<void> {
  const { RAVVEL_SEED: only, RAVVEL_RUNS: count = runs } = process.env
  const seeds = only ? [Number(only)] : Array.from({ length: Number(count) }, (_, run) => run + 1)
  const failures: string[] = []
  for (const seed of seeds) {
    const story: string[] = []
    try {
      await play(new Chance(seed), story)
    } catch (error) {
      failures.push([`RAVVEL_SEED=${seed}: ${(error as Error).message}`, ...story].join('\n'))
    }
  }
  const shown = failures.slice(0, 3).join('\n\n')
  if (shown) throw new Error(`${failures.length} of ${seeds.length} runs failed.\n\n${shown}`)
}
