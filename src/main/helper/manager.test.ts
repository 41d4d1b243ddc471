import { fileURLToPath } from 'node:url'
import { afterEach, describe, expect, it, vi } from 'vitest'
import { type AnyCommand, HelperManager, type HelperOptions, type HelperRecord, parseLine } from './manager'
import { helperPermissionStatus, micFailure } from './microphone'

const script = fileURLToPath(new URL('./test-helper.mjs', import.meta.url))

/** The test's helper speaks the same protocol, but has commands of its own. */
interface Loose extends AnyCommand {
  start(): Promise<HelperRecord>
  on(event: string, listener: (record: HelperRecord) => void): () => void
}
type Tested = Loose & HelperManager

let helper: Tested
const log: string[] = []

function create(options: Partial<HelperOptions> = {}, ...flags: string[]): Tested {
  log.length = 0
  helper = new HelperManager({
    command: process.execPath,
    args: [script, ...flags],
    log: (line) => log.push(line),
    watchMs: 60_000,
    ...options,
  }) as Tested
  return helper
}

const next = (event: string) =>
  new Promise<HelperRecord>((resolve) => {
    const off = helper.on(event, (record) => {
      off()
      resolve(record)
    })
  })

const isAlive = (pid: unknown): boolean => {
  try {
    return process.kill(pid as number, 0)
  } catch {
    return false
  }
}

afterEach(async () => {
  vi.useRealTimers()
  await helper.stop()
})

describe('HelperManager', () => {
  it('pairs answers with their calls and passes everything else on', async () => {
    create()
    await expect(helper.call('echo')).rejects.toMatchObject({
      code: 'helperNotReady',
      message: 'the helper is stopped',
    })
    const ready = await helper.start()
    expect(await helper.start()).toBe(ready)

    const answers = [helper.call('echo', { text: 'é\n' }), helper.call('number'), helper.call('refuse')]
    expect(await Promise.allSettled(answers)).toMatchObject([
      { value: { event: 'echo', text: 'é\n' } },
      { value: { event: 'number', id: '2' } },
      { reason: { code: 'noDevice', message: 'no microphone', fields: { status: 'denied' } } },
    ])

    const problems: unknown[] = []
    helper.on('problem', ({ code, message }) => problems.push([code, message]))
    helper.on('gesture', () => {
      throw new Error('a broken listener')
    })
    const heard = next('gesture')
    const bad = `${'x'.repeat(250)}\n\n[]\n{"event":7}\n`
    const late = '{"event":"error","id":"99","code":"late","message":"too late"}\n'
    helper
      .call('write', { pieces: [`${bad}${late}{"event":"ges`, 'ture","kind":', '"tap"}\n'] })
      .catch(() => {})
    expect(await heard).toMatchObject({ kind: 'tap' })
    expect(problems).toEqual([
      ['badLine', 'x'.repeat(200)],
      ['badLine', '[]'],
      ['badLine', '{"event":7}'],
      ['late', 'too late'],
    ])
    expect(log).toContain('helper stderr: warming up')
    expect(log).toContain('helper listener for gesture threw: Error: a broken listener')
  })

  it('answers a watch by the id that it was asked for with, and reports the edit apart', async () => {
    await create().start()
    const edit = next('postPasteEdited')
    expect(await helper.call('watchPostPaste', { id: 'dictation-1' })).toMatchObject({
      event: 'watchPostPaste',
    })
    expect(await edit).toMatchObject({ id: 'dictation-1', current: 'edited' })
  })

  it('brings a helper that dies back after growing waits, and at once after a long life', async () => {
    create()
    const first = await helper.start()
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'Date'] })
    for (const [life, restartInMs] of [
      [10, 500],
      [10, 1000],
      [10, 2000],
      [10, 4000],
      [10, 10_000],
      [10, 10_000],
      [40_000, 500],
    ]) {
      vi.setSystemTime(Date.now() + life!)
      const exit = next('exit')
      const pending = helper.call('exit', { code: 3 })
      await expect(pending).rejects.toMatchObject({ code: 'helperExited', message: 'the helper exited' })
      expect(await exit).toMatchObject({ code: 3, signal: null, restartInMs })
      expect(helper.state).toBe('restarting')

      const ready = next('ready')
      vi.advanceTimersByTime(restartInMs! - 1)
      expect(vi.getTimerCount()).toBe(1)
      vi.advanceTimersByTime(1)
      expect(vi.getTimerCount()).toBe(0)
      expect((await ready).pid).not.toBe(first.pid)
    }
  })

  it('kills a helper that answers nothing any more, but not one that is only busy', async () => {
    const { pid } = await create({ pingTimeoutMs: 2000, backoffMs: [1] }).start()
    await expect(helper.call('silence', {}, 20)).rejects.toMatchObject({
      message: 'silence got no answer in 20 ms',
    })
    expect(await helper.call('echo')).toMatchObject({ event: 'echo' })

    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    const exit = next('exit')
    const call = expect(helper.call('goDeaf', {}, 2000)).rejects.toMatchObject({ code: 'timeout' })
    await vi.advanceTimersByTimeAsync(2000)
    await call
    await vi.advanceTimersByTimeAsync(1999)
    expect(isAlive(pid)).toBe(true)
    await vi.advanceTimersByTimeAsync(1)
    expect(await exit).toMatchObject({ signal: 'SIGKILL' })
    expect(log).toContain('the helper stopped answering; restarting it')
  })

  it.each([
    ['nobody asks it anything', false],
    ['nobody is there', true],
  ])('kills a helper that hangs while %s', async (_, isAway) => {
    await create({ watchMs: 10, pingTimeoutMs: 500, backoffMs: [1], isAway: () => isAway }).start()
    const exit = next('exit')
    helper.call('goDeaf').catch(() => {})
    expect(await exit).toMatchObject({ signal: 'SIGKILL' })
    await next('ready')
  })

  it.each([
    ['ends its input', [], null],
    ['kills it after two seconds when it stays', ['--stubborn'], 'SIGKILL'],
  ])('stops the helper for good: %s', async (_, flags, signal) => {
    const { pid } = await create({}, ...flags).start()
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    const exit = next('exit')
    const stopped = helper.stop()
    if (signal) vi.advanceTimersByTime(2000)
    await stopped
    expect(await exit).toMatchObject({ signal, restartInMs: null })
    expect([helper.state, isAlive(pid), vi.getTimerCount()]).toEqual(['stopped', false, 0])
  })

  it.each([
    ['is missing', '/nowhere/ravvel-helper'],
    ['can’t even be tried', `${script}/ravvel-helper`],
  ])('keeps trying a helper that %s, until it is stopped', async (_, command) => {
    create({ command, backoffMs: [60_000] })
    await expect(helper.start()).rejects.toMatchObject({ code: 'helperExited' })
    expect(helper.state).toBe('restarting')
    await helper.stop()
    expect(helper.state).toBe('stopped')
  })

  it('never runs two helpers', async () => {
    create({ backoffMs: [60_000] })
    const [one, two] = await Promise.all([helper.start(), helper.start()])
    expect(one.pid).toBe(two.pid)
    const exit = next('exit')
    helper.call('exit', { code: 0 }).catch(() => {})
    await exit

    // A start during the wait begins at once, and the wait's own start no longer comes.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    const { pid } = await helper.start()
    vi.advanceTimersByTime(60_000)
    expect(await helper.call('ping')).toBeTruthy()
    expect(isAlive(pid)).toBe(true)
  })
})

it('reads only objects with an event', () => {
  const lines = ['', ' ', 'null', '7', '{}', '{"event":"a","id":7}', ' {"event":"b","id":"x"} ']
  expect(lines.map(parseLine)).toEqual([
    null,
    null,
    null,
    null,
    null,
    { event: 'a', id: '7' },
    { event: 'b', id: 'x' },
  ])
})

it('tells why the microphone failed', () => {
  expect(micFailure('noDevice')).toBe('noMic')
  expect(micFailure('appUpdated', 'denied')).toBe('updating')
  expect(micFailure('diskFull')).toBe('diskFull')
  const cases = [
    [{ status: 'denied' }, '', 'micOff'],
    [{}, 'the microphone permission is notDetermined', 'micAsk'],
    [{}, 'refused', 'micOff'],
  ] as const
  for (const [fields, message, failure] of cases) {
    expect(micFailure('permissionDenied', helperPermissionStatus({ fields, message }))).toBe(failure)
  }
})
