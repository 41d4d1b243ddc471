import { nativeTheme } from 'electron'
import type { PublicSettings, Settings } from '../../shared/records/settings'
import type { Bar } from '../bar'
import type { Training } from '../channels/settings'
import type { HelperKeys } from '../helper/keys'
import type { HelperManager } from '../helper/manager'
import type { Launch } from '../launch'
import type { LoginItemBackend } from '../login-item'
import type { OpenWindows } from '../open-windows'
import { type SettingsFile, syncSoundEffectsToHelper } from '../settings'

export interface PublicSettingsWiring {
  launch: Launch
  settings: SettingsFile
  loginItem: LoginItemBackend
  training: Training
  useFake(): boolean
  hasDeviceKey(): boolean
}

/** The settings as windows see them; the system knows best whether the application opens at login. */
export function publicSettings(wiring: PublicSettingsWiring): PublicSettings {
  const { launch, settings, loginItem, training, useFake, hasDeviceKey } = wiring
  const saved = settings.get()
  const { enabled, status } = loginItem.read()
  const wished = launch.storeEdition ? saved.openAtLogin === true : saved.openAtLogin !== false
  return {
    ...saved,
    openAtLogin: status === 'unsupported' ? wished : enabled,
    openAtLoginStatus: status,
    fakeService: useFake(),
    hasDeviceKey: hasDeviceKey(),
    devControls: !launch.releaseBuild,
    training: training.value,
  }
}

export interface ApplySettingsWiring {
  helper: HelperManager
  keys: HelperKeys
  bar: Bar
  windows: OpenWindows
  applyUiLanguage(preference: string): void
  /** Writes what follows the person from device to device. */
  pushProfile(now: Settings, patch: Partial<Settings>): void
  checkProviders(): void
  refreshTray(): void
  pruneHistory(): void
  setReadRate(rate: number): void
  meetingNotificationsChanged(): void
}

const MEETING_FIELDS = [
  'meetingNotifications',
  'scheduledMeetingNotifications',
  'autoDetectedMeetingNotifications',
  'silencedMeetingApps',
] as const

/** Carries out what the person changed in the settings. */
export async function applySettings(
  wiring: ApplySettingsWiring,
  before: Settings,
  now: Settings,
  patch: Partial<Settings>,
): Promise<void> {
  const { helper, keys, bar, windows } = wiring
  const changed = (...fields: Array<keyof Settings>) =>
    fields.some((field) => JSON.stringify(before[field]) !== JSON.stringify(now[field]))

  wiring.pushProfile(now, patch)
  if (changed('serviceUrl')) wiring.checkProviders()
  await keys.applySettings(before, now)
  if (changed('hotkey', 'shortcuts')) bar.send()
  if (changed('uiLanguage')) {
    wiring.applyUiLanguage(now.uiLanguage)
    wiring.refreshTray()
  }
  if (changed('keepHistory')) wiring.pruneHistory()
  if (changed('readRate')) wiring.setReadRate(now.readRate)
  if (changed('soundEffects')) {
    await syncSoundEffectsToHelper(helper, now.soundEffects !== false, { preview: true })
  }
  if (changed('appearance')) {
    nativeTheme.themeSource = now.appearance
    windows.applyTheme()
  }
  if (changed(...MEETING_FIELDS)) wiring.meetingNotificationsChanged()
}
