export interface Clock {
  now(): number
  /** Milliseconds that have passed since some moment, whatever becomes of the computer's date meanwhile. */
  elapsed(): number
  /** Answers a function that calls it off. */
  after(ms: number, run: () => void): () => void
}

/** On a journey: Node stays in its first time zone until the variable for it changes, be it by being deleted. */
export function noticeTimeZone(): void {
  if (!process.env.TZ) delete process.env.TZ
}

export const systemClock: Clock = {
  now: Date.now,
  elapsed: () => performance.now(),
  after: (ms, run) => {
    const timer = setTimeout(run, ms)
    return () => clearTimeout(timer)
  },
}
