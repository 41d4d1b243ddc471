import { defineConfig } from 'vitest/config'

export default defineConfig({
  test: {
    include: ['{packages,src,companions,scripts,tests}/**/*.test.{ts,tsx}'],
    // Runs of the whole application and of real processes share the machine with everything else.
    testTimeout: 60_000,
    hookTimeout: 60_000,
    // On a build server nobody is there to look again when a real key, sound or window met a busy moment.
    retry: process.env.CI ? 2 : 0,
  },
})
