/*
 * Runs a worker against a faked fork and a fake clock, counting the forks to tell whether its
 * process was kept or begun anew.
 */
import { fork } from 'node:child_process'
import { EventEmitter } from 'node:events'
import { afterEach, expect, it, vi } from 'vitest'
import { Refusal } from './refusal'
import { SELDOM, Worker } from './worker'

/** Answers each order with itself. */
class Process extends EventEmitter {
  send = (order: object) => void queueMicrotask(() => this.emit('message', { done: order }))
  kill = () => this.emit('exit')
}
vi.mock('node:child_process', () => ({ fork: vi.fn(() => new Process()) }))
afterEach(() => void vi.useRealTimers())

it('a model that is seldom needed leaves the memory ten minutes after its last work, and comes back', async () => {
  vi.useFakeTimers()
  const worker = new Worker('--work', () => new Refusal('provider_error', 'it ended'), SELDOM)
  const startsAfter = async (minutes: number) => {
    vi.advanceTimersByTime(minutes * 60_000)
    await worker.ask({})
    return vi.mocked(fork).mock.calls.length
  }
  // Each answer starts the ten minutes again, so two waits of 9 keep the first process; a wait of
  // 10 fires the timer before the order goes out, which forks the second.
  expect([await startsAfter(0), await startsAfter(9), await startsAfter(9), await startsAfter(10)]).toEqual([
    1, 1, 1, 2,
  ])
})
