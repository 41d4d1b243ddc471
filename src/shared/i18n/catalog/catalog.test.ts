import { readdirSync, readFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { expect, test } from 'vitest'
import { EN } from '.'

const english = join(import.meta.dirname, 'en')
const sources = resolve(import.meta.dirname, '../../..')

test('every key that code looks up exists', () => {
  const known = new Set(Object.keys(EN).flatMap(prefixes))
  const namespaces = new Set(Object.keys(EN).map(namespaceOf))
  const missing = readdirSync(sources, { recursive: true, encoding: 'utf8' })
    .filter((file) => /(?<!\.test)\.tsx?$/.test(file) && !file.includes('catalog'))
    .flatMap((file) =>
      keysIn(readFileSync(join(sources, file), 'utf8'))
        .filter((word) => namespaces.has(namespaceOf(word)) && !known.has(word) && !word.endsWith('.json'))
        .map((word) => `${file}: ${word}`),
    )
  expect(missing).toEqual([])
})

test('every key stands in one group only', async () => {
  const files = readdirSync(english).filter((file) => file !== 'index.ts')
  const groups = await Promise.all(files.map((file) => import(join(english, file))))
  const keys = groups.flatMap((group) => Object.keys(group.default))
  expect(keys.filter((key, place) => keys.indexOf(key) !== place)).toEqual([])
  expect(keys.toSorted()).toEqual(Object.keys(EN).toSorted())
})

test('English is typeset: no straight quotes but the old ones, one character for an ellipsis, no mark left', () => {
  const plain = Object.keys(EN).filter((key) => /['"]|\.\.\.|%\w+%/.test(EN[key]!))
  expect(plain.filter((key) => !key.startsWith('home.insights.milestone.'))).toEqual([
    'library.dictionary.dialog.misspellingTip',
    'library.dictionary.sharedBanner.title',
    'library.dictionary.sharedEmptyBanner.body',
    'library.dictionary.sharedEmptyBanner.bodyWithWorkspace',
    'library.dictionary.sharedSoloBanner.body',
    'library.share.dictionaryTip',
    'library.share.snippetsTip',
    'library.snippets.import.pastePlaceholder',
    'library.snippets.personalBanner.title',
    'library.snippets.sharedBanner.title',
    'library.style.how',
    'workspace.members.memberMenuAria',
  ])
})

/** The quoted words in code that have a key's form; of a key that is put together, the part known beforehand. */
function keysIn(code: string): string[] {
  return Array.from(code.matchAll(/['"`]([a-z]\w*(?:\.\w+)+)(?:\.\$\{|['"`])/g), ([, key]) => key!)
}

function namespaceOf(key: string): string {
  return key.split('.', 1)[0]!
}

function prefixes(key: string): string[] {
  const parts = key.split('.')
  return parts.map((_, end) => parts.slice(0, end + 1).join('.'))
}
