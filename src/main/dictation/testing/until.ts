import { expect, vi } from 'vitest'

/** Waits for work that goes through the disk. */
export const until = (check: () => unknown) => vi.waitFor(() => expect(check()).toBeTruthy(), { interval: 1 })
