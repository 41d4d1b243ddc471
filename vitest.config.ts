import { availableParallelism } from 'node:os'
import { defineConfig } from 'vitest/config'
import { BaseSequencer, type TestSpecification } from 'vitest/node'

/** They look at built pages in a browser, with a made-up application behind them. */
const GALLERY = 'src/pages/gallery/*.test.ts'
/** Each of them starts applications, desktops or services of its own; those that read our files don't. */
const WHOLE_RUNS = [
  'tests/!(docs|layers).test.ts',
  'companions/{helper,host}/*.test.ts',
  'companions/service/{calendar/calendar,listen/audio,notes/word,reading/reading}.test.ts',
]

/** Whoever waits for them at the end waits alone. */
const LONGEST = [
  'gallery/languages',
  'tests/notes',
  'helper/windows',
  'tests/dictation',
  'tests/setup',
  'tests/read-aloud',
  'tests/meetings',
  'tests/library',
  'tests/settings',
]

class LongestFirst extends BaseSequencer {
  override async sort(files: TestSpecification[]): Promise<TestSpecification[]> {
    const place = ({ moduleId, project }: TestSpecification) => {
      const among = LONGEST.findIndex((name) => moduleId.includes(name))
      return project.config.sequence.groupOrder * 100 + (among < 0 ? LONGEST.length : among)
    }
    return (await super.sort(files)).sort((a, b) => place(a) - place(b))
  }
}

export default defineConfig({
  test: {
    // Whatever is waited for may take long on a busy machine; only what never comes costs this time.
    testTimeout: 180_000,
    hookTimeout: 180_000,
    expect: { poll: { timeout: 60_000 } },
    setupFiles: 'scripts/test-patience.ts',
    // Real keys and real sound need some air.
    maxWorkers: Math.max(2, availableParallelism() - 2),
    sequence: { sequencer: LongestFirst },
    projects: [
      {
        extends: true,
        test: {
          name: 'parts',
          include: ['{packages,src,companions,scripts,tests}/**/*.test.{ts,tsx}'],
          exclude: ['**/node_modules/**', GALLERY, ...WHOLE_RUNS],
          sequence: { groupOrder: 0 },
        },
      },
      {
        extends: true,
        test: {
          name: 'gallery',
          include: [GALLERY],
          globalSetup: 'scripts/test-setup.mjs',
          sequence: { groupOrder: 0 },
        },
      },
      {
        extends: true,
        test: {
          name: 'whole',
          include: WHOLE_RUNS,
          globalSetup: 'scripts/test-setup.mjs',
          sequence: { groupOrder: 1 },
        },
      },
    ],
  },
})
