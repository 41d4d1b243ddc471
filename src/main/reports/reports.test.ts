/*
 * Checks that texts lose personal details before they are sent, and that `ServiceReporter` neither
 * repeats itself nor drops a crash too early. The reporter works on a temporary folder and a fetch
 * that records requests and answers with the shared `status`. Each call of `reporter()` acts as a
 * new run of the app: its memory is empty, while kept crashes and saved flags live on in the
 * folder.
 */
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { AppReport } from '@ravvel/contract/reports'
import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { plainNetwork } from '../service/network'
import { reportOutcome } from './dictation'
import { ServiceReporter } from './reporter'
import { buildReport, osName, scrubMessage, scrubPaths, scrubStack } from './text'

const home = 'C:\\Users\\Jo Doe'
const source = { platform: 'win32', version: '1.2.0', os: 'Windows 11', home }

describe('what leaves the computer', () => {
  it.each([
    ['at C:\\Users\\Jo Doe\\app\\x.js:10:2', 'at ~\\app\\x.js:10:2'],
    ['file:///C:/Users/Jo%20Doe/app/x.js', 'file:///~/app/x.js'],
    ['C:\\Users\\Bob Lee\\app and /home/amy/x', 'C:\\Users\\~\\app and /home/~/x'],
    ['/Users/bob: not found', '/Users/~: not found'],
  ])('knows no folder of a person: %s', (text, scrubbed) => {
    expect(scrubPaths(text, home)).toBe(scrubbed)
  })

  it('holds no quotes, addresses or long numbers', () => {
    const text = `can’t read "my diary"\n for amy@example.com order 123456 (line 42)`
    expect(scrubMessage(text, home)).toBe('can’t read <q> for <email> order <n> (line 42)')
  })

  it('keeps the frames of a stack alone', () => {
    // The message goes, as it may quote anything. Inside a frame a long number such as 123456
    // stays, unlike in a message.
    expect(scrubStack('Error: secret\n    at run (/home/amy/app.js:123456:7)', home)).toBe(
      '    at run (/home/~/app.js:123456:7)',
    )
    expect(scrubStack('Error: secret', home)).toBeUndefined()
  })

  it('fits what the service takes', () => {
    // The message has 18,000 characters. Area and code hold no letter and become `app` and
    // `unknown`; the empty name becomes `Error`.
    const error = Object.assign(new Error('x '.repeat(9000)), { name: '' })
    const report = buildReport(source, 'error', '!!', '??', 'It broke', error)
    expect(AppReport.parse(report).message).toMatch(/^app: unknown: It broke \(Error: x x/)
  })

  // Both Windows releases begin with 10.0, so the build number, 22631 or 19045, has to tell 11
  // from 10.
  it.each([
    ['darwin', '24.1.0', '15.0', 'macOS 15'],
    ['win32', '10.0.22631', undefined, 'Windows 11 (10.0.22631)'],
    ['win32', '10.0.19045', undefined, 'Windows 10 (10.0.19045)'],
    ['linux', '6.1.0-18', undefined, 'Linux 6.1.0-18'],
  ])('names the system: %s %s', (platform, release, macVersion, name) => {
    expect(osName(platform, release, macVersion)).toBe(name)
  })
})

describe('ServiceReporter', () => {
  let dir: string
  let sent: Array<{ path: string; body: Record<string, unknown>; token: string | null }>
  /** The service's next answers; "down" is no answer at all. */
  let status: number | 'down'

  const reporter = (usage = true) =>
    new ServiceReporter({
      ...source,
      dir,
      serviceUrl: () => 'https://service.test/',
      session: () => ({ token: 'token', personId: 'amy' }),
      usageAnalytics: () => usage,
      log: () => {},
      network: {
        ...plainNetwork,
        async fetch(url, init) {
          // Thrown before the request is recorded, so `sent` holds only requests that got an
          // answer.
          if (status === 'down') throw new Error('offline')
          const token = new Headers(init?.headers).get('authorization')
          sent.push({ path: new URL(url).pathname, body: JSON.parse(String(init?.body)), token })
          return new Response('{}', { status })
        },
      },
    })
  const pending = () => readdirSync(join(dir, 'pending-reports'))

  beforeEach(() => {
    dir = mkdtempSync(join(tmpdir(), 'ravvel-reports-'))
    sent = []
    status = 200
  })
  afterEach(() => rmSync(dir, { recursive: true }))

  it('says everything once, and no more than 30 things in a run', async () => {
    const reports = reporter()
    reports.error('main', 'same', 'It broke')
    for (let i = 0; i < 40; i++) reports.error('main', `code${i}`, 'It broke')
    reports.error('main', 'same', 'It broke')
    // `same` and `code0` to `code28` make 30, so the cap is reached already. The report is still
    // built first, so a message that is no string must not throw at the caller.
    reports.crash('main', 'odd', 'It broke', Object.assign(new Error(), { message: 5 }))
    await reports.settle()
    expect(sent).toHaveLength(30)
    expect(sent[0]).toMatchObject({ path: '/v1/reports', token: 'Bearer token' })
  })

  it('keeps a crash until the service has it', async () => {
    status = 'down'
    const first = reporter()
    first.crash('main', 'uncaught_exception', 'It broke')
    // Looked at before `settle`, because the file must be there as soon as `crash` returns.
    expect(pending()).toHaveLength(1)
    await first.settle()
    expect(pending()).toHaveLength(1)

    // A 503 counts as unreachable, so the file stays; a 4xx would remove it.
    status = 503
    await reporter().flushPending()
    expect(pending()).toHaveLength(1)

    status = 200
    await reporter().flushPending()
    expect(sent.at(-1)?.body).toMatchObject({ kind: 'crash' })
    expect(pending()).toEqual([])
  })

  it('sends the ten oldest of many crashes and forgets the rest and what can’t be read', async () => {
    mkdirSync(join(dir, 'pending-reports'))
    for (let i = 10; i < 22; i++) {
      // Of these 12 files the first ten by name are taken, 10 to 19. The broken 10 uses up one
      // place and is removed unsent, so nine go out; 20 and 21 are removed without a try.
      writeFileSync(join(dir, 'pending-reports', `${i}-x.json`), i === 10 ? '{' : `{"message":"${i}"}`)
    }
    await reporter().flushPending()
    expect(sent.map((it) => it.body.message)).toEqual(['11', '12', '13', '14', '15', '16', '17', '18', '19'])
    expect(pending()).toEqual([])
  })

  it('counts a first step once for all time, and a failure every time', async () => {
    const outcomes = (reports: ServiceReporter) => {
      reportOutcome(reports, { phase: 'attempted', surface: 'bar' })
      reportOutcome(reports, { phase: 'attempted', surface: 'bar' })
      reportOutcome(reports, { phase: 'failed', surface: 'bar', reason: 'workspace' })
      // `unchanged` maps to null and has no report, so only `workspace` is counted, under `other`.
      reportOutcome(reports, { phase: 'failed', surface: 'bar', reason: 'unchanged' })
      return reports.settle()
    }
    const events = () => sent.filter((it) => it.path === '/v1/events').map((it) => it.body.event)

    // A refused event saves no flag, so the next run sends the first step again.
    status = 400
    await outcomes(reporter())
    expect(events()).toEqual(['dictation_attempted', 'dictation_failed'])
    expect(sent.find((it) => it.path === '/v1/reports')?.body.message).toBe(
      'dictation: workspace: The workspace refused the dictation',
    )

    sent = []
    status = 200
    // This run saves `amy:dictation_attempted` in the folder, so the one after it sends only its
    // failure.
    await outcomes(reporter())
    await outcomes(reporter())
    expect(events()).toEqual(['dictation_attempted', 'dictation_failed', 'dictation_failed'])

    sent = []
    // Without usage analytics no event leaves, though the failure is still reported to
    // `/v1/reports`.
    await outcomes(reporter(false))
    expect(events()).toEqual([])
  })
})
