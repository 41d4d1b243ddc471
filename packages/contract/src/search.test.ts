/*
 * Pins down how folded text is matched and how hits are carried back to offsets in the original.
 * Both helpers prepare a single text and fold the query the same way. Offsets count UTF-16 units,
 * with the end exclusive.
 */
import { expect, test } from 'vitest'
import { search } from './search'

const finds = (text: string, query: string) => search.matches([search.prepare(text)], search.terms(query))
const hits = (text: string, query: string) => search.ranges(search.prepare(text), search.terms(query))

// A blank query yields no terms and so matches. Voicing marks on kana count, unlike accents on
// Latin letters.
test.each([
  ['Café', 'cafe', true],
  ['CAFE', 'café', true],
  ['cafe\u0301 noir', 'cafe', true],
  ['Hauptstraße', 'STRASSE', true],
  ['ＡＢＣ', 'abc', true],
  ['½ cup', '1⁄2', true],
  ['İstanbul', 'istanbul', true],
  ['Søren', 'soren', false],
  ['がっこう', 'か', false],
  ['か\u3099っこう', 'が', true],
  ['한국어', '한국', true],
  ['東京タワー', '東京都', false],
  ['Tokyo Tower', 'tower tokyo', true],
  ['Tokyo Tower', 'tower osaka', false],
  ['Tokyo Tower', '  ', true],
])('%j holds %j: %j', (text, query, found) => {
  expect(finds(text, query)).toBe(found)
})

test('cuts a query into its words, apart from Chinese, Japanese and Korean', () => {
  expect(search.terms('Tokyo東京 tower tokyo')).toEqual(['tokyo', '東京', 'tower'])
})

test('marks whole characters of the text as it was written', () => {
  // The accent folds away but moves the end of its "e" from 6 to 7, so the mark is covered too.
  expect(hits('a cafe\u0301!', 'cafe')).toEqual([[2, 7]])
  expect(hits('Straße 5', 's')).toEqual([
    [0, 1],
    [4, 5],
  ])
  expect(hits('ﬁn', 'i')).toEqual([[0, 1]])
  expect(hits('か\u3099く', 'が')).toEqual([[0, 2]])
  expect(hits('😀 été', 'ete')).toEqual([[3, 6]])
})

test('joins occurrences that overlap and keeps those that touch apart', () => {
  // Hits at 0 to 2, 1 to 3 and 2 to 4 merge, since each starts before the last one ends.
  expect(hits('aaaa', 'aa')).toEqual([[0, 4]])
  expect(search.parts('abcd', ['ab', 'cd'])).toEqual([
    { text: 'ab', hit: true },
    { text: 'cd', hit: true },
  ])
  expect(search.parts('On budget now', ['budget']).map((part) => part.text)).toEqual([
    'On ',
    'budget',
    ' now',
  ])
  expect(search.parts('', ['a'])).toEqual([{ text: '', hit: false }])
  expect(search.parts('none', ['a'])).toEqual([{ text: 'none', hit: false }])
})

test('keeps an offset for each unit of an ASCII text too', () => {
  const { n, s, e } = search.prepare('Ab')
  expect([n, s, e]).toEqual(['ab', [0, 1, 2], [1, 2]])
})
