import { availableParallelism } from 'node:os'
import { defineConfig } from 'vitest/config'

/** Each of them starts applications, browsers, desktops or services of its own. */
const WHOLE_RUNS = ['tests/**/*.test.ts', 'src/pages/gallery/*.test.ts', 'companions/{helper,host}/*.test.ts']

const cores = availableParallelism()

export default defineConfig({
  test: {
    // Runs of the whole application and of real processes share the machine with everything else.
    testTimeout: 60_000,
    hookTimeout: 60_000,
    projects: [
      {
        extends: true,
        test: {
          name: 'parts',
          include: ['{packages,src,companions,scripts}/**/*.test.{ts,tsx}'],
          exclude: ['**/node_modules/**', ...WHOLE_RUNS],
          maxWorkers: Math.max(2, cores - 2),
          sequence: { groupOrder: 0 },
        },
      },
      {
        extends: true,
        test: {
          name: 'whole',
          include: WHOLE_RUNS,
          // With more at once, real keys and real sound wait for each other.
          maxWorkers: Math.max(1, Math.floor(cores / 2)),
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
})
