/*
 * Runs the path resolvers against real files in a temporary folder, so the candidate that wins
 * depends on what has been created so far. Files stay on disk until the last test ends, which
 * makes the order of steps within a case part of the check. App names are checked from a table of
 * plain values.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterAll, expect, it } from 'vitest'
import { detectAppName } from './app-name'
import { resolveHelperBinary, resolveTrayIconPath, resolveWindowIconPath } from './paths'

const root = mkdtempSync(join(tmpdir(), 'ravvel-paths-'))
afterAll(() => rmSync(root, { recursive: true }))

/**
 * Parent folders come first because writing a file doesn't create them. The content is empty since
 * the resolvers only test for existence, and the absolute path comes back for comparison with
 * their answers.
 */
function touch(path: string): string {
  mkdirSync(dirname(join(root, path)), { recursive: true })
  writeFileSync(join(root, path), '')
  return join(root, path)
}

it('finds the helper of this copy', () => {
  const place = {
    platform: 'linux',
    packaged: true,
    resourcesDir: join(root, 'resources'),
    appDir: join(root, 'app'),
    homeDir: join(root, 'home'),
  }
  // Nothing exists yet, so the first candidate is named although no file is there.
  const missing = join(root, 'resources/ravvel-helper')
  expect(resolveHelperBinary(place)).toBe(missing)
  const own = touch('app/out/helper/ravvel-helper')
  expect(resolveHelperBinary(place)).toBe(own)
  // Build folders are listed before `out/helper`, so a debug build beats the copy found a step
  // earlier.
  const debug = touch('app/helper-linux/target/debug/ravvel-helper')
  expect(resolveHelperBinary(place)).toBe(debug)
  touch('resources/ravvel-helper')
  expect(resolveHelperBinary(place)).toBe(missing)
  // An unpackaged copy doesn't look in the resources, so the file just created there changes
  // nothing.
  expect(resolveHelperBinary({ ...place, packaged: false })).toBe(debug)
  expect(resolveHelperBinary({ ...place, override: '/nowhere/helper' })).toBe('/nowhere/helper')
  expect(resolveHelperBinary({ ...place, platform: 'darwin' })).toBe(join(root, 'MacOS/ravvel-helper'))
  const forWindows = { ...place, platform: 'win32', packaged: false }
  expect(resolveHelperBinary(forWindows)).toBe(join(root, 'app/helper-win/target/release/ravvel-helper.exe'))
  const ownForWindows = touch('app/out/helper-win/ravvel-helper.exe')
  expect(resolveHelperBinary(forWindows)).toBe(ownForWindows)
})

it('finds a small icon for the tray of Linux and a large one for its windows', () => {
  // `appDir` is one level below `checkout`, so the icons are found through the `../scripts`
  // candidates.
  const place = { platform: 'linux', packaged: false, resourcesDir: root, appDir: join(root, 'checkout/app') }
  expect(resolveTrayIconPath(place)).toBeUndefined()
  const large = touch('checkout/scripts/linux/icons/256x256.png')
  const small = touch('checkout/scripts/linux/icons/32x32.png')
  expect([resolveWindowIconPath(place), resolveTrayIconPath(place)]).toEqual([large, small])
  const windows = { ...place, platform: 'win32', packaged: true }
  const icon = touch('build/icon.ico')
  expect([resolveWindowIconPath(windows), resolveTrayIconPath(windows)]).toEqual([icon, icon])
})

it.each([
  ['darwin', '/Applications/Ravvel.app/Contents/MacOS/Ravvel', {}, 'Ravvel'],
  ['darwin', '/Applications/Ravvel Dev.app/Contents/MacOS/Ravvel', {}, 'Ravvel Dev'],
  ['win32', 'C:\\Programs\\ravvel.exe', {}, 'Ravvel'],
  ['win32', 'C:\\Programs\\NotRavvel.exe', {}, 'Ravvel Dev'],
  ['linux', '/opt/Ravvel', {}, 'Ravvel'],
  ['linux', '/opt/Ravvel/electron', {}, 'Ravvel'],
  ['linux', '/opt/RavvelX/electron', {}, 'Ravvel Dev'],
  ['linux', '/usr/bin/ravvel', {}, 'Ravvel'],
  ['linux', '/home/me/ravvel-dev/ravvel', {}, 'Ravvel Dev'],
  ['linux', '/tmp/.mount/x', { APPIMAGE: '/home/dev/Ravvel-1.2.AppImage' }, 'Ravvel'],
  ['linux', '/tmp/.mount/x', { APPIMAGE: '/home/me/Ravvel-Dev.AppImage' }, 'Ravvel Dev'],
])('on %s, %s with %o is %s', (platform, execPath, env, name) => {
  expect(detectAppName({ platform, execPath, env, packaged: true })).toBe(name)
  // Off macOS, an unpackaged copy is the Dev one wherever it runs from.
  if (platform !== 'darwin') {
    expect(detectAppName({ platform, execPath, env, packaged: false })).toBe('Ravvel Dev')
  }
})
