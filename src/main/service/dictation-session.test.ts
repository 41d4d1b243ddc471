/*
 * Drives DictationSessionClient against a fake service and real files in a temporary directory, on
 * a clock that moves only when a test moves it. TestApi writes down each start, put, finish and
 * cancel, throws the failure queued for it, if there is one, and otherwise hands over to the fake.
 * Tests queue failures, add segments, let time run with `pass`, `until` or `run`, then compare the
 * calls, the result and the files left. The set of open sessions in the client's module outlives a
 * single test, so some expectations allow for sessions left by earlier ones.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { CreateDictationSession } from '@ravvel/contract/segments'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { DictationSessionClient, pendingSessions, type SessionDeps } from './dictation-session'
import { ServiceFailed } from './failure'
import { FakeSessionApi } from './fakes'

const meta = { audio: { format: 'wav', sampleRateHz: 16_000 } } as const

/** Fails the next calls of a kind as told, and keeps the order of all calls. */
class TestApi extends FakeSessionApi {
  readonly calls: string[] = []
  /**
   * Matched by the exact label that `note` gets, so 'put 0' leaves 'put 1' alone. Each entry fails
   * one call and is then used up.
   */
  failures: Array<[call: string, status: number, reason?: string]> = []

  private note(call: string): void {
    this.calls.push(call)
    const next = this.failures.findIndex(([name]) => name === call)
    if (next < 0) return
    const [, status, reason] = this.failures.splice(next, 1)[0]!
    // Status 0 stands for no status at all, which the client takes for a lost connection; the
    // message still reads 'HTTP 0'.
    throw new ServiceFailed('service', `HTTP ${status}`, status || undefined, reason)
  }

  override async start(start: CreateDictationSession) {
    // Noted before the fake is asked, so a call that fails is on record but changes nothing in the
    // fake.
    this.note('start')
    return super.start(start)
  }

  override async putSegment(sessionId: string, index: number, path: string) {
    this.note(`put ${index}`)
    return super.putSegment(sessionId, index, path)
  }

  override async finish(...[id, segments, onEvent, signal, riding]: Parameters<FakeSessionApi['finish']>) {
    // The label tells whether a segment rides along: the client drops it after a failed finish, so
    // the second try is 'finish 2' and no longer 'finish 2 with 1'.
    this.note(riding ? `finish ${segments} with ${riding.index}` : `finish ${segments}`)
    return super.finish(id, segments, onEvent, signal, riding)
  }

  override async cancel(sessionId: string) {
    this.note('cancel')
    return super.cancel(sessionId)
  }
}

let dir: string
let api: TestApi
let deps: SessionDeps
const log: string[] = []

beforeEach(() => {
  // `setImmediate` has to stay real, since `pass` waits on it for file reads.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  dir = mkdtempSync(join(tmpdir(), 'ravvel-segments-'))
  api = new TestApi(0)
  log.length = 0
  // Built anew for each test, because some tests change `personId` or set `onLimited` on it.
  deps = { api: () => api, dir, log: (line) => log.push(line), meta: async () => meta, personId: 'maya' }
})

afterEach(() => {
  vi.useRealTimers()
  rmSync(dir, { recursive: true })
})

let sessions = 0
const begin = () => new DictationSessionClient(deps, `d${++sessions}`, crypto.randomUUID())

function segment(index: number, final = false) {
  const path = join(dir, `seg${index}.wav`)
  writeFileSync(path, 'sound')
  return { index, path, seconds: 7, final }
}

/** Lets the clock run until something has come true. */
async function until(isTrue: () => boolean): Promise<void> {
  while (!isTrue()) await pass(20)
}

async function run<T>(work: Promise<T>): Promise<T> {
  let isDone = false
  const done = () => {
    isDone = true
  }
  // A rejection ends the loop too, and counts as handled while the clock still runs; returning
  // `work` then passes it on to the caller.
  work.then(done, done)
  await until(() => isDone)
  return work
}

/** The clock stands while a file is read: on a busy machine, every wait would be over before. */
async function pass(ms: number): Promise<void> {
  await vi.advanceTimersByTimeAsync(ms)
  do await new Promise((resolve) => setImmediate(resolve))
  while (process.getActiveResourcesInfo().some((name) => name.startsWith('FSReq')))
}

const journalOf = (client: DictationSessionClient) =>
  JSON.parse(readFileSync(join(dir, `${client.id}.session.json`), 'utf8'))

it('sends segments while the person speaks, and the last one with the finish', async () => {
  const client = begin()
  // The second 0 is ignored by `add`, so three calls give two uploads, in order of arrival and not
  // of index.
  for (const index of [1, 0, 0]) client.add(segment(index))
  await until(() => client.confirmedPrefix === 2)
  client.add(segment(2, true))
  expect(journalOf(client)).toMatchObject({
    personId: 'maya',
    segments: [{ index: 1 }, {}, {}],
  })
  const result = await run(client.finish(3, () => {}))
  expect(result.formatted).toBe(
    'This is sentence 1 of the dictation. This is sentence 2 of the dictation. This is sentence 3 of the dictation.',
  )
  expect(api.calls).toEqual(['start', 'put 1', 'put 0', 'finish 3 with 2'])
  // `finish` answers without waiting for its files to be removed, so the directory empties a
  // little later.
  await until(() => readdirSync(dir).length === 0)
})

// The outage costs waits of 500, 1000 and 2000 ms before the fourth put succeeds. Where the finish
// itself fails, the riding segment is uploaded on its own before the next finish. The look-up in
// between isn't in the lists, as TestApi doesn't note it.
it.each<[string, TestApi['failures'], string[]]>([
  [
    'tries again after an outage',
    [
      ['put 0', 503],
      ['put 0', 0],
      ['put 0', 429],
    ],
    ['start', 'put 0', 'put 0', 'put 0', 'put 0', 'finish 2 with 1'],
  ],
  ['opens a lost session anew', [['put 0', 404]], ['start', 'put 0', 'start', 'put 0', 'finish 2 with 1']],
  [
    'asks again for an answer that was cut off',
    [['finish 2 with 1', 0]],
    ['start', 'put 0', 'finish 2 with 1', 'put 1', 'finish 2'],
  ],
  [
    'waits for segments that are still missing',
    [
      ['finish 2 with 1', 409, 'segments_missing'],
      ['finish 2', 409, 'segments_missing'],
    ],
    ['start', 'put 0', 'finish 2 with 1', 'put 1', 'finish 2', 'finish 2'],
  ],
])('%s', async (_, failures, calls) => {
  api.failures = failures
  const client = begin()
  client.add(segment(0))
  await until(() => client.confirmedPrefix === 1)
  client.add(segment(1, true))
  expect((await run(client.finish(2, () => {}))).segments).toBe(2)
  expect(api.calls).toEqual(calls)
})

it.each<[string, TestApi['failures'], object]>([
  [
    'a silent segment is refused for good',
    [['put 0', 422, 'no_speech']],
    { failure: 'service', message: 'segment 0 was refused: HTTP 422' },
  ],
  [
    'the service refuses to open a session',
    [['start', 403]],
    { failure: 'offline', message: 'the session did not open: HTTP 403' },
  ],
  ['the finish is refused', [['finish 2', 410]], { status: 410 }],
  [
    'an answer is cut off twice',
    [
      ['finish 2', 0],
      ['finish 2', 0],
    ],
    { message: 'HTTP 0' },
  ],
])('fails when %s', async (_, failures, failure) => {
  api.failures = failures
  const client = begin()
  for (const index of [0, 1]) client.add(segment(index))
  // Gives both uploads time to be confirmed. Otherwise segment 1 would ride with the finish, and
  // the failures queued for 'finish 2' would not match.
  await pass(100)
  await expect(run(client.finish(2, () => {}))).rejects.toMatchObject(failure)
})

it('gives up on a service that can not be reached after 15.5 seconds', async () => {
  api.down = true
  const client = begin()
  const isOpen = client.open()
  // Attempts fail at 0, 500, 1500, 3500, 7500 and 15,500 ms. At 15,400 five have failed and the
  // last wait of 8000 is still running; the sixth failure finds no wait left and gives up.
  await pass(15_400)
  expect(client).toMatchObject({ failure: null, openFailures: 5 })
  await pass(100)
  expect(await isOpen).toBe(false)
  expect(client).toMatchObject({ isOpen: false, openFailures: 6 })
})

it('closes a session that an earlier dictation left open', async () => {
  const earlier = begin()
  await earlier.open()
  // The service may not have heard of it.
  await earlier.cancel()
  api.calls.length = 0
  api.failures = [['start', 409, 'session_open']]
  expect(await begin().open()).toBe(true)
  // Only the first two calls and the last are fixed: failed finishes in earlier tests may have
  // left more sessions to cancel in between.
  expect(api.calls.slice(0, 2)).toEqual(['start', 'cancel'])
  expect(api.calls.at(-1)).toBe('start')
})

it('finishes with what the service took without a gap when the session is full', async () => {
  const onLimited = vi.fn()
  deps.onLimited = onLimited
  api.limitAfter = 2
  const client = begin()
  // With 0 and 2 taken and 1 refused, the confirmed run from the start is just segment 0, so the
  // finish covers one segment although two arrived.
  for (const index of [0, 2]) client.add(segment(index))
  await until(() => client.received.length === 2)
  client.add(segment(1))
  await until(() => client.limited !== null)
  client.add(segment(3, true))
  expect((await run(client.finish(4, () => {}))).segments).toBe(1)
  expect(onLimited.mock.calls).toEqual([['session_limit']])
})

it('finishes the part that arrived when the rest takes another way', async () => {
  api.failFrom = 2
  const client = begin()
  for (const index of [0, 1, 2]) client.add(segment(index))
  await until(() => client.confirmedPrefix === 2)
  const confirmed = await run(client.finishConfirmed(() => {}))
  expect(confirmed).toMatchObject({ segments: 2, result: { segments: 2 } })
})

it('sends and opens nothing after a cancel, and keeps the recording for another route after a release', async () => {
  const cancelled = begin()
  cancelled.add(segment(0))
  await until(() => cancelled.confirmedPrefix === 1)
  await cancelled.cancel()
  cancelled.add(segment(1, true))
  // Longer than all the opening waits together, so a late retry would show up in the calls.
  await pass(20_000)
  expect(api.calls).toEqual(['start', 'put 0', 'cancel'])
  expect(existsSync(join(dir, 'seg0.wav'))).toBe(false)

  const released = begin()
  released.add(segment(2))
  await released.release()
  // seg1.wav was added after the cancel, so it never entered that journal and wasn't removed with
  // it. The release deletes its own journal but leaves seg2.wav.
  expect(readdirSync(dir)).toEqual(['seg1.wav', 'seg2.wav'])
})

it('finds what earlier runs left of the same person', async () => {
  const left = begin()
  left.add(segment(0))
  await until(() => left.confirmedPrefix === 1)
  // A session without segments: its journal is deleted when `pendingSessions` comes across it.
  begin()
  deps.personId = 'jonas'
  begin().add(segment(1))
  deps.personId = 'maya'
  writeFileSync(join(dir, 'broken.session.json'), '{')

  // The rejecting `meta` proves that a loaded session opens with the metadata from its journal and
  // doesn't ask for new ones.
  const pending = pendingSessions(
    { ...deps, meta: () => Promise.reject(new Error('no start')) },
    readdirSync(dir),
  )
  expect(pending.map(({ id }) => id)).toEqual([left.id])
  expect((await run(pending[0]!.finish(pending[0]!.segmentCount, () => {}))).segments).toBe(1)
  // The two that remain are the journal of the other person and the broken one, which are passed
  // over but not deleted.
  await until(() => readdirSync(dir).filter((name) => name.endsWith('.json')).length === 2)
})
