/** Chance that can be repeated: the same seed brings the same. */
export class Chance {
  constructor(private seed: number) {}

  /** From 0 up to 1. */
  next(): number {
    this.seed = (this.seed + 0x9e3779b9) | 0
    let mixed = Math.imul(this.seed ^ (this.seed >>> 16), 0x21f0aaad)
    mixed = Math.imul(mixed ^ (mixed >>> 15), 0x735a2d97)
    return ((mixed ^ (mixed >>> 15)) >>> 0) / 2 ** 32
  }

  pick<Item>(list: readonly Item[]): Item {
    return list[Math.floor(this.next() * list.length)]!
  }

  between(least: number, most: number): number {
    return Math.floor(least + this.next() * (most - least))
  }
}

/**
 * Plays a story with one seed after another, always the same ones, so that only a change can make it fail.
 * `RAVVEL_RANDOM_RUNS` asks for more of them, and `RAVVEL_RANDOM_SEED` for the one that a failure has named.
 */
export async function randomRuns(usual: number, story: (chance: Chance) => Promise<void>): Promise<void> {
  const { RAVVEL_RANDOM_RUNS: runs = usual, RAVVEL_RANDOM_SEED: only } = process.env
  const first = Number(only ?? 1)
  for (let seed = first; seed < first + (only ? 1 : Number(runs)); seed++) {
    try {
      await story(new Chance(seed))
    } catch (error) {
      throw new Error(`with RAVVEL_RANDOM_SEED=${seed}: ${error}`, { cause: error })
    }
  }
}
