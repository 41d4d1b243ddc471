import { availableParallelism } from 'node:os'
import { defineConfig } from 'vitest/config'

/** They look at built pages in a browser, with a made-up application behind them. */
const GALLERY = 'src/pages/gallery/*.test.ts'
/** Each of them starts applications, desktops or services of its own; those that read our files don't. */
const WHOLE_RUNS = ['tests/!(docs|layers).test.ts', 'companions/{helper,host}/*.test.ts']

const cores = availableParallelism()
const beside = { maxWorkers: Math.max(2, cores - 2), sequence: { groupOrder: 0 } }

export default defineConfig({
  test: {
    // Whatever is waited for may take long on a busy machine; only what never comes costs this time.
    testTimeout: 180_000,
    hookTimeout: 180_000,
    expect: { poll: { timeout: 60_000 } },
    setupFiles: 'scripts/test-patience.ts',
    projects: [
      {
        extends: true,
        test: {
          name: 'parts',
          include: ['{packages,src,companions,scripts,tests}/**/*.test.{ts,tsx}'],
          exclude: ['**/node_modules/**', GALLERY, ...WHOLE_RUNS],
          ...beside,
        },
      },
      {
        extends: true,
        test: { name: 'gallery', include: [GALLERY], globalSetup: 'scripts/test-setup.mjs', ...beside },
      },
      {
        extends: true,
        test: {
          name: 'whole',
          include: WHOLE_RUNS,
          globalSetup: 'scripts/test-setup.mjs',
          // With more at once, real keys and real sound wait for each other.
          maxWorkers: Math.max(1, Math.floor(cores / 2)),
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
})
