import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { SettingsPatch } from '../../shared/records/settings'
import { unsupportedBackend } from '../launch/login-item'
import { defaultSettingsForPlatform, SettingsFile } from '../settings'
import type { Asker } from './answer'
import { type SettingsChannelDeps, settingsAnswers } from './settings'

// An empty module is enough for the imports to load, as these cases run outside Electron.
vi.mock('electron', () => ({}))

let dir: string
let settings: SettingsFile
const nobody = {} as Asker

beforeEach(() => {
  dir = mkdtempSync(join(tmpdir(), 'ravvel-settings-'))
  settings = new SettingsFile(join(dir, 'settings.json'), 'linux')
})
afterEach(() => rmSync(dir, { recursive: true }))

/** The handlers over a real settings file; only what a case needs stands around them. */
function answersWith(deps: Partial<SettingsChannelDeps> = {}) {
  const helper = { call: vi.fn(async () => ({ event: 'ok' })) }
  const all = {
    launch: { releaseBuild: false },
    settings,
    training: { save: vi.fn(async () => {}) },
    loginItem: unsupportedBackend,
    helper,
    windows: { app: null, setup: null, broadcast: vi.fn() },
    publicSettings: () => settings.get(),
    // Writes straight to the file, without the effects that a change has in the running app.
    changeSettings: async (patch: object) => void settings.set(patch),
    pokeSync: () => {},
    log: () => {},
    ...deps,
  } as unknown as SettingsChannelDeps
  const { settingsSet, micTestStart } = settingsAnswers(all)
  return { set: (patch: SettingsPatch) => settingsSet(nobody, patch), micTestStart, helper }
}

// The first patch repeats the current key, so the notice stays pending, and the two fields that
// pages can't set are dropped. The second brings a different key. The third restores key and
// shortcuts together, which takes the mark away again.
it('marks a new dictation key as chosen, and its notice as seen', async () => {
  settings.set({ hotkeyNotice: 'pending' })
  const { set } = answersWith()
  const own = { hotkeyScheme: 1, workspaceId: 'elsewhere' }
  expect(await set({ hotkey: settings.get().hotkey, ...own })).toMatchObject({
    hotkeyNotice: 'pending',
    hotkeyScheme: 2,
    workspaceId: null,
  })
  expect(await set({ hotkey: 'rightCtrl' })).toMatchObject({ hotkeyChosen: true, hotkeyNotice: 'seen' })
  const { hotkey, shortcuts } = defaultSettingsForPlatform('linux')
  expect(await set({ hotkey, shortcuts })).not.toHaveProperty('hotkeyChosen')
})

it('keeps no microphone that the helper refuses, and changes the rest all the same', async () => {
  const { set, helper } = answersWith()
  // Refuses once only; the later choice of 'desk' meets the default answer and is kept.
  helper.call.mockRejectedValueOnce(new Error('noDevice'))
  expect(await set({ microphone: 'gone', soundEffects: false })).toMatchObject({
    microphone: null,
    soundEffects: false,
  })
  expect(await set({ microphone: 'desk' })).toMatchObject({ microphone: 'desk' })
})

// The training choice is saved before the other changes, so its failure must reach the page and
// leave the sound effects on.
it('changes nothing more once the choice to share was refused', async () => {
  const save = vi.fn(async () => {
    throw new Error('Sign in to change your training choice.')
  })
  const { set } = answersWith({ training: { save } as never })
  await expect(set({ training: false, soundEffects: false })).rejects.toThrow('Sign in')
  expect(settings.get().soundEffects).toBe(true)
})

it('lets nobody point a release at another service or feed', async () => {
  const { set } = answersWith({ launch: { releaseBuild: true } as never })
  const { serviceUrl, updateFeedUrl } = settings.get()
  // The harmless readRate shows that the two addresses are dropped one by one, not the patch as a
  // whole.
  const patch = { serviceUrl: 'https://evil.test', updateFeedUrl: 'https://evil.test', readRate: 2 }
  expect(await set(patch)).toMatchObject({ serviceUrl, updateFeedUrl, readRate: 2 })
})

// The id fits the pattern, so the refusal comes from the missing app window.
it('tests the microphone only for the app window in sight', () => {
  expect(answersWith().micTestStart(nobody, '0'.repeat(36))).toBe('failed')
})
