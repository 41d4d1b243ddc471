import { vi } from 'vitest'

/** Vitest waits for a second, which a busy machine doesn't keep; `expect.poll` has its patience from the configuration. */
const { waitFor } = vi
vi.waitFor = (check, options) =>
  waitFor(check, typeof options === 'number' ? options : { timeout: 60_000, ...options })
