import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    include: ['{packages,src,companions,scripts,tests}/**/*.test.{ts,tsx}'],
    // Runs of the whole application and of real processes share the machine with everything else.
    testTimeout: 60_000,
    hookTimeout: 60_000,
  },
})
