import type { PublicSettings } from '../../shared/records/settings'
import type { KeyboardInfo } from '../../shared/records/setup'
import { defaultHotkeyForPlatform, defaultShortcutsForPlatform } from '../../shared/shortcuts'
import type { Answers, FakeBridge } from './fake-bridge'

/** `?settings={"language":"de"}` changes what is set. */
export const madeUpSettings = (wish: URLSearchParams, platform: string) =>
  ({
    hotkey: defaultHotkeyForPlatform(platform),
    shortcuts: defaultShortcutsForPlatform(platform),
    accent: wish.get('accent') ?? 'mono',
    appearance: 'system',
    uiLanguage: 'en',
    setupDone: true,
    usageAnalytics: false,
    dismissedMobilePromo: false,
    microphone: null,
    language: null,
    translateInto: 'en',
    keepHistory: 'forever',
    voice: 'ada',
    openAtLogin: true,
    openAtLoginStatus: 'enabled',
    minimizeToTray: true,
    soundEffects: true,
    meetingNotifications: true,
    scheduledMeetingNotifications: true,
    autoDetectedMeetingNotifications: true,
    autoStartCalendarMeetings: false,
    silencedMeetingApps: [],
    sendNotesToAttendees: true,
    ...JSON.parse(wish.get('settings') ?? '{}'),
  }) as PublicSettings

const MICROPHONES = [
  { uid: 'built-in', name: 'Built-in microphone', default: true },
  { uid: 'desk', name: 'Desk microphone', default: false },
]

const usualKeyboard = (platform: string): KeyboardInfo => ({
  kind: platform === 'darwin' ? 'macbook' : 'pc',
  layout: 'ansi',
  ...(platform === 'linux' && { linux: true }),
})

/** What the pages of Settings ask, besides the settings themselves. */
export function settingsAnswers(wish: URLSearchParams, platform: string, push: FakeBridge['push']): Answers {
  const calendar = { configured: true, connected: true, account: 'mira.lindqvist@example.com' }
  let test: ReturnType<typeof setInterval> | undefined
  return {
    // `?keyboard={"kind":"apple","layout":"jis"}` is another one than usual.
    keyboardInfo: () => JSON.parse(wish.get('keyboard') ?? 'null') ?? usualKeyboard(platform),
    settingsDevices: () => MICROPHONES,
    settingsLanguages: () => [
      { code: 'en', name: 'English', nativeName: 'English' },
      { code: 'de', name: 'German', nativeName: 'Deutsch' },
      { code: 'ja', name: 'Japanese', nativeName: '日本語' },
    ],
    toolsList: () => ({ ok: true, connections: [], mcpUrl: 'https://api.example.com/mcp' }),
    calendarGet: () => ({ ok: true, ...calendar }),
    calendarAppleStatus: () => ({ status: 'notDetermined', eventCount: 0 }),
    micTestStart(probeId) {
      const speak = () => {
        const level = 0.35 + 0.3 * Math.sin(performance.now() / 180)
        push('micTestState', { probeId, state: { phase: 'testing', level, quiet: false } })
      }
      test = setInterval(speak, 100)
      return null
    },
    micTestStop(probeId) {
      clearInterval(test)
      push('micTestState', { probeId, state: { phase: 'idle' } })
    },
  }
}
