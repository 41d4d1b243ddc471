/*
 * Runs the paged list against made-up fetchers under fake timers, so that minutes of waiting pass
 * at once. One test plays random calls and changes to a small store, lets everything settle and
 * compares the list with the store. The other notes the time of every fetch and checks the gaps
 * between them. Both look at the list only through its `state`.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { randomRuns } from '../../../scripts/random-runs'
import { type Page, PagedList } from './paged-list'

type Row = { id: string; at: number }

const listOver = (fetch: (cursor: string | null) => Promise<Page<Row>>) =>
  new PagedList<Row>({ fetch, keyOf: (row) => row.id })

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('whatever comes, goes and moves, the list shows what the store holds, as far as it had', async () => {
  await randomRuns(300, async (chance) => {
    const roll = (below: number) => chance.between(0, below)
    let stored = Array.from({ length: roll(40) }, (_, at): Row => ({ id: `r${at}`, at }))
    const newestFirst = () => [...stored].sort((a, b) => b.at - a.at || a.id.localeCompare(b.id))
    const list = listOver(async (cursor) => {
      await new Promise((done) => setTimeout(done, roll(400)))
      if (roll(8) === 0) throw new Error('busy')
      const rows = newestFirst().filter(({ at }) => cursor === null || at < Number(cursor))
      const items = rows.slice(0, 5)
      // A pause on either side of reading the store lets it change before the read and again
      // before the answer arrives, so an answer may already be old when the list gets it.
      await new Promise((done) => setTimeout(done, roll(400)))
      return { items, nextCursor: rows.length > 5 ? String(items.at(-1)!.at) : null }
    })
    list.start()
    let added = 0
    // The growing fraction is there to keep rows from sharing an `at`. The cursor is the last
    // row's `at` and the next page takes only smaller ones, so of two equal rows split by a page's
    // end the second would be skipped.
    const somewhere = () => roll(40) + ++added / 1000
    const events = [
      () => list.more(),
      () => list.more(),
      () => list.start(),
      () => stored.push({ id: `new${added}`, at: somewhere() }),
      () => {
        stored = stored.filter(() => roll(6) > 0)
      },
      () => {
        stored = stored.map((row) => (roll(6) ? row : { ...row, at: somewhere() }))
      },
    ]
    for (let event = 0; event < 30; event++) {
      const which = roll(events.length)
      events[which]!()
      // Events 0 to 2 are calls to the list itself. The others change the store, which the list
      // learns of only by being told.
      if (which > 2) list.refresh()
      await vi.advanceTimersByTimeAsync(roll(600))
      const ids = list.state.items?.map(({ id }) => id) ?? []
      expect(new Set(ids).size, 'twice').toBe(ids.length)
    }
    const had = list.state.items?.length ?? 0
    await vi.advanceTimersByTimeAsync(300_000)
    const { items, hasMore } = list.state
    expect(items).toEqual(newestFirst().slice(0, items!.length))
    // The list may not shrink below what it had, unless the store did: with 12 rows shown before
    // and 9 stored now, 9 are enough.
    expect(items!.length).toBeGreaterThanOrEqual(Math.min(had, stored.length))
    expect(hasMore).toBe(items!.length < stored.length)
    list.stop()
  })
})

test('failures are tried again after growing waits, an answer resets the wait', async () => {
  const asked: number[] = []
  const list = listOver(async () => {
    asked.push(Date.now())
    // Only the tenth fetch succeeds. The nine waits before it add up to 121.5 seconds, well within
    // the time the test lets pass.
    if (asked.length !== 10) throw new Error('offline')
    return { items: [], nextCursor: null }
  })
  const waits = () => asked.slice(1).map((at, index) => at - asked[index]!)
  list.start()
  await vi.advanceTimersByTimeAsync(1000)
  // The fetches at 0 and 500 ms have failed by now and the third is due at 1500, so the list is
  // failing without loading.
  expect(list.state).toMatchObject({ failing: true, loading: false, items: null })
  await vi.advanceTimersByTimeAsync(300_000)
  expect(waits()).toEqual([500, 1000, 2000, 4000, 8000, 16_000, 30_000, 30_000, 30_000])
  expect(list.state).toMatchObject({ failing: false, loading: false, hasMore: false })

  list.refresh()
  await vi.advanceTimersByTimeAsync(1000)
  // The refresh fetches after 250 ms and fails, and the retry follows at 750. That gap is 500
  // again, not 30,000, because the tenth answer reset the wait.
  expect(waits().at(-1)).toBe(500)
  list.stop()
})
