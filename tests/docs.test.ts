/*
 * Holds two documents against the sources they describe. Everything is read as plain text and
 * names are picked out by pattern, so nothing has to be built or started.
 */
import { readdirSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'

const root = join(__dirname, '..')
const read = (path: string) => readFileSync(join(root, path), 'utf8')
/**
 * Without a match, `match` gives null, and a set made of null is empty.
 */
const found = (text: string, pattern: RegExp) => new Set(text.match(pattern))

it('docs/variables.md names every variable that is read, and no other', () => {
  const sources = ['src', 'companions', 'packages', 'scripts'].flatMap((folder) =>
    readdirSync(join(root, folder), { recursive: true, encoding: 'utf8' })
      .filter((name) => /\.(tsx?|mjs|sh)$/.test(name) && !name.includes('.test.'))
      .map((name) => read(join(folder, name))),
  )
  const code = [
    ...sources,
    read('tests/control.ts'),
    read('vite.config.ts'),
    read('electron-builder.yml'),
  ].join()
  // Those of a build are put together from their names.
  const variable = /\bRAVVEL_(?!BUILD_)[A-Z0-9_]*[A-Z0-9]\b/g
  expect(found(read('docs/variables.md'), variable)).toEqual(found(code, variable))
})

it('docs/helper.md names every command and event of the helper', () => {
  const [commands = '', events = ''] = read('packages/contract/src/helper.ts').split(
    'export interface HelperEvents',
  )
  // Members are recognised by their indentation of exactly two spaces, so deeper fields are passed
  // over.
  const names = [commands, events.split('\n}\n')[0]!].flatMap((table) =>
    [...table.matchAll(/^ {2}(\w+): /gm)].map(([, name]) => `\`${name}\``),
  )
  const document = read('docs/helper.md')
  expect(names.filter((name) => !document.includes(name))).toEqual([])
  // Guards the pattern itself: if it stopped finding names, the empty list would pass the check
  // above.
  expect(names).toContain('`readAlongState`')
})
