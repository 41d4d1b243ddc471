/*
 * Drives `SyncManager` with a fake client and a clock that the tests move by hand, and checks what
 * it tells and how often. Callbacks such as `log` and `onChanges` write into the shared `events`
 * list, so one comparison covers order and repeats alike. `poll` sets `status` and `now` and then
 * calls `tick` itself, while the tests about waiting use fake timers. Setup builds everything anew
 * before each test.
 */
import type { CoreHandle, SyncClientHandle, SyncStatus } from '@ravvel/contract/core-module'
import { beforeEach, expect, test, vi } from 'vitest'
import { SyncManager, type SyncManagerDeps } from './sync'

const SESSION = { accessToken: 't', personId: 'p', workspaceId: 'w' }

let status: SyncStatus
let client: { [K in keyof SyncClientHandle]: ReturnType<typeof vi.fn> }
let events: string[]
let now: number
let manager: SyncManager

beforeEach(() => {
  status = { changes: 0, pending: 0, state: 'idle' }
  events = []
  now = 0
  client = {
    start: vi.fn(),
    stop: vi.fn(),
    status: vi.fn(() => status),
    requestSync: vi.fn(),
    syncNow: vi.fn(async () => {}),
    setAccessToken: vi.fn(),
  }
  // With a `pollMs` of 1e9 the manager's own timer doesn't fire during a test, so looks happen
  // only where a test causes them.
  manager = new SyncManager({
    create: () => client as unknown as SyncClientHandle,
    baseUrl: () => 'https://example.com',
    log: (line) => events.push(line),
    pollMs: 1e9,
    now: () => now,
    onChanges: () => events.push('changes'),
    onSynced: () => events.push('synced'),
    refreshToken: async () => `token at ${now}`,
    onFailing: (failing) => events.push(`failing ${failing}`),
    fairUseSentence: (error, at) => `${error} at ${at}`,
    onFairUse: (notice) => events.push(`fair use: ${notice}`),
  })
  manager.start({} as CoreHandle, SESSION)
  // Drops the "sync started" line, so that tests compare only what they cause.
  events = []
})

/** Polls once, with the client in this state. */
function poll(next: Partial<SyncStatus>, at = now) {
  now = at
  // The error must be given again at each poll, but the state stays: `poll({}, 119_999)` is still
  // in `error`.
  status = { ...status, error: undefined, ...next }
  manager.tick()
}

test('changes, finished syncs and a minute of failing are told once', () => {
  poll({ changes: 3, lastSyncedAt: 5 })
  poll({})
  poll({ state: 'offline' }, 1000)
  // One look that isn't failing starts the minute again: it counts from 60,000, so 119,999 is 1 ms
  // short and 120,000 is enough.
  poll({ state: 'syncing' }, 50_000)
  poll({ state: 'error' }, 60_000)
  poll({}, 119_999)
  expect(events).toEqual(['changes', 'synced'])
  poll({}, 120_000)
  poll({}, 130_000)
  poll({ state: 'idle' })
  expect(events.slice(2)).toEqual(['failing true', 'failing false'])
})

test('a client that tells its news is asked only then, and on while it fails', async () => {
  vi.useFakeTimers()
  try {
    let tell = () => {}
    const onNews = (listener: () => void) => {
      tell = listener
    }
    const telling = { ...client, onNews }
    const deps = { ...(manager as unknown as { deps: SyncManagerDeps }).deps, pollMs: 1000 }
    const own = new SyncManager({ ...deps, create: () => telling as unknown as SyncClientHandle })
    own.start({} as CoreHandle, SESSION)
    client.status.mockClear()
    const looksAfter = async (ms: number) => {
      await vi.advanceTimersByTimeAsync(ms)
      const { length } = client.status.mock.calls
      client.status.mockClear()
      return length
    }
    expect(await looksAfter(60_000)).toBe(0)
    // Nine calls make one look, since `lookSoon` keeps a timer that is already set.
    for (let row = 0; row < 9; row++) tell()
    expect([await looksAfter(0), await looksAfter(60_000)]).toEqual([1, 0])
    status = { ...status, state: 'offline' }
    tell()
    // Looks at 0, 1000, 2000, 3000 and 4000 ms make five; the timer set by the last one gives the
    // single look after recovery.
    expect(await looksAfter(4000)).toBe(5)
    status = { ...status, state: 'idle' }
    expect([await looksAfter(1000), await looksAfter(60_000)]).toEqual([1, 0])
    own.stopNow()
  } finally {
    vi.useRealTimers()
  }
})

test('the notice of the daily limit keeps its time, and goes when sync stops', () => {
  poll({ state: 'error', error: 'storage_limit, retry-after=3600' }, 1000)
  poll({ error: 'storage_limit, retry-after=3600' }, 2000)
  expect(events).toEqual(['fair use: storage_limit, retry-after=3600 at 1000'])
  manager.stopNow()
  expect(events.slice(1)).toEqual(['sync stopped', 'fair use: null'])
})

test('a refused token is renewed at growing gaps, and only for the client that asked', async () => {
  const renewals: number[] = []
  client.setAccessToken.mockImplementation(() => renewals.push(now))
  for (let at = 0; at <= 60_000; at += 1000) {
    poll({ state: 'error', error: 'unauthorized' }, at)
    // Lets the renewal reach `setAccessToken` before the clock moves on, as the mock records `now`
    // at that moment.
    await Promise.resolve()
    await Promise.resolve()
  }
  // The gaps double from 2000 to 32,000 ms, so the sixth renewal would be due at 62,000, after the
  // loop ends.
  expect(renewals).toEqual([0, 2000, 6000, 14_000, 30_000])

  // Resets the gap, so that the next refusal does ask for a token; it arrives after the stop and
  // must not be handed over.
  poll({ state: 'idle' })
  poll({ state: 'error', error: 'unauthorized' })
  manager.stopNow()
  await Promise.resolve()
  expect(renewals).toHaveLength(5)
})

test('a stop sends what waits, but not for longer than five seconds', async () => {
  vi.useFakeTimers()
  try {
    status.pending = 2
    client.syncNow.mockReturnValue(new Promise(() => {}))
    const stopped = manager.stop(true)
    await vi.advanceTimersByTimeAsync(4999)
    expect(manager.running).toBe(true)
    await vi.advanceTimersByTimeAsync(1)
    await stopped
    expect(events).toEqual(['sync now failed: timeout', 'sync stopped'])
    expect(await manager.syncNow()).toBe(false)
    expect(events).toHaveLength(2)
  } finally {
    vi.useRealTimers()
  }
})
