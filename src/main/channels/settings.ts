import type { Microphone, PublicSettings, Settings, SettingsPatch } from '../../shared/records/settings'
import type { Answers } from '../channels'
import type { HelperKeys } from '../helper/keys'
import type { HelperManager } from '../helper/manager'
import type { SettingsFile } from '../settings'

export interface SettingsChannelDeps {
  settings: SettingsFile
  helper: Pick<HelperManager, 'call'>
  keys: HelperKeys
  publicSettings(): PublicSettings
  applySettings(before: Settings, now: Settings): void
  broadcast(settings: PublicSettings): void
}

export const settingsAnswers = (deps: SettingsChannelDeps) =>
  ({
    settingsGet: deps.publicSettings,
    settingsTraining: () => ({ training: null, pendingOptOut: false, unavailable: true }),
    async settingsSet(_asker, patch: SettingsPatch) {
      const { deviceKey: _, training: __, openAtLogin: ___, ...rest } = patch
      const before = deps.settings.get()
      const now = deps.settings.set(rest)
      await deps.keys.applySettings(before, now)
      deps.applySettings(before, now)
      const shown = deps.publicSettings()
      deps.broadcast(shown)
      return shown
    },
    async settingsDevices(): Promise<Microphone[]> {
      if (process.env.RAVVEL_AUDIO_SOURCE_FILE) {
        return [{ uid: 'recording', name: 'Recorded line (test input)', default: true }]
      }
      const { devices } = await deps.helper.call('listDevices').catch(() => ({ devices: [] }))
      const all = Array.isArray(devices) ? (devices as Array<Record<string, unknown>>) : []
      return all.map(({ uid, name, default: isDefault }) => ({
        uid: String(uid),
        name: String(name),
        default: isDefault === true,
      }))
    },
    micTestStart: () => 'failed',
    micTestStop() {},
    settingsLanguages: () => null,
  }) satisfies Answers
