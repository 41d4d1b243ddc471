/*
 * Decides whether an event may be counted, by comparing it with fixed lists of names and forms of
 * values. `isAllowed` looks up the event's rules and checks its properties against them; a changed
 * setting goes on to `isValidSetting`, because the form of its value depends on which setting it
 * is. The lists of screens and settings are put together once at load. A new event, screen or
 * setting has to be entered here before it can pass.
 */
import { APP_PAGES } from '../../shared/ipc'
import type { Settings } from '../../shared/records/settings'
import { SETTINGS_GROUPS } from '../../shared/settings-pages'

type Valid = (value: unknown) => boolean

/**
 * Lets short codes through and keeps sentences out: a space, an empty string or a 49th character
 * makes it fail.
 */
const TOKEN = /^[A-Za-z0-9_.:-]{1,48}$/
/**
 * Accepts `auto`, `en` and `zh-Hans`, but not `en-419`, since the second part may hold letters
 * only.
 */
const LANGUAGE = /^(auto|system|[a-z]{2,3}(-[A-Za-z]{2,4})?)$/

const oneOf =
  (values: readonly string[]): Valid =>
  (value) =>
    values.includes(value as string)
const matches =
  (pattern: RegExp): Valid =>
  (value) =>
    typeof value === 'string' && pattern.test(value)

export const isToken = matches(TOKEN)

/**
 * `satisfies` checks the functions and still keeps the four names as literal types, from which
 * `COUNTED_SETTINGS` takes its permitted kinds.
 */
const KINDS = {
  bool: (value) => typeof value === 'boolean',
  number: Number.isFinite,
  token: isToken,
  lang: matches(LANGUAGE),
} satisfies Record<string, Valid>

/** The settings whose changes are counted: by which name, and what their values may look like. */
export const COUNTED_SETTINGS: {
  /**
   * Tied to the keys of `Settings`, so a setting that is renamed there stops this from compiling.
   * `training` is allowed in addition.
   */
  [Key in keyof Settings | 'training']?: [name: string, kind: keyof typeof KINDS]
} = {
  usageAnalytics: ['usage_analytics', 'bool'],
  sendNotesToAttendees: ['send_notes_to_attendees', 'bool'],
  training: ['training', 'bool'],
  appearance: ['appearance', 'token'],
  accent: ['brand_accent', 'token'],
  language: ['dictation_language', 'lang'],
  translateInto: ['translate_to', 'lang'],
  uiLanguage: ['ui_language', 'lang'],
  keepHistory: ['keep_history', 'token'],
  soundEffects: ['sound_effects', 'bool'],
  autoLearnDictionary: ['auto_learn_dictionary', 'bool'],
  openAtLogin: ['open_at_login', 'bool'],
  minimizeToTray: ['minimize_to_tray', 'bool'],
  mouseButton: ['mouse_button', 'token'],
  hotkey: ['hotkey', 'token'],
  meetingNotifications: ['meeting_notifications', 'bool'],
  scheduledMeetingNotifications: ['scheduled_meeting_notifications', 'bool'],
  autoDetectedMeetingNotifications: ['auto_detected_meeting_notifications', 'bool'],
  autoStartCalendarMeetings: ['auto_start_calendar_meetings', 'bool'],
  meetingPanelDock: ['meeting_panel_dock', 'bool'],
  readRate: ['listen_rate', 'number'],
  voice: ['listen_voice', 'token'],
}

/**
 * Keyed by the counted name and not by the setting's own: `brand_accent` leads to `token`, while
 * `accent` is not found. Counted names must therefore differ, or a later one would replace an
 * earlier.
 */
const SETTING_KINDS = new Map(Object.values(COUNTED_SETTINGS))

/** In the order of their numbers. */
export const ONBOARDING_STEPS = [
  'welcome',
  'microphone',
  'accessibility',
  'key_test',
  'practice_email',
  'practice_list',
  'listen',
  'meeting_notes',
  'ready',
]
const SCREENS = [
  ...APP_PAGES,
  ...SETTINGS_GROUPS.flatMap(({ pages }) => pages.map((page) => `settings/${page}`)),
  'workspace',
  'sign_in',
  ...ONBOARDING_STEPS.map((step) => `onboarding/${step}`),
]
const AREAS = ['dictation', 'sign_in', 'sync', 'listen', 'meeting', 'setup', 'settings', 'renderer']

/** Everything that may ever be counted. An event with another name, property or value is dropped. */
const EVENTS: Record<string, Record<string, Valid>> = {
  $screen: { $screen_name: oneOf(SCREENS) },
  app_installed: {},
  app_opened: {},
  onboarding_completed: {},
  signed_in: { method: oneOf(['apple', 'google', 'email', 'password']) },
  onboarding_step: {
    step: oneOf(ONBOARDING_STEPS),
    index: (value) => Number.isInteger(value) && (value as number) >= 0 && (value as number) <= 99,
    action: oneOf(['viewed', 'completed', 'skipped']),
  },
  settings_changed: { setting: oneOf([...SETTING_KINDS.keys()]), value: () => true },
  app_error: { area: oneOf(AREAS), code: isToken },
}

export type Properties = Record<string, unknown>

/**
 * Equal numbers of properties and rules, together with a passed check for each rule, leave no room
 * for an extra property. `app_opened` with one property fails at 1 against 0.
 */
export function isAllowed(event: string, properties: Properties): boolean {
  const rules = EVENTS[event]
  if (!rules || Object.keys(properties).length !== Object.keys(rules).length) return false
  if (!Object.entries(rules).every(([name, valid]) => valid(properties[name]))) return false
  // The rule for `value` in `EVENTS` accepts everything, so this is where it is really checked:
  // `ui_language` with `true` is refused.
  return event !== 'settings_changed' || isValidSetting(properties.setting as string, properties.value)
}

/**
 * Expects the counted name. An unknown one gives false and not an error.
 */
export function isValidSetting(name: string, value: unknown): boolean {
  const kind = SETTING_KINDS.get(name)
  return kind !== undefined && KINDS[kind](value)
}
