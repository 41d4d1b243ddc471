/*
 * Checks that filtering a list finds the right items without needless work, and that excerpts
 * around a match stay short and readable. `filterBy` and `prepared` keep results between calls, so
 * the order of calls within a test matters, and each test's keys have their own prefix.
 */
import { expect, test } from 'vitest'
import { filterBy, matchLine, prepared, snippetAround } from './search'

const titles = ['Budget review', 'Budding ideas', 'Weekly notes', 'Café budget'].map((title, id) => ({
  id,
  title,
}))

/**
 * `tested` gets an item's id whenever `filterBy` asks for its key, which shows what was looked up
 * afresh.
 */
function filter(items: typeof titles, query: string) {
  const tested: number[] = []
  const key = (item: (typeof titles)[number]) => {
    tested.push(item.id)
    return `test:${item.id}`
  }
  const found = filterBy(items, query, key, (item) => [item.title]).map((item) => item.id)
  return { found, tested }
}

test('finds in list order, and looks again only where a narrower query can match', () => {
  expect(filter(titles, 'bud')).toEqual({ found: [0, 1, 3], tested: [0, 1, 2, 3] })
  // "budget" extends "bud" on the same array, so three hits shrink to two without asking for a
  // key.
  expect(filter(titles, 'budget')).toEqual({ found: [0, 3], tested: [] })
  expect(filter(titles, 'budget cafe').found).toEqual([3])
  expect(filter(titles, ' ').found).toEqual([0, 1, 2, 3])
  expect(filter(titles, 'bud')).toEqual({ found: [0, 1, 3], tested: [0, 1, 2, 3] })
  expect(filter([...titles], 'budget').tested).toHaveLength(4)
})

test('needs every word, each in any field', () => {
  const items = [{ id: 'a', fields: ['Budget', 'Finance folder'] }]
  const found = (query: string) =>
    filterBy(
      [...items],
      query,
      (item) => `fields:${item.id}`,
      (item) => item.fields,
    ).length
  expect(found('finance budget')).toBe(1)
  expect(found('finance sales')).toBe(0)
  // A narrower query must not match across two fields either.
  filterBy(
    items,
    'budget',
    (item) => `fields:${item.id}`,
    (item) => item.fields,
  )
  // Joined without a gap, the two fields would read "budgetfinance folder" and match.
  expect(
    filterBy(
      items,
      'budgetfinance',
      (item) => `fields:${item.id}`,
      (item) => item.fields,
    ),
  ).toEqual([])
})

test('folds an item once, until the cache is full', () => {
  let folded = 0
  const fields = () => {
    folded++
    return ['x']
  }
  prepared('full:0', fields)
  prepared('full:0', fields)
  expect(folded).toBe(1)
  // Together with "full:0" that makes 60,001 keys, enough to push out the first.
  for (let item = 1; item <= 60_000; item++) prepared(`full:${item}`, fields)
  folded = 0
  prepared('full:0', fields)
  expect(folded).toBe(1)
})

const far = 'lorem ipsum '.repeat(20)

test('shows a far match with a few words before it', () => {
  const line = snippetAround(`${far}the budget ${far}`, ['budget'])
  expect(line).toMatch(/^…(ipsum|lorem) .*the budget lorem .*…$/)
  expect(line.length).toBeLessThanOrEqual(122)

  // The match ends at offset 110, so the text comes back uncut, all 350 characters of it.
  const near = `${'a'.repeat(104)}budget${far}`
  expect(snippetAround(near, ['budget'])).toBe(near)
  expect(snippetAround(`${'a'.repeat(114)}budget`, ['budget'])).toHaveLength(120)
  // A match longer than the window begins it.
  for (const term of ['aa', 'a'.repeat(200)])
    expect(snippetAround(`${far}${'a'.repeat(300)}`, [term])).toBe(`…${'a'.repeat(120)}…`)
})

test('never cuts an emoji in two', () => {
  // An emoji takes two UTF-16 units, so shifting by one moves every pair between even and odd
  // offsets, where a cut could split it.
  for (let shift = 0; shift < 3; shift++) {
    const line = snippetAround(`${'a'.repeat(shift)}${'😀'.repeat(100)}budget${'😀'.repeat(100)}`, ['budget'])
    // `encodeURIComponent` throws on half a surrogate pair.
    expect(() => encodeURIComponent(line)).not.toThrow()
  }
})

test('quotes the first text that holds a word of the query, on one line', () => {
  // One word is enough here: "sales" is nowhere in the text, whereas `filterBy` needs every word.
  expect(matchLine([null, 'Nothing', ' The\n\n budget  is done '], 'budget sales')).toBe('The budget is done')
  expect(matchLine(['Nothing'], 'budget')).toBeNull()
  expect(matchLine(['Nothing'], ' ')).toBeNull()
})
