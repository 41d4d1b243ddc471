/*
 * Pins down the decisions made around a launch: the kind of run, the first window, the arguments,
 * opening at login and the addresses that may leave the application. Most cases are tables fed to
 * functions that take their surroundings as parameters, so no Electron is needed. The Linux login
 * item is the exception: it writes real files into a temporary folder, and its steps build on one
 * another.
 */
import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { describe, expect, it } from 'vitest'
import { defaultSettingsForPlatform } from '../settings'
import { type Process, readLaunch } from './launch'
import { extractPdfPathsFromArgv, lastingArguments, startupWindowMode } from './launch-arguments'
import { applyLoginItemDefault, desktopArgument, linuxBackend, sessionAge } from './login-item'
import { mayOpen } from './outside'

/**
 * The rows below start from this process or from `release` and change what they are about.
 */
const development: Process = {
  env: {},
  argv: [],
  execPath: '/usr/bin/node',
  packaged: false,
  platform: 'linux',
  storeEdition: false,
  builtForTests: false,
  appDataDir: '/home/amy/.config',
}
const release: Process = { ...development, execPath: '/opt/Ravvel/ravvel', packaged: true }

describe('the kind of run', () => {
  it.each<[string, Process, NodeJS.ProcessEnv, object]>([
    [
      'development',
      development,
      {},
      { appName: 'Ravvel Dev', releaseBuild: false, loginItemsManaged: false },
    ],
    [
      'a release',
      release,
      {},
      { dataDir: '/home/amy/.config/Ravvel', releaseBuild: true, releaseDefaults: true },
    ],
    [
      'a release with developer controls',
      release,
      { RAVVEL_DEV_SETTINGS: '1' },
      { releaseBuild: false, releaseDefaults: true },
    ],
    [
      'a test run',
      development,
      { RAVVEL_TEST_CONTROL: '/s' },
      { testing: true, testDeviceCalls: true, updatesInstall: false },
    ],
    ['a data folder named from here', development, { RAVVEL_DATA_DIR: 'data' }, { dataDir: resolve('data') }],
    ['an empty socket path', development, { RAVVEL_TEST_CONTROL: '' }, { testing: false }],
    [
      'a release that nobody may drive',
      release,
      { RAVVEL_TEST_CONTROL: '/s' },
      { testing: false, releaseBuild: true },
    ],
    [
      'a release built for tests',
      { ...release, builtForTests: true },
      { RAVVEL_TEST_CONTROL: '/s' },
      { testing: true, releaseDefaults: false },
    ],
    ['a report path alone', development, { RAVVEL_SMOKE: '/r' }, { smokeReport: undefined, reports: true }],
    [
      'a smoke run',
      development,
      { RAVVEL_SMOKE: '/r', RAVVEL_E2E: '1' },
      { smokeReport: '/r', reports: false, headless: true },
    ],
  ])('%s', (_name, process, env, expected) => {
    // The row's variables replace the whole environment, and `toMatchObject` checks just the
    // fields that the row names. `RAVVEL_SMOKE` alone, for example, yields no report path; it
    // needs `RAVVEL_E2E` beside it, and then `reports` turns false.
    expect(readLaunch({ ...process, env })).toMatchObject(expected)
  })

  it.each([
    ['none', false, false, 'none'],
    [undefined, true, true, 'none'],
    [undefined, true, false, 'focus'],
    ['sideways', false, true, 'focus'],
  ])('opens its window by %s, at login %s, set up %s: %s', (override, atLogin, setupDone, mode) => {
    // "sideways" is no known mode, so it is passed over and the other two values decide: not at
    // login gives "focus", even with the setup done.
    expect(startupWindowMode(override, atLogin, setupDone)).toBe(mode)
  })
})

it('finds the PDFs among a launch’s arguments', () => {
  const argv = [
    '/app',
    '--hidden',
    '"C:\\a b.pdf"',
    'file:///tmp/x%20y.PDF',
    'note.txt',
    'own.pdf',
    'own.pdf',
    'gone.pdf',
  ]
  const exists = (path: unknown) => !String(path).includes('gone')
  // The program and the flag drop out. The drive letter makes the first path absolute even on
  // Linux, so it isn't joined to the folder; the address is decoded, `own.pdf` is resolved and
  // kept once, and `gone.pdf` fails the check for existence.
  expect(extractPdfPathsFromArgv(argv, exists, '/home/amy')).toEqual([
    'C:\\a b.pdf',
    '/tmp/x y.PDF',
    '/home/amy/own.pdf',
  ])
})

it('opens again without what the last start was for', () => {
  const argv = ['/app', '--hidden', '--no-sandbox', 'ravvel://note/12345678', '/tmp/a.PDF']
  expect(lastingArguments(argv)).toEqual(['--no-sandbox'])
})

describe('opening at login', () => {
  // Keeps the test away from the autostart folder of whoever runs it.
  const config = () => mkdtempSync(join(tmpdir(), 'ravvel-login-'))
  const settings = defaultSettingsForPlatform('linux')

  it('is turned on once on Linux, and follows the program when it moves', () => {
    const env = { XDG_CONFIG_HOME: config() }
    const entry = { name: 'Ravvel', fileName: 'ravvel.desktop', env }
    const backend = linuxBackend({ ...entry, program: '/home/amy/My Apps/Ravvel 100%.AppImage' })
    const patch = applyLoginItemDefault(settings, backend, true)
    expect(patch).toEqual({ openAtLogin: true, openAtLoginDefaultApplied: true })
    const file = join(env.XDG_CONFIG_HOME, 'autostart/ravvel.desktop')
    expect(readFileSync(file, 'utf8')).toContain('Exec="/home/amy/My Apps/Ravvel 100%%.AppImage" --hidden\n')

    // The default was applied before, so the settings have nothing to remember and the answer is
    // null. The file changes all the same, because `refresh` finds another program in it.
    const moved = linuxBackend({ ...entry, program: '/opt/ravvel' })
    expect(applyLoginItemDefault({ ...settings, ...patch }, moved, true)).toBeNull()
    expect(readFileSync(file, 'utf8')).toContain('Exec=/opt/ravvel --hidden\n')

    // Stands for an entry that was switched off outside the application. The patterns ignore case,
    // so "True" counts: the setting follows to false, and `refresh` must leave the file as it is.
    writeFileSync(file, 'Hidden = True\n')
    expect(applyLoginItemDefault({ ...settings, ...patch }, moved, true)).toEqual({ openAtLogin: false })
    moved.refresh!()
    expect(readFileSync(file, 'utf8')).toBe('Hidden = True\n')
  })

  it('needs consent in the App Store edition, and takes back what was there before', () => {
    // Not enabled, yet registered: an entry that waits for approval has to be removed as well.
    // `write` changes the status, which shows below that it was called.
    let status = 'requires-approval' as const as 'requires-approval' | 'not-registered'
    const backend = {
      read: () => ({ enabled: false, status }),
      write: () => {
        status = 'not-registered'
      },
    }
    expect(applyLoginItemDefault(settings, backend, false)).toMatchObject({
      openAtLogin: false,
      openAtLoginConsentChecked: true,
    })
    expect(status).toBe('not-registered')
  })

  it('refuses a path with a line break', () => {
    expect(() => desktopArgument('/tmp/a\nExec=evil')).toThrow()
  })

  it.each([
    ['01:30', 90],
    ['02:00:05', 7205],
    ['3-00:00:01', 259_201],
  ])('reads a session’s age of %s', (elapsed, seconds) => {
    // The first line belongs to another user and another program, so its nine days must not be
    // taken. The third row counts 3 × 86,400 + 1 = 259,201 seconds.
    const processes = `    0 9-01:00:00 /sbin/launchd\n  501    ${elapsed} /System/Library/CoreServices/loginwindow\n`
    expect(sessionAge(processes, 501)).toBe(seconds)
  })
})

// `fromService` marks stricter cases: plain http is refused for example.com, but passes for
// localhost where `release` is false.
it.each([
  ['https://example.com/a', {}, true],
  ['zoommtg://zoom.us/join?confno=1', {}, true],
  ['x-apple.systempreferences:com.apple.preference.security?Privacy_Microphone', {}, true],
  ['ms-settings:privacy-microphone', {}, true],
  ['file:///etc/passwd', {}, false],
  ['javascript:alert(1)', {}, false],
  ['not an address', {}, false],
  ['http://example.com', { fromService: true }, false],
  ['http://localhost:8790/x', { fromService: true, release: false }, true],
  ['mailto:a@b.c', { fromService: true }, false],
])('lets %s leave (%j): %s', (address, options, allowed) => {
  expect(mayOpen(address, options)).toBe(allowed)
})
