import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { type Page, PagedList } from './paged-list'

type Row = { id: string; at: number }
type Answer = { cursor: string | null; ok: (page: Page<Row>) => void; fail: () => void }

let asked: Answer[]
let list: PagedList<Row>

const rows = (...times: number[]): Row[] => times.map((at) => ({ id: `r${at}`, at }))
const shown = () => list.state.items?.map((it) => it.at)
const settle = () => vi.advanceTimersByTimeAsync(0)
async function answer(times: number[], nextCursor: string | null) {
  asked.pop()!.ok({ items: rows(...times), nextCursor })
  await settle()
}

beforeEach(() => {
  vi.useFakeTimers()
  asked = []
  list = new PagedList<Row>({
    fetch: (cursor) =>
      new Promise((ok, fail) => asked.push({ cursor, ok, fail: () => fail(new Error('offline')) })),
    order: (a, b) => b.at - a.at,
    keyOf: (row) => row.id,
  })
  list.start()
})
afterEach(() => list.stop())

test('a refreshed first page keeps what was loaded after it, once', async () => {
  await answer([9, 8, 7], 'a')
  list.more()
  expect(asked[0]!.cursor).toBe('a')
  await answer([7, 6, 5], 'b')
  expect(shown()).toEqual([9, 8, 7, 6, 5])

  list.refresh()
  list.refresh()
  await vi.advanceTimersByTimeAsync(250)
  expect(asked).toHaveLength(1)
  await answer([10, 9, 8], 'x')
  expect(shown()).toEqual([10, 9, 8, 7, 6, 5])

  list.more()
  expect(asked[0]!.cursor).toBe('b')
})

test('a row deleted elsewhere, last on its page, leaves no gap and no ghost', async () => {
  await answer([9, 8, 7], 'a')
  list.more()
  await answer([6, 5], null)
  list.refresh()
  await vi.advanceTimersByTimeAsync(250)
  await answer([9, 8, 6.5], 'a2')
  expect(shown()).toEqual([9, 8, 6.5, 6, 5])
  expect(list.state.hasMore).toBe(false)
})

test('failures are tried again after growing waits, an answer resets the wait', async () => {
  const waits: number[] = []
  for (let round = 0; round < 9; round++) {
    asked.pop()!.fail()
    await settle()
    expect(list.state.failing).toBe(true)
    const start = Date.now()
    while (!asked.length) await vi.advanceTimersToNextTimerAsync()
    waits.push(Date.now() - start)
  }
  expect(waits).toEqual([500, 1000, 2000, 4000, 8000, 16_000, 30_000, 30_000, 30_000])
  await answer([1], null)
  expect(list.state).toMatchObject({ failing: false, loading: false, hasMore: false })
})

test('an answer to a load from before a new start never shows', async () => {
  const late = asked.pop()!
  list.start()
  await answer([2], null)
  late.ok({ items: rows(1), nextCursor: null })
  await settle()
  expect(shown()).toEqual([2])
})

test('a first page that couldn’t be read again comes before any further one', async () => {
  await answer([9, 8, 7], 'a')
  list.refresh()
  await vi.advanceTimersByTimeAsync(250)
  asked.pop()!.fail()
  await settle()
  list.more()
  expect(asked[0]!.cursor).toBe(null)
  await answer([10, 9, 8], 'b')
  list.more()
  expect(asked[0]!.cursor).toBe('a')
})
