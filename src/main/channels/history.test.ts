/*
 * Checks the history answers against a fake store: counting matches over several pages, and
 * cleaning a request from a page. The fake takes a list of page sizes, uses the index as cursor
 * and records what it is asked.
 */
import { expect, it, vi } from 'vitest'
import type { HistoryPageRequest } from '../../shared/records/history'
import type { Asker } from './answer'
import { type HistoryChannelDeps, historyAnswers } from './history'

vi.mock('electron', () => ({}))

const nobody = {} as Asker

function answersOver(pages: number[]) {
  const asked: HistoryPageRequest[] = []
  const page = async (request: HistoryPageRequest) => {
    asked.push(request)
    const at = Number(request.cursor ?? 0)
    const nextCursor = at + 1 < pages.length ? String(at + 1) : null
    return { items: new Array(pages[at]!).fill({}), nextCursor }
  }
  const answers = historyAnswers({ store: { page } } as unknown as HistoryChannelDeps)
  return { ...answers, asked }
}

it('counts matches page by page, until a newer count begins', async () => {
  const { historySearchCount: count } = answersOver([200, 200, 7])
  expect(await count(nobody, ' tea ')).toBe(407)
  expect(await count(nobody, '  ')).toBeNull()
  // Both begin before either has a page. The second raises the shared counter, so the first finds
  // itself outdated after one page.
  const [older, newer] = await Promise.all([count(nobody, 'te'), count(nobody, 'tea')])
  expect([older, newer]).toEqual([null, 407])
})

it('takes nothing from a page as it comes', async () => {
  const { historyPage, asked } = answersOver([1])
  // The string limit becomes 50, the numeric cursor is dropped and the query is cut.
  await historyPage(nobody, { limit: '9', query: 'x'.repeat(600), cursor: 5 } as never)
  expect(asked).toEqual([{ limit: 50, query: 'x'.repeat(500) }])
})
