/*
 * Checks how `LiveValue` orders reads, pushes and changes when answers come late, fail or are no
 * longer wanted. `world` starts a live value at once, so its first read is already out when a test
 * begins; `answer` and `fail` then settle the newest read.
 */
import { expect, test, vi } from 'vitest'
import { LiveValue } from './live'

/** A main process whose answers come when the test says so. */
function world(gatherMs = 0) {
  const reads: Array<{ resolve: (value: string) => void; reject: (error: Error) => void }> = []
  let push = (_: string) => {}
  let change = () => {}
  const live = new LiveValue<string>(
    () => new Promise((resolve, reject) => reads.push({ resolve, reject })),
    {
      pushes: (take) => {
        push = take
        return () => {}
      },
      changes: [
        (again) => {
          change = again
          return () => {}
        },
      ],
      gatherMs,
    },
  )
  const end = live.start()
  // Promise callbacks all run before `setImmediate` does, so `load` has dealt with the answer by
  // then.
  const settle = () => new Promise((resolve) => setImmediate(resolve))
  return {
    live,
    reads,
    end,
    push: (value: string) => push(value),
    change: () => change(),
    answer: (value: string) => {
      reads.at(-1)!.resolve(value)
      return settle()
    },
    fail: () => {
      reads.at(-1)!.reject(new Error('no answer'))
      return settle()
    },
  }
}

test('a value that was pushed during a read is not undone by its answer', async () => {
  const { live, push, answer } = world()
  push('new')
  await answer('old')
  expect(live.state.value).toBe('new')
})

test('many changes during a read cost one more, and the first answer shows meanwhile', async () => {
  const { live, reads, change, answer } = world()
  for (let count = 0; count < 9; count++) change()
  // The nine changes only marked the read as stale; its answer sets off the second one.
  await answer('first')
  expect(live.state.value).toBe('first')
  expect(reads).toHaveLength(2)
  await answer('second')
  expect(live.state.value).toBe('second')
  expect(reads).toHaveLength(2)
})

test('a failure keeps the last value, and goes as soon as it is read again', async () => {
  const { live, change, answer, fail } = world()
  await answer('first')
  change()
  await fail()
  expect(live.state).toMatchObject({ value: 'first', error: { message: 'no answer' } })
  // The error goes as the read begins; nothing has answered yet.
  live.again()
  expect(live.state.error).toBeNull()
})

test('what is left hears nothing more, and starts afresh when it is shown again', async () => {
  const { live, reads, end, answer } = world()
  end()
  // Ending left no read out, so this answer finds its number outdated and is dropped.
  await answer('late')
  expect(live.state.value).toBeNull()
  live.start()
  expect(reads).toHaveLength(2)
  await answer('now')
  expect(live.state.value).toBe('now')
})

test('changes are gathered from the first of them on', async () => {
  // `setImmediate` stays real, or `answer` would never settle.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const { reads, change, answer } = world(250)
  await answer('first')
  // Changes come at 0, 60, 120, 180 and 240 ms, and the timer of the first fires at 250, within
  // the last step. If each change restarted it, no second read would be out at 300.
  for (let wait = 0; wait < 5; wait++) {
    change()
    vi.advanceTimersByTime(60)
  }
  expect(reads).toHaveLength(2)
  vi.useRealTimers()
})
