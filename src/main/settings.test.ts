/*
 * Checks the settings store against real files: each test writes raw content, opens it with
 * `SettingsFile` and looks at the cleaned record, and often at what is on disk afterwards. The
 * tests cover validation field by field, the move to newer default keys, the release lock, the
 * legacy key and writes that fail. `path` is shared by the tests and points into a new temporary
 * directory before each one, so a file that one test leaves behind can't reach the next.
 */
import { existsSync, mkdtempSync, readFileSync, statSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { beforeEach, expect, test } from 'vitest'
import { RELEASE_SERVICE_URL } from '../shared/build'
import { clean, defaultSettingsForPlatform, jisKeyboardPatch, SettingsFile } from './settings'

let path: string
beforeEach(() => {
  path = join(mkdtempSync(join(tmpdir(), 'ravvel-settings-')), 'settings.json')
})

/**
 * A string goes to disk untouched, so broken JSON can be tried; anything else is stringified
 * first. The platform is fixed to `darwin` so that results don't depend on the machine that runs
 * the tests.
 */
const load = (content: unknown, platform = 'darwin', options = {}) => {
  writeFileSync(path, typeof content === 'string' ? content : JSON.stringify(content))
  return new SettingsFile(path, platform, options)
}

test('settings survive a restart, in a file that only its owner reads', () => {
  new SettingsFile(path).set({ readRate: 1.234, silencedMeetingApps: [' Zoom ', 'Zoom', ''] })
  const again = new SettingsFile(path).get()
  // 1.234 is rounded to two decimals. Both spellings of Zoom are equal once trimmed, and the blank
  // name is dropped.
  expect(again).toMatchObject({ readRate: 1.23, silencedMeetingApps: ['Zoom'], setupDone: false })
  expect(statSync(path).mode & 0o777).toBe(0o600)
  expect(existsSync(`${path}.tmp`)).toBe(false)
})

test.each(['', '{ half', '[]', 'null', '{}'])(
  'a file holding %j counts as none, without a notice',
  (content) => {
    expect(load(content).get()).toEqual(defaultSettingsForPlatform('darwin'))
    // Opening a file doesn't rewrite it, so even broken content stays until the first change is
    // saved.
    expect(readFileSync(path, 'utf8')).toBe(content)
  },
)

test.each([
  [
    { hotkey: 'fn', setupDone: true },
    { hotkey: 'rightOption', hotkeyNotice: 'pending' },
  ],
  [
    { hotkey: 'fn', setupDone: true, hotkeyChosen: true },
    { hotkey: 'fn', hotkeyChosen: true },
  ],
  [
    { hotkey: 'fn', hotkeyScheme: 2, hotkeyNotice: 'pending' },
    { hotkey: 'fn', hotkeyNotice: 'pending' },
  ],
  [{ shortcuts: { edit: ['⌥', 'E'], ask: ['⌃', 'E'] } }, { shortcuts: expectShortcuts() }],
])('keys move once to the new defaults: %j', (file, record) => {
  expect(load(file).get()).toMatchObject(record)
})

/**
 * The table above calls this while the module is still loading, which works only because function
 * declarations are hoisted; a `const` arrow function would throw there. `edit` matched an old
 * default and moves, `ask` was customised and stays, and the two missing ones are filled in.
 */
function expectShortcuts() {
  return { edit: ['right ⌥', 'E'], ask: ['⌃', 'E'], listen: ['right ⌥', 'L'], translate: ['right ⌥', 'T'] }
}

test('one bad field costs only itself, also in a change', () => {
  const file = load({
    readRate: 9,
    accent: 'pink',
    translateInto: 'de',
    uiLanguage: 'en-XA',
    keepHistory: 'year',
  })
  expect(file.get()).toMatchObject({
    readRate: 1,
    accent: 'mono',
    translateInto: 'de',
    uiLanguage: 'system',
    keepHistory: 'year',
  })
  file.set({ readRate: 2 })
  // The fallback is the default 1, not the 2 set just before, because cleaning starts from the
  // defaults.
  expect(file.set({ readRate: 9 }).readRate).toBe(1)
})

test('the combined meeting switch follows its two parts, and sets both when changed alone', () => {
  const file = load({ meetingNotifications: false })
  const now = () => {
    const { meetingNotifications, scheduledMeetingNotifications, autoDetectedMeetingNotifications } =
      file.get()
    return [meetingNotifications, scheduledMeetingNotifications, autoDetectedMeetingNotifications]
  }
  expect(now()).toEqual([false, false, false])
  file.set({ meetingNotifications: true })
  expect(now()).toEqual([true, true, true])
  // The combined switch is on while at least one part is, so turning off one part leaves it true.
  file.set({ scheduledMeetingNotifications: false })
  expect(now()).toEqual([true, false, true])
})

test('a release build speaks only to the released service, whatever the file says', () => {
  const locked = load({ serviceUrl: 'http://elsewhere', fakeService: true }, 'linux', { releaseLocked: true })
  expect(locked.get()).toMatchObject({ serviceUrl: RELEASE_SERVICE_URL, fakeService: false })
  // The constructor itself rewrites the file here; no setter was called.
  expect(readFileSync(path, 'utf8')).not.toContain('elsewhere')
  expect(load({ serviceUrl: 'http://elsewhere ' }).get().serviceUrl).toBe('http://elsewhere')
})

test('the shared key of older versions is handed out once and leaves the file', () => {
  const file = load({ deviceKey: ' key ' })
  // The key is trimmed on reading, and taking it rewrites the file without the field.
  expect(file.takeLegacyKey()).toBe('key')
  expect(file.takeLegacyKey()).toBeNull()
  expect(readFileSync(path, 'utf8')).not.toContain('deviceKey')
})

test('what could not be written holds all the same, and an opt-out stays pending', () => {
  const file = load({ trainingOptOuts: ['one', 2] })
  expect(file.hasTrainingOptOut('one')).toBe(true)
  file.setTrainingOptOut('three', true)
  expect(new SettingsFile(path).hasTrainingOptOut('three')).toBe(true)
  // The parent of this path is a regular file, so every write fails, while reading finds nothing
  // and starts from the defaults.
  const blocked = new SettingsFile(join(path, 'beneath-a-file', 'settings.json'))
  expect(() => blocked.setTrainingOptOut('two', false)).toThrow()
  // 'two' was not pending before: the failed removal itself puts it among the pending ones.
  expect(blocked.hasTrainingOptOut('two')).toBe(true)

  // The rest holds as well, and only the person's own choices fail.
  expect(() => blocked.set({ soundEffects: false })).toThrow()
  // This write fails too, but `remember` logs the error instead of throwing it.
  blocked.remember({ setupDone: true })
  expect(blocked.get()).toMatchObject({ soundEffects: false, setupDone: true })
})

test('a Japanese Mac keyboard goes back to fn unless the person chose', () => {
  // With scheme 2 and no hotkey given, the record sits on today's default key, which the patch
  // requires.
  const record = clean({ hotkeyScheme: 2, hotkeyNotice: 'pending', shortcuts: { ask: ['⌃', 'J'] } }, 'darwin')
  expect(jisKeyboardPatch(record, 'jis')).toEqual({
    hotkey: 'fn',
    hotkeyNotice: 'seen',
    shortcuts: { edit: ['fn', '⌥'], ask: ['⌃', 'J'], listen: ['fn', 'L'], translate: ['fn', 'T'] },
  })
  expect(jisKeyboardPatch(record, 'iso')).toBeNull()
  expect(jisKeyboardPatch({ ...record, hotkeyChosen: true }, 'jis')).toBeNull()
})
