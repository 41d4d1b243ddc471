import type { KeyboardLayout, MouseButton } from '@ravvel/contract/helper'
import type { Hotkey, ShortcutMove, ShortcutName, Shortcuts } from '../shortcuts'

export const APPEARANCE_MODES = ['system', 'light', 'dark'] as const
export type Appearance = (typeof APPEARANCE_MODES)[number]

export const BRAND_ACCENTS = ['mono', 'sky', 'emerald', 'solar'] as const
export type Accent = (typeof BRAND_ACCENTS)[number]
export const DEFAULT_BRAND_ACCENT: Accent = 'mono'

/** How long History keeps a dictation. */
export const KEEP = ['forever', 'year', '90days', '30days'] as const
export type KeepHistory = (typeof KEEP)[number]

/** The person's configuration on this computer, as `settings.json` keeps it. */
export interface Settings {
  hotkey: Hotkey
  hotkeyChosen?: true
  hotkeyScheme: number
  hotkeyNotice?: 'pending' | 'seen'
  keyboardLayout?: KeyboardLayout
  appearance: Appearance
  accent: Accent
  uiLanguage: string
  microphone: string | null
  language: string | null
  serviceUrl: string
  fakeService: boolean
  setupDone: boolean
  workspaceId: string | null
  googleClientId: string
  appleServicesId: string
  appleRedirectUri: string
  milestoneSeen: number
  voice: string | null
  updateFeedUrl: string
  keepHistory: KeepHistory
  notesSeenAt: number
  shortcuts: Shortcuts
  translateInto: string
  readRate: number
  meetingNotifications: boolean
  scheduledMeetingNotifications: boolean
  autoDetectedMeetingNotifications: boolean
  autoStartCalendarMeetings: boolean
  meetingPanelDock: boolean
  silencedMeetingApps: string[]
  autoLearnDictionary: boolean
  soundEffects: boolean
  listenAutoDownload?: boolean
  listenRemoveFinished?: boolean
  usageAnalytics: boolean
  sendNotesToAttendees: boolean
  mouseButton?: MouseButton
  dismissedMobilePromo: boolean
  /** The person whose synced settings these are. */
  profileOf?: string
  minimizeToTray?: boolean
  openAtLogin?: boolean
  openAtLoginDefaultApplied?: true
  openAtLoginConsentChecked?: true
  shortcutMoves?: Partial<Record<ShortcutName, ShortcutMove>>
}

/** The settings with what only the main process knows, as pages see them. */
export interface PublicSettings extends Settings {
  openAtLogin: boolean
  openAtLoginStatus: 'enabled' | 'requires-approval' | 'not-registered' | 'not-found' | 'unsupported'
  hasDeviceKey: boolean
  devControls: boolean
  training: boolean | null
}

/** What a page may ask to change; the last three aren't kept in the settings file. */
export type SettingsPatch = Partial<Settings> & { training?: boolean; deviceKey?: string | null }

export interface TrainingView {
  training: boolean | null
  pendingOptOut: boolean
  unavailable: boolean
}

export interface Microphone {
  uid: string
  name: string
  default: boolean
}

/** A language that a dictation can be typed in. */
export interface Language {
  code: string
  name: string
  nativeName: string
}

export type MicTestProblem =
  'permissionNeeded' | 'permissionDenied' | 'permissionRestricted' | 'noInput' | 'busy' | 'failed'

/** The microphone's test. Only the page itself is ever "starting" or "stopping": its request is on its way. */
export type MicTestState =
  | { phase: 'idle' | 'starting' | 'stopping' }
  /** `level`: from 0 to 1. `quiet`: nothing was heard for a while. */
  | { phase: 'testing'; level: number; quiet: boolean }
  /** It ended by itself, after its longest time. */
  | { phase: 'timeout' }
  | { phase: 'error'; problem: MicTestProblem }
