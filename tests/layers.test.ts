import { readdirSync, readFileSync } from 'node:fs'
import { join, relative } from 'node:path'
import { expect, it } from 'vitest'

/** What each folder may import besides itself. Tests and benchmarks may import anything. */
const LAYERS: Record<string, string[]> = {
  'packages/contract': [],
  'packages/i18n': [],
  'packages/database': ['packages/contract'],
  'packages/markdown': [],
  'src/shared': ['packages/contract', 'packages/i18n', 'packages/markdown'],
  'src/bridge': ['src/shared'],
  'src/main': ['src/shared', 'packages/contract', 'packages/i18n', 'packages/markdown'],
  'src/pages': ['src/shared', 'packages/contract', 'packages/i18n', 'packages/markdown'],
  'companions/core': ['packages/contract', 'packages/database'],
  'companions/helper': ['packages/contract'],
  'companions/service': ['packages/contract', 'packages/database', 'packages/i18n', 'packages/markdown'],
  'companions/host': [],
}

const root = join(import.meta.dirname, '..')
const inside = (path: string, folder: string) => path.startsWith(`${folder}/`)

/** The files of ours that a file imports, from the project's folder. */
function importsOf(file: string): string[] {
  const code = readFileSync(join(root, file), 'utf8')
  return [...code.matchAll(/(?:\bfrom|\bimport)\s*\(?\s*'([^']+)'/g)].flatMap(([, name = '']) => {
    if (name.startsWith('@ravvel/')) return `${name.replace('@ravvel', 'packages')}/`
    return name.startsWith('.') ? relative(root, join(root, file, '..', name)) : []
  })
}

it('nothing imports upwards', () => {
  const folders = ['packages', 'src', 'companions'].flatMap((parent) =>
    readdirSync(join(root, parent)).map((name) => `${parent}/${name}`),
  )
  expect(Object.keys(LAYERS).sort()).toEqual(folders.sort())
  const breaches = Object.entries(LAYERS).flatMap(([folder, others]) =>
    readdirSync(join(root, folder), { recursive: true, encoding: 'utf8' })
      .filter((name) => /\.tsx?$/.test(name) && !/\.(test|bench)\.tsx?$/.test(name))
      .flatMap((name) => {
        const file = join(folder, name)
        const outside = importsOf(file).filter((it) => ![folder, ...others].some((may) => inside(it, may)))
        return outside.map((it) => `${file} imports ${it}`)
      }),
  )
  expect(breaches).toEqual([])
})
