/*
 * Drives the updater, the policy for a quiet moment, the parsing of release notes and the update
 * host on a fake clock, with no network and no real installer. The Updater tests feed a scripted
 * engine's events in and read current, the list of states or the callbacks afterwards. The policy
 * and note tests are plain input and output. The UpdateHost tests build several hosts over one
 * temporary folder, so that what an older version writes is read by the next one. Time moves when
 * a test advances the timers, so delays and idle spans are exact.
 */
import { EventEmitter } from 'node:events'
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { UpdateHost } from './host'
import { isPublicNote, type Moment, parseNotes, quietMoment, type Update } from './policy'
import { type FeedRecord, installModeFor, type UpdateEngine, Updater, type UpdaterDeps } from './updater'

const MINUTE = 60_000
const record: FeedRecord = { version: '2.0.0', releaseNotes: '- Faster start' }

beforeEach(() => {
  vi.useFakeTimers()
})
afterEach(() => {
  vi.useRealTimers()
})

/** An engine that finds what it is told to find. */
function engineWith(check: (engine: EventEmitter) => void) {
  const engine = Object.assign(new EventEmitter(), {
    checks: 0,
    setFeedURL: vi.fn(),
    quitAndInstall: vi.fn(),
    // Nothing is awaited before the events, so they are emitted before this call returns its
    // promise. That is why tests can read updater.current on the line after start().
    async checkForUpdates() {
      engine.checks++
      engine.emit('checking-for-update')
      check(engine)
    },
  })
  return engine
}

/**
 * Builds an Updater with plain defaults and collects the name of each state it reports. The
 * overrides in deps are spread last and so win over the defaults.
 */
function updaterWith(engine: EventEmitter, deps: Partial<UpdaterDeps> = {}) {
  const states: string[] = []
  const updater = new Updater({
    appStore: false,
    feedUrl: () => 'https://feed.test',
    packaged: true,
    installOnQuit: true,
    mode: 'install',
    // The fake has only a part of UpdateEngine, hence the cast through unknown. A member that
    // Updater starts to use must be added to engineWith by hand, as the compiler won't ask for it.
    engine: () => engine as unknown as UpdateEngine,
    system: new EventEmitter(),
    beforeInstall: async () => true,
    onState: ({ state }) => states.push(state),
    log: () => {},
    ...deps,
  })
  return { updater, states }
}

describe('Updater', () => {
  // The first check runs at minute 0, the next at 1 and the third at 6, where the failure becomes
  // visible. The fourth has come by minute 21. The waits grow from 1 to 5 to 15 minutes.
  it('says nothing of two failures, shows the third, and tries again later each time', async () => {
    const engine = engineWith((it) => it.emit('error', new Error('net::ERR_TIMED_OUT')))
    const { updater } = updaterWith(engine)
    updater.start()
    expect(updater.current).toEqual({ state: 'off' })
    // The async form lets pending promises settle between timers, which the next check needs
    // before it can be scheduled.
    for (const minutes of [1, 5]) await vi.advanceTimersByTimeAsync(minutes * MINUTE)
    expect(engine.checks).toBe(3)
    expect(updater.current).toMatchObject({ state: 'error', failures: 3 })
    await vi.advanceTimersByTimeAsync(15 * MINUTE)
    expect(engine.checks).toBe(4)
    updater.stop()
  })

  // Passing true marks a check as asked for, so its failure shows at count 1 instead of 3. The
  // retry a minute later wasn't asked for, yet its failure still shows as number 2. Success ends
  // this: the last check fails too, but the state stays none.
  it('shows the first failure of a check that the person asked for, until one succeeds', async () => {
    let isOnline = true
    const engine = engineWith((it) => {
      if (isOnline) it.emit('update-not-available', record)
      else it.emit('error', new Error('net::ERR_INTERNET_DISCONNECTED'))
    })
    const { updater } = updaterWith(engine)
    updater.start()
    isOnline = false
    await updater.check(true)
    expect(updater.current).toMatchObject({ state: 'error', failures: 1 })
    await vi.advanceTimersByTimeAsync(MINUTE)
    expect(updater.current).toMatchObject({ state: 'error', failures: 2 })
    isOnline = true
    await vi.advanceTimersByTimeAsync(5 * MINUTE)
    expect(updater.current).toMatchObject({ state: 'none' })
    isOnline = false
    await updater.check()
    expect(updater.current).toMatchObject({ state: 'none' })
    updater.stop()
  })

  it('downloads, stays ready whatever comes, and goes back to ready when installing fails', async () => {
    const engine = engineWith((it) => {
      it.emit('update-available', record)
      // Leaves out the release notes on purpose: the ready state below must keep those that came
      // with update-available.
      it.emit('update-downloaded', { version: '2.0.0' })
    })
    const onInstallFailed = vi.fn()
    const { updater, states } = updaterWith(engine, { onInstallFailed })
    updater.start()
    const ready = updater.current
    expect(ready).toMatchObject({ state: 'ready', version: '2.0.0', notes: ['Faster start'] })
    engine.emit('error', new Error('something else'))
    await updater.check()
    // Compares identity, not content: neither the stray error nor another check may replace the
    // ready state, and the check must not reach the engine.
    expect(updater.current).toBe(ready)
    expect(engine.checks).toBe(1)

    expect(updater.install()).toBe(true)
    // The same event that was ignored while ready counts as a failed install once install() has
    // run. The updater then returns to the very object it held before.
    engine.emit('error', new Error('EACCES'))
    expect(updater.current).toBe(ready)
    expect(onInstallFailed).toHaveBeenCalledOnce()
    // Also proves that the stray error and the extra check above reported no state of their own.
    expect(states).toEqual(['checking', 'downloading', 'ready', 'installing', 'ready'])
    updater.stop()
  })

  // Two emitters send update-downloaded here: the engine when its own download is done, and system
  // when the operating system has taken the update over. Each test begins half a minute into an
  // install that still waits for the second one.
  describe('on macOS, where the engine waits until the system has the update', () => {
    const [quit, beforeInstall, onInstallFailed, onInstallable] = [vi.fn(), vi.fn(), vi.fn(), vi.fn()]
    let system: EventEmitter
    let updater: Updater

    beforeEach(async () => {
      // The mocks are shared by the whole block, so calls and return values from the test before
      // must go first. This also clears beforeInstall, which therefore gets its answer again
      // below.
      vi.resetAllMocks()
      system = new EventEmitter()
      const engine = engineWith((it) => {
        it.emit('update-available', record)
        it.emit('update-downloaded', record)
      })
      let isTaken = false
      // Registered before the Updater exists. Listeners run in the order they were added, so
      // isTaken is already true when the updater reacts to the same event.
      system.on('update-downloaded', () => {
        isTaken = true
      })
      // Quits at once if the system has the update, and otherwise on its next event. Calling it
      // too early would thus leave a listener behind that quits later, which the last test of this
      // block would notice.
      engine.quitAndInstall.mockImplementation(() => {
        if (isTaken) quit()
        else system.on('update-downloaded', quit)
      })
      beforeInstall.mockResolvedValue(true)
      updater = updaterWith(engine, { system, beforeInstall, onInstallFailed, onInstallable }).updater
      updater.start()
      expect(updater.install()).toBe(true)
      await vi.advanceTimersByTimeAsync(MINUTE / 2)
    })
    afterEach(() => updater.stop())

    it('quits then, with all kept that was typed meanwhile', async () => {
      let keep = (_mayQuit: boolean) => {}
      // Replaces the answer after install() has already run. That the quit is held back shows that
      // beforeInstall is asked once the system has the update, so late typing is still saved.
      beforeInstall.mockReturnValue(new Promise((resolve) => (keep = resolve)))
      system.emit('update-downloaded')
      await vi.advanceTimersByTimeAsync(1000)
      expect(quit).not.toHaveBeenCalled()
      keep(true)
      // Advancing by zero moves no time but lets the promise callbacks run.
      await vi.advanceTimersByTimeAsync(0)
      expect(quit).toHaveBeenCalledOnce()
    })

    it('leaves a quit of the person’s alone', async () => {
      beforeInstall.mockResolvedValue(false)
      system.emit('update-downloaded')
      await vi.advanceTimersByTimeAsync(1000)
      expect(quit).not.toHaveBeenCalled()
    })

    it('ends an install that the system refuses, and quits for no late one', async () => {
      // With the half minute from the setup this makes one full minute, after which the install
      // counts as failed. An event from the system after that must not quit, but it is reported
      // through onInstallable.
      await vi.advanceTimersByTimeAsync(MINUTE / 2)
      expect(updater.current).toMatchObject({ state: 'ready' })
      expect(onInstallFailed).toHaveBeenCalledOnce()
      system.emit('update-downloaded')
      await vi.advanceTimersByTimeAsync(1000)
      expect(quit).not.toHaveBeenCalled()
      expect(onInstallable).toHaveBeenCalledOnce()
    })
  })

  // A 404 becomes the state none with an empty version and adds nothing to the failure count,
  // unlike the network errors above.
  it('takes a feed without a release for up to date', () => {
    const engine = engineWith((it) => it.emit('error', new Error('HttpError: 404 Not Found')))
    const { updater } = updaterWith(engine)
    updater.start()
    expect(updater.current).toMatchObject({ state: 'none', version: '' })
    expect(updater.failureCount).toBe(0)
    updater.stop()
  })

  // Ten minutes after the last check a wake is ignored; after twenty it leads to a check.
  it('checks after waking, though not a moment after the last check', async () => {
    const engine = engineWith((it) => it.emit('update-not-available', record))
    const { updater } = updaterWith(engine)
    updater.start()
    await vi.advanceTimersByTimeAsync(10 * MINUTE)
    updater.onWake()
    expect(engine.checks).toBe(1)
    await vi.advanceTimersByTimeAsync(10 * MINUTE)
    updater.onWake()
    expect(engine.checks).toBe(2)
    updater.stop()
  })

  it('leaves installing to the person where a system package runs', () => {
    const engine = engineWith((it) => it.emit('update-available', record))
    const { updater } = updaterWith(engine, { mode: installModeFor('linux', {}) })
    updater.start()
    expect(updater.current).toMatchObject({ state: 'available', manual: true })
    // Downloading must be off in manual mode, since the update is only announced there.
    expect((engine as unknown as UpdateEngine).autoDownload).toBe(false)
    updater.stop()
  })
})

/**
 * A moment that allows installing: the last activity was 10 minutes ago (100 − 90) and the screen
 * is locked. Each row below changes just what its verdict depends on.
 */
const quiet: Moment = {
  now: 100 * MINUTE,
  dictating: false,
  recordingMeeting: false,
  listenPlaying: false,
  noteUnsaved: false,
  lastAppActivityAt: 90 * MINUTE,
  systemIdleSec: 0,
  screenLocked: true,
  critical: false,
  readySince: 99 * MINUTE,
}

// Five idle minutes (100 − 95) are too few for a normal update, while two (100 − 98) do for a
// critical one. In the last row the update has been ready for 61 minutes (100 − 39), so its
// deadline outweighs both recent activity and a person at the screen.
it.each<[Partial<Moment>, string]>([
  [{}, 'yes: screen locked'],
  [{ dictating: true }, 'no: dictating'],
  [{ lastAppActivityAt: 95 * MINUTE }, 'no: in-use'],
  [{ screenLocked: false }, 'no: person-present'],
  [{ screenLocked: false, systemIdleSec: 600 }, 'yes: person away'],
  [{ critical: true, lastAppActivityAt: 98 * MINUTE }, 'yes: screen locked'],
  [
    { critical: true, readySince: 39 * MINUTE, lastAppActivityAt: 99 * MINUTE, screenLocked: false },
    'yes: critical update past its 1-hour deadline',
  ],
])('knows a quiet moment: %j', (change, verdict) => {
  const { quiet: isQuiet, why } = quietMoment({ ...quiet, ...change })
  expect(`${isQuiet ? 'yes' : 'no'}: ${why}`).toBe(verdict)
})

describe('release notes', () => {
  it('are read from Markdown, HTML and lists by version', () => {
    // Heading and introduction are dropped as they aren't list items, and the line with an issue
    // number is left out whole.
    expect(parseNotes('# 2.0\n\nIntro\n\n- **Faster** start\n* Fix a crash (#123)\n', '2')).toEqual([
      'Faster start',
    ])
    expect(parseNotes('<ul><li class="x">Meet &amp; greet</li><li>Calm</li></ul>', '2')).toEqual([
      'Meet & greet',
      'Calm',
    ])
    const list = [
      { version: '1', note: 'Old' },
      { version: '2', note: 'New things' },
    ]
    expect(parseNotes(list, '2')).toEqual(['New things'])
  })

  it('break at a word', () => {
    // The input has 200 characters, so it must be cut, and the cut must fall after a whole word.
    const [line] = parseNotes('word '.repeat(40), '2')
    expect(line).toMatch(/word…$/)
    expect(line!.length).toBeLessThanOrEqual(108)
  })

  // Contest passes although it contains "test", whereas tests and test-suite don't. Identifiers,
  // file names and host names also rule a line out.
  it.each([
    ['Dictation starts faster', true],
    ['Contest your friends', true],
    ['Add tests for History', false],
    ['Rename user_id everywhere', false],
    ['Update settings.ts', false],
    ['Sign in at api.ravvel.app', false],
    ['Run the test-suite faster', false],
  ])('are for the people who use the application: %s', (line, isPublic) => {
    expect(isPublicNote(line)).toBe(isPublic)
  })
})

describe('UpdateHost', () => {
  let dataDir: string
  let current: Update
  // Each call stands for one run of the application at the given version. Other activity is fixed
  // at 0, so what counts as use comes from report().
  const host = (appVersion: string, install = () => true) =>
    new UpdateHost({
      dataDir,
      appVersion,
      updater: {
        // A getter, so that the host reads the update as it is at the time of the call.
        get current() {
          return current
        },
        install,
      },
      dictating: () => false,
      recordingMeeting: () => false,
      readingAloud: () => false,
      systemIdleSec: () => 0,
      windowVisible: () => true,
      otherActivityAt: () => 0,
      moved() {},
      log: () => {},
    })

  beforeEach(() => {
    dataDir = mkdtempSync(join(tmpdir(), 'ravvel-updates-'))
    current = { state: 'ready', version: '2.0.0', notes: ['Faster start'], readyAt: Date.now() }
  })
  afterEach(() => rmSync(dataDir, { recursive: true }))

  it('installs as the screen locks after ten idle minutes, and comes back to the same page', () => {
    const install = vi.fn(() => true)
    const old = host('1.0.0', install)
    old.report({ page: 'notes', sub: 'n1', input: true })
    vi.advanceTimersByTime(5 * MINUTE)
    // Locking after 5 minutes is too early. The second call, at exactly 10 minutes, installs, so
    // the limit itself is included.
    old.setLocked(true)
    expect(install).not.toHaveBeenCalled()
    vi.advanceTimersByTime(5 * MINUTE)
    old.setLocked(true)
    expect(install).toHaveBeenCalledOnce()

    const next = host('2.0.0')
    expect(next.takeResume()).toMatchObject({ page: 'notes', sub: 'n1', fromVersion: '1.0.0' })
    // The saved place is handed out once; a second call finds nothing. The notes differ: marking
    // them seen empties whatsNew() but leaves currentNotes().
    expect(next.takeResume()).toBeNull()
    expect(next.whatsNew()).toEqual({ version: '2.0.0', notes: ['Faster start'] })
    next.markWhatsNewSeen()
    expect(next.whatsNew()).toBeNull()
    expect(next.currentNotes()).toEqual({ version: '2.0.0', notes: ['Faster start'] })
  })

  // The place is saved for the version about to be installed. It is dropped if another version
  // starts, or if 11 minutes have passed.
  it('drops the place of another version or of long ago', () => {
    host('1.0.0').saveResume('3.0.0')
    expect(host('2.0.0').takeResume()).toBeNull()
    host('1.0.0').saveResume('2.0.0')
    vi.advanceTimersByTime(11 * MINUTE)
    expect(host('2.0.0').takeResume()).toBeNull()
  })

  it('leaves the next try to the person after a failed install', () => {
    const install = vi.fn(() => true)
    const failing = host('1.0.0', install)
    failing.installFailed()
    vi.advanceTimersByTime(20 * MINUTE)
    expect(failing.tick()).toBe(false)
    expect(failing.restart()).toBe(true)
    expect(install).toHaveBeenCalledOnce()
    failing.installFailed()
    // The second failure must leave no saved place behind, or a later start would jump to it.
    expect(host('2.0.0').takeResume()).toBeNull()
    // Lifts the block that the failure set, so the next lock after enough idle time installs by
    // itself again.
    failing.installable()
    vi.advanceTimersByTime(20 * MINUTE)
    failing.setLocked(true)
    expect(install).toHaveBeenCalledTimes(2)
  })
})
