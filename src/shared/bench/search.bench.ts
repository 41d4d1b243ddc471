/*
 * Measures how long `filterBy` takes over generated titles and sets it beside MiniSearch and a
 * plain substring scan. `run` builds the titles and the three search functions first, outside the
 * timed work. It then takes one cold time, two warm ones repeated through `usually`, and a
 * comparison for each pair in `NARROWED`. Each result becomes a figure in milliseconds, and only
 * the narrowing figures carry a target that can fail.
 */
import MiniSearch from 'minisearch'
import { type Figure, median } from '../../../tests/bench/figure'
import { filterBy } from '../search'

const ROUNDS = 51

const WORDS = (
  'budget budgets review weekly design launch planning team quarterly sales customer interview roadmap café ' +
  'Straße notes call with and for the project hiring product marketing summary draft update sync report'
).split(' ')

/** Each narrows a query that leaves 5,000 titles or fewer: by a letter, a digit, or a word. */
const NARROWED = [
  ['launch 7', 'launch 72'],
  ['42', '427'],
  ['budget sales', 'budget sales report'],
  ['roadmap caf', 'roadmap café'],
] as const

/** Searches 50,000 titles as a person types, beside a search library and a plain scan. */
export async function run(): Promise<Figure[]> {
  const titles = makeTitles(50_000)
  const ours = (query: string) =>
    filterBy(
      titles,
      query,
      (item) => `bench:${item.id}`,
      (item) => [item.title],
    )
  const index = new MiniSearch({ fields: ['title'] })
  index.addAll(titles)
  const library = (query: string) => index.search(query, { prefix: true, combineWith: 'AND' })
  const plain = (query: string) => {
    const text = query.toLowerCase()
    return titles.filter((item) => item.title.toLowerCase().includes(text))
  }

  // Has to stay the first call of `ours`: after any other query this would no longer time a first
  // search.
  const first = clock(() => ours('budget'))
  const results = [
    { name: 'search 50,000 titles for the first time', value: first, unit: 'ms' },
    {
      name: 'search them all again',
      value: usually(
        () => ours('weekly'),
        () => ours('hiring'),
      ),
      unit: 'ms',
    },
  ]
  return results.concat(
    NARROWED.flatMap(([before, query]) => {
      const left = ours(before).length
      if (left > 5000) throw new Error(`"${before}" leaves ${left} titles`)
      // Runs the wider query again, untimed, before each round, so that every timed search narrows
      // from `before` instead of repeating the query of the last round.
      const value = usually(
        () => ours(query),
        () => ours(before),
      )
      const others = { minisearch: usually(() => library(query)), 'plain scan': usually(() => plain(query)) }
      // The bar is the quicker rival: with 4 ms and 9 ms, `ours` must take less than 4 ms, and a
      // tie fails.
      const fastest = Math.min(...Object.values(others))
      return [
        {
          name: `narrow "${before}" (${left} titles) to "${query}"`,
          value,
          unit: 'ms',
          target: `faster than minisearch and a plain scan (${fastest.toFixed(2)} ms)`,
          ok: value < fastest,
        },
        ...Object.entries(others).map(([name, time]) => ({
          name: `  ${name} for "${query}"`,
          value: time,
          unit: 'ms',
        })),
      ]
    }),
  )
}

/** Titles of three to seven words and a number, the same in every run. */
function makeTitles(amount: number): { id: number; title: string }[] {
  let seed = 1
  const below = (limit: number) => {
    // The product stays below 2^53, so the arithmetic is exact and the sequence is the same
    // everywhere. The first seed is 48271, and 48271 % 5 is 1, so the first title gets 3 + 1 = 4
    // words. Adding or reordering a draw changes the titles after it.
    seed = (seed * 48_271) % 2_147_483_647
    return seed % limit
  }
  return Array.from({ length: amount }, (_, id) => {
    const words = Array.from({ length: 3 + below(5) }, () => WORDS[below(WORDS.length)])
    return { id, title: `${words.join(' ')} ${id}` }
  })
}

function clock(work: () => unknown): number {
  const start = performance.now()
  work()
  return performance.now() - start
}

/** How long it takes, most of the time; what prepares each round doesn't count. */
function usually(work: () => unknown, prepare?: () => unknown): number {
  return median(
    Array.from({ length: ROUNDS }, () => {
      prepare?.()
      return clock(work)
    }),
  )
}
