/*
 * Checks the English catalogue against the code that uses it, and each complete translation
 * against English. The tests read sources and catalogues from disk, so they depend on the folder
 * layout. Keys are found in code as quoted words, with the help of the three functions at the end.
 * Translations go through faultsIn, which is itself tested with tiny catalogues of one mistake
 * each.
 */
import { createHash } from 'node:crypto'
import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { LOCALES, parse } from '@ravvel/i18n'
import { expect, test } from 'vitest'
import { EN } from '.'
import groupsOfEnglish from './en'
import { faultsIn } from './faults'

const english = join(import.meta.dirname, 'en')
/**
 * Every other file in the folder counts as a group of texts, so a helper placed there would be
 * taken for one.
 */
const groups = readdirSync(english).filter((file) => file !== 'index.ts')
const sources = resolve(import.meta.dirname, '../../..')
const DAYS = '{count, plural, one {# day} other {# days}}'

test('every key that code looks up exists', () => {
  // The beginnings of keys count as known too, because code may complete a key at run time: of
  // `home.insights.milestone.${name}` only "home.insights.milestone" can be checked.
  const known = new Set(Object.keys(EN).flatMap(prefixes))
  const namespaces = new Set(Object.keys(EN).map(namespaceOf))
  // Many quoted words with dots are no keys, so only those whose first part is a namespace of the
  // catalogue are held against it.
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
  // The groups are loaded one by one, since merging them would hide a key that stands in two: the
  // later text would simply win.
  const modules = await Promise.all(groups.map((file) => import(join(english, file))))
  const keys = modules.flatMap((group) => Object.keys(group.default))
  expect(keys.filter((key, place) => keys.indexOf(key) !== place)).toEqual([])
  // Also fails when a group lies in the folder but its texts don't reach the catalogue.
  expect(keys.toSorted()).toEqual(Object.keys(EN).toSorted())
})

test('English is typeset: no straight quotes but the old ones, one character for an ellipsis, no mark left', () => {
  expect(() => Object.values(EN).map(parse)).not.toThrow()
  const plain = Object.keys(EN).filter((key) => /['"]|\.\.\.|%\w+%/.test(EN[key]!))
  // The list is exact, so a text that loses its straight quotes has to leave it as well.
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

// After a look at how the other languages say what is new, `npx vitest run src/shared/i18n -u` takes note of it.
test('no language says what English said before', async () => {
  // Sorted, so that moving a key to another group doesn't change the snapshot.
  const keys = Object.keys(EN).toSorted()
  const said = Object.fromEntries(keys.map((key) => [key, fingerprint(EN[key]!)]))
  // A changed English text changes its fingerprint, and the test fails until the snapshot is
  // updated.
  await expect(`${JSON.stringify(said, null, 2)}\n`).toMatchFileSnapshot('translated.json')
})

const fingerprint = (text: string) => createHash('sha256').update(text).digest('hex').slice(0, 8)

/** A language counts once all its groups are there. */
const complete = LOCALES.flatMap((code) => {
  const files = groups.map((file) => join(import.meta.dirname, code, file.replace('.ts', '.json')))
  // A language that lacks even one file is passed over here and not reported.
  return code !== 'en' && files.every(existsSync) ? [{ code, files }] : []
})

test.each(complete)('$code says everything, and the way it is written', ({ code, files }) => {
  const texts = Object.assign({}, ...files.map((file) => JSON.parse(readFileSync(file, 'utf8'))))
  // The English groups come as a list and are merged into one catalogue first.
  expect(faultsIn(code, texts, Object.assign({}, ...groupsOfEnglish))).toEqual([])
  // A recording's pill and its note show the same person.
  expect(texts['bar.nub.you']).toBe(texts['notes.speaker.you'])
})

test.each([
  ['de', 'Save', undefined, 'missing'],
  ['de', 'Save', 'Save', 'is English'],
  ['de', 'Saved to {place}.', 'In {place gesichert.', 'can’t be read'],
  ['de', 'Saved to {place}.', 'Gesichert.', 'needs {place}'],
  ['de', 'Saved to {place}.', 'In {place} gesichert, in {place}.', 'has "⟨place⟩" 2 times, English 1'],
  ['de', 'Save?', 'Sichern', 'ends with “”, English with “?”'],
  ['de', 'Save as', 'Sichern … als', 'has "…" 1 times, English 0'],
  ['de', 'Your notes', 'Ihre Notizen', 'a formal “you”'],
  ['fr', 'Save?', 'Enregistrer ?', 'a plain or missing space beside a mark'],
  ['es', 'Save?', 'Guardar?', 'an opening mark is missing'],
  ['pl', DAYS, '{count, plural, one {# dzień} other {# dni}}', 'needs the plurals few, many, one, other'],
  ['ja', 'Open “Notes”', '“メモ”を開く', 'a foreign mark'],
  ['zh-Hans', 'Ravvel is open', 'Ravvel已打开', 'no space between Chinese and Latin'],
] as const)('in %s, “%s” as “%s” is a fault: %s', (code, source, text, fault) => {
  // The expected text only has to be contained in the fault, which goes on with the translation.
  // There must be no second fault, so one mistake may not set off another check.
  const [found, ...others] = faultsIn(code, text ? { key: text } : {}, { key: source })
  expect(found).toMatch(`key: ${fault}`)
  expect(others).toEqual([])
})

test('a translation that stands for everything says nothing', () => {
  const english = { one: 'Save', two: 'Store', three: 'Keep', four: 'Back up' }
  const texts = { one: 'Sichern', two: 'Sichern', three: 'Sichern', four: 'Sichern' }
  // Four different meanings are one more than allowed; the English texts are reported in lower
  // case.
  expect(faultsIn('de', texts, english)).toEqual(['“Sichern” stands for “save”, “store”, “keep”, “back up”'])
})

/** The quoted words in code that have a key's form; of a key that is put together, the part known beforehand. */
function keysIn(code: string): string[] {
  // A word needs a small first letter and at least one dot, and must end at a quote or at a dot
  // before an inserted value.
  return Array.from(code.matchAll(/['"`]([a-z]\w*(?:\.\w+)+)(?:\.\$\{|['"`])/g), ([, key]) => key!)
}

function namespaceOf(key: string): string {
  return key.split('.', 1)[0]!
}

/**
 * "a.b.c" gives "a", "a.b" and "a.b.c".
 */
function prefixes(key: string): string[] {
  const parts = key.split('.')
  return parts.map((_, end) => parts.slice(0, end + 1).join('.'))
}
