export interface Clock {
  now(): number
  /** Milliseconds that have passed since some moment, whatever becomes of the computer's date meanwhile. */
  elapsed(): number
  /** Answers a function that calls it off. */
  after(ms: number, run: () => void): () => void
}

export const systemClock: Clock = {
  now: Date.now,
  elapsed: () => performance.now(),
  after: (ms, run) => {
    const timer = setTimeout(run, ms)
    return () => clearTimeout(timer)
  },
}
