/*
 * Drives the two guards through time with fake timers. The bundle tests build small application
 * folders on the real disk, change them under a started `BundleGuard`, and read its log and
 * callbacks to see what it noticed and when it relaunched. The edition tests replace the helper
 * with a mock whose answer follows `other.runs`, so that `EditionWatch` goes from waiting to
 * active as the timers advance.
 */
import { mkdirSync, mkdtempSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { type Activity, appBundlePath, BundleGuard, readStamp, staleRelaunchVerdict } from './bundle-guard'
import { EditionWatch } from './edition'

beforeEach(() => {
  // `Date` must be faked along with the timers, because the guard measures the quiet time as
  // `Date.now()` minus `lastActivityAt`.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date'] })
})
afterEach(() => {
  vi.useRealTimers()
})

/**
 * With `lastActivityAt` at 0 and a clock that starts at the present, the settling time has long
 * passed, so a guard given this relaunches at its first chance.
 */
const QUIET: Activity = {
  dictating: false,
  recordingMeeting: false,
  listenPlaying: false,
  noteUnsaved: false,
  lastActivityAt: 0,
}

describe('BundleGuard', () => {
  let dir: string
  beforeEach(() => {
    dir = mkdtempSync(join(tmpdir(), 'ravvel-bundle-'))
  })
  afterEach(() => rmSync(dir, { recursive: true }))

  function install(name: string, version: string, build?: string): string {
    const app = join(dir, name)
    for (const folder of ['MacOS', '_CodeSignature'])
      mkdirSync(join(app, 'Contents', folder), { recursive: true })
    const entries = {
      CFBundleExecutable: 'Ravvel',
      CFBundleShortVersionString: version,
      CFBundleVersion: build,
    }
    // Without a build the key is left out of the list, and `readStamp` then uses the version as
    // the build.
    const plist = Object.entries(entries).flatMap(([key, text]) =>
      text ? `<key>${key}</key>\n\t<string>${text}</string>` : [],
    )
    writeFileSync(join(app, 'Contents/Info.plist'), plist.join('\n'))
    writeFileSync(join(app, 'Contents/MacOS/Ravvel'), version)
    writeFileSync(join(app, 'Contents/_CodeSignature/CodeResources'), '')
    return app
  }

  function watch(activity: Activity) {
    const appPath = install('Ravvel.app', '1.2', '120')
    const log: string[] = []
    const relaunch = vi.fn()
    const onStale = vi.fn()
    const guard = new BundleGuard({
      appPath,
      log: (line) => log.push(line),
      // The guard gets the same object at every call, so a test can change `activity` while the
      // guard runs.
      inputs: () => activity,
      relaunch,
      onStale,
    })
    expect(guard.start()).toBe(true)
    return { guard, log, relaunch, onStale, appPath }
  }

  it('starts the new copy once the person has finished', () => {
    const activity = { ...QUIET, dictating: true }
    const { guard, log, relaunch, onStale, appPath } = watch(activity)
    vi.advanceTimersByTime(60_000)
    expect(guard.stale).toBe(false)

    rmSync(appPath, { recursive: true })
    // With no bundle on disk, `tryRelaunch` returns before it asks for the activity. That is why
    // the log has no waiting line until 1.3 is in place.
    expect(guard.check('wake')).toBe(true)
    expect(onStale).toHaveBeenCalledWith(null)
    vi.advanceTimersByTime(4000)
    renameSync(install('new.app', '1.3'), appPath)
    // The poll runs every 2 seconds and meets the same reason each time, yet the log below has
    // `dictating` once, since only a new reason is written.
    vi.advanceTimersByTime(20_000)
    activity.dictating = false
    activity.lastActivityAt = Date.now()
    // 2000 ms after the last activity is still under the 4000 that must pass; the next poll, at
    // exactly 4000, relaunches.
    vi.advanceTimersByTime(2000)
    expect(relaunch).not.toHaveBeenCalled()
    vi.advanceTimersByTime(2000)
    expect(relaunch.mock.calls).toEqual([['1.3']])
    // The copy stays stale after the relaunch, but `hasRelaunched` keeps a later check from
    // starting a second one.
    expect(guard.check('timer')).toBe(true)
    vi.advanceTimersByTime(120_000)
    expect(relaunch).toHaveBeenCalledTimes(1)
    expect(log.slice(1)).toEqual([
      'bundle-guard: the app on disk changed under the running copy (wake): the app bundle is missing or being replaced',
      'bundle-guard: relaunch waits (dictating)',
      'bundle-guard: relaunch waits (settling)',
      'bundle-guard: relaunching into 1.3',
    ])
  })

  // The cases follow the order in which stamps are compared. The new list has no build, hence `1.3
  // (1.3)`; `other` is longer than `1.2`, so the size differs even if the inode stays; a removed
  // signature reads as null.
  it.each([
    [
      'another version',
      (app: string) =>
        writeFileSync(
          join(app, 'Contents/Info.plist'),
          '<key>CFBundleExecutable</key><string>Ravvel</string><key>CFBundleShortVersionString</key><string>1.3</string>',
        ),
      'version 1.2 (120) running, 1.3 (1.3) on disk',
    ],
    [
      'another executable',
      (app: string) => writeFileSync(join(app, 'Contents/MacOS/Ravvel'), 'other'),
      'the executable on disk was replaced',
    ],
    [
      'another signature',
      (app: string) => rmSync(join(app, 'Contents/_CodeSignature/CodeResources')),
      'the code signature on disk changed',
    ],
  ])('notices %s', (_, replace, why) => {
    const { guard, log, appPath } = watch(QUIET)
    replace(appPath)
    vi.advanceTimersByTime(60_000)
    expect(guard.stale).toBe(true)
    // The first log line tells that watching began, so the difference is the second.
    expect(log[1]).toContain(`(timer): ${why}`)
  })

  it('knows bundles from other folders, and quiet from activity', () => {
    expect(appBundlePath('/Applications/Ravvel.app/Contents/MacOS/Ravvel')).toBe('/Applications/Ravvel.app')
    expect(appBundlePath('/usr/bin/ravvel')).toBeNull()
    expect(readStamp(dir)).toBeNull()
    const after = (now: number) => staleRelaunchVerdict({ ...QUIET, now })
    // The last activity is at 0, so `now` is the quiet time itself, tested on both sides of the
    // limit.
    expect([after(3999), after(4000)]).toEqual([{ go: false, why: 'settling' }, { go: true }])
  })
})

describe('EditionWatch', () => {
  function watch(over: object = {}) {
    const other = { runs: true }
    // Every command gets the same answer. It has no `quit` field, so a `quitApp` call counts as a
    // failed attempt and the watch goes on waiting.
    const call = vi.fn(async (cmd: string, _fields?: object) => ({
      event: cmd,
      running: other.runs ? ['inc.ostrel.voice'] : [],
    }))
    // Stands in for starting the keys, which checks the edition first; through it the poll comes
    // back to `checkEdition`.
    const startTap = vi.fn(async () => {
      await edition.checkEdition()
    })
    const log: string[] = []
    const askToQuit = vi.fn(async () => true)
    const deps = { platform: 'darwin', storeEdition: false, testing: false, askToQuit, startTap, ...over }
    const edition: EditionWatch = new EditionWatch({
      helper: { call } as never,
      log: (line) => log.push(line),
      ...deps,
    })
    return { edition, other, call, log, askToQuit }
  }

  it('waits for the other edition to quit, offers that once, and keeps the key from then on', async () => {
    const { edition, other, call, log, askToQuit } = watch()
    expect(await edition.checkEdition()).toBe(true)
    // Three polls pass, but the guard is already waiting and reports no change, so neither a
    // second question nor a second poll is started.
    await vi.advanceTimersByTimeAsync(9000)
    expect(askToQuit).toHaveBeenCalledTimes(1)
    expect(askToQuit.mock.calls[0]).toEqual([edition.notice, 'Quit the other Ravvel', 'Not now'])
    expect(call).toHaveBeenCalledWith('quitApp', { bundleId: 'inc.ostrel.voice' }, 5000)

    other.runs = false
    await vi.advanceTimersByTimeAsync(3000)
    expect(edition.blocked).toBe(false)
    // Taking the key must also end the poll.
    expect(vi.getTimerCount()).toBe(0)
    other.runs = true
    // Once active, the guard stays so even when the other edition starts again.
    expect(await edition.checkEdition()).toBe(false)
    expect(log).toEqual([
      'the other Ravvel edition (inc.ostrel.voice) is running; the key, paste and meetings wait',
      'the other Ravvel did not quit; quit it from its menu bar icon',
      'the other Ravvel edition quit; this one takes the key, paste and meetings',
    ])
  })

  // Either condition ends the check before the helper is asked at all.
  it.each([{ platform: 'linux' }, { testing: true }])('never waits with %o', async (over) => {
    const { edition, call } = watch(over)
    expect(await edition.checkEdition()).toBe(false)
    expect(call).not.toHaveBeenCalled()
  })
})
