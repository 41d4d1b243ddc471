/*
 * Reads the source files as text and checks who imports whom, without running any of them. Imports
 * become paths from the project's folder, which the tests compare with two tables: LAYERS for
 * folders and ROOMS for the main process. Two more tests look for circles in the service and for
 * system code in the helper's rules. Failures list the offending files, as the results are
 * compared with empty lists.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { dirname, join, relative } from 'node:path'
import { expect, it } from 'vitest'

/** What each folder may import besides itself. Tests and benchmarks may import anything. */
const LAYERS: Record<string, string[]> = {
  'packages/contract': [],
  'packages/i18n': [],
  'packages/database': ['packages/contract', 'packages/markdown'],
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

/** The rooms of the main process from the ground up: each may know those that stand before it. */
const ROOMS = [
  ...['clock', 'files', 'log', 'message-of', 'i18n', 'settings'],
  ...['helper', 'service', 'tray', 'updates'],
  ...['account', 'store', 'dictation', 'library', 'reports', 'setup', 'home', 'listen', 'read-selection'],
  ...['windows', 'launch', 'notes'],
  ...['channels', 'test-control', 'wiring', 'index'],
]

const root = join(import.meta.dirname, '..')
/**
 * The slash keeps neighbours apart: `src/mainly/a` isn't inside `src/main`.
 */
const inside = (path: string, folder: string) => path.startsWith(`${folder}/`)

/** The files of ours that a file imports, from the project's folder. */
function importsOf(file: string): string[] {
  const code = readFileSync(join(root, file), 'utf8')
  // Finds `from '…'`, `import '…'` and `import('…')`, with single quotes. Names that are neither
  // ours nor relative give an empty list, which `flatMap` drops.
  return [...code.matchAll(/(?:\bfrom|\bimport)\s*\(?\s*'([^']+)'/g)].flatMap(([, name = '']) => {
    if (name.startsWith('@ravvel/')) return `${name.replace('@ravvel', 'packages')}/`
    // The `..` takes away the file's own name, so that the import is resolved from the folder it
    // stands in.
    return name.startsWith('.') ? relative(root, join(root, file, '..', name)) : []
  })
}

/** The files of a folder that make up the system. */
const filesIn = (folder: string): string[] =>
  readdirSync(join(root, folder), { recursive: true, encoding: 'utf8' })
    .filter((name) => /\.tsx?$/.test(name) && !/\.(test|bench)\.tsx?$/.test(name))
    .map((name) => join(folder, name))

it('nothing imports upwards', () => {
  const folders = ['packages', 'src', 'companions'].flatMap((parent) =>
    readdirSync(join(root, parent)).map((name) => `${parent}/${name}`),
  )
  // A new folder fails here until it has an entry in LAYERS; otherwise its imports would go
  // unchecked.
  expect(Object.keys(LAYERS).sort()).toEqual(folders.sort())
  const breaches = Object.entries(LAYERS).flatMap(([folder, others]) =>
    filesIn(folder).flatMap((file) => {
      const outside = importsOf(file).filter((it) => ![folder, ...others].some((may) => inside(it, may)))
      return outside.map((it) => `${file} imports ${it}`)
    }),
  )
  expect(breaches).toEqual([])
})

it('in the main process, no room knows one above it', () => {
  const main = 'src/main'
  // Both `src/main/store/profile-sync.ts` and an import of `src/main/store/profile-sync` give
  // `store`; `src/main/settings.ts` gives `settings`.
  const roomOf = (file: string) => relative(main, file).split('/')[0]!.replace(/\.ts$/, '')
  const rooms = new Set(filesIn(main).map(roomOf))
  // An unlisted room would have the index -1 below and seem to stand under all others.
  expect([...rooms].sort()).toEqual([...ROOMS].sort())
  const breaches = filesIn(main).flatMap((file) =>
    importsOf(file)
      .filter((it) => inside(it, main) && ROOMS.indexOf(roomOf(it)) > ROOMS.indexOf(roomOf(file)))
      .map((it) => `${file} imports ${it}`),
  )
  expect(breaches).toEqual([])
})

it('in the service, no files import each other in a circle', () => {
  // Keys lose their ending because the imports they are compared with are written without one.
  const imports = new Map(
    filesIn('companions/service').map((file) => [file.replace(/\.ts$/, ''), importsOf(file)]),
  )
  const next = (file: string) => imports.get(file)?.find((it) => imports.has(it))
  // Takes away files that import nothing still in the map, until a round removes none. If a
  // imports b and b imports c, then c goes first, then b, then a. Files in a circle keep each
  // other in.
  for (let before = 0; before !== imports.size; ) {
    before = imports.size
    for (const file of imports.keys()) if (!next(file)) imports.delete(file)
  }
  // From whatever is left, each step leads on, and in the end into a circle.
  const way: string[] = []
  let file = [...imports.keys()][0]
  for (; file && !way.includes(file); file = next(file)) way.push(file)
  expect(way).toEqual([])
})

it('the helper’s rules know no system', () => {
  const files = filesIn('companions/helper')
  // A system is a folder with a program of its own.
  const systems = files.filter((file) => file.endsWith('/index.ts')).map((file) => dirname(file))
  // With an empty list of systems the last check would pass without having checked anything.
  expect(systems).toContain('companions/helper/linux')
  const isOfSystem = (file: string) => systems.some((system) => inside(file, system))
  const rules = files.filter((file) => !isOfSystem(file))
  expect(rules.filter((file) => importsOf(file).some(isOfSystem))).toEqual([])
})
