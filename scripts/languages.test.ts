/*
 * Bundles the pages of the small windows in memory, picks out the quoted strings that are keys of
 * EN, and checks that SMALL_TEXTS has a prefix for each.
 */
import { join } from 'node:path'
import { build } from 'esbuild'
import { expect, it } from 'vitest'
import { EN } from '../src/shared/i18n/catalog'
import { SMALL_TEXTS, SMALL_WINDOWS } from './languages.mjs'

const root = join(import.meta.dirname, '..')

it('the small windows carry every text that they draw', async () => {
  const { outputFiles } = await build({
    entryPoints: SMALL_WINDOWS.map((page) => join(root, 'src/pages', page, 'main.tsx')),
    outdir: root,
    bundle: true,
    format: 'esm',
    jsx: 'automatic',
    external: ['*.woff2'],
    // Whatever else stands in quotes then isn't a text's key.
    plugins: [
      {
        name: 'no-texts',
        setup: ({ onLoad }) =>
          onLoad({ filter: /catalog.en.index\.ts$/ }, () => ({ contents: 'export default []' })),
      },
    ],
    write: false,
  })
  const code = outputFiles.map(({ text }) => text).join('\n')
  // Only keys written out whole are found; one put together at run time goes unnoticed.
  const drawn = [...code.matchAll(/["'`]([\w.]+)["'`]/g)].map(([, key]) => key!).filter((key) => key in EN)
  // Without this, a bundle in which no key is found would pass the next check too.
  expect(drawn.length).toBeGreaterThan(40)
  expect(drawn.filter((key) => !SMALL_TEXTS.some((start) => key.startsWith(start)))).toEqual([])
})
