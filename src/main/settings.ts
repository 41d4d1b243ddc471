/*
 * Turns whatever a settings file holds into a complete, valid record and keeps it in memory and on
 * disk. Input passes through `clean`, which starts from the platform's defaults, applies one rule
 * per field, settles the fields that depend on each other and moves old default keys to the
 * present ones. `SettingsFile` reads its file once, when constructed; later reads come from
 * memory, and each change cleans the merged record again before the whole file is replaced.
 * Training opt-outs and the legacy key live beside the record, because `clean` drops fields it
 * doesn't know.
 */
import { existsSync, readFileSync } from 'node:fs'
import { KEYBOARD_LAYOUTS, MOUSE_BUTTONS } from '@ravvel/contract/helper'
import { isRecord } from '@ravvel/contract/record'
import { isLanguagePreference } from '@ravvel/i18n'
import { DEVELOPMENT_SERVICE_URL, RELEASE_SERVICE_URL, releaseFeedUrlForPlatform } from '../shared/build'
import type { Platform } from '../shared/platform'
import {
  APPEARANCE_MODES,
  BRAND_ACCENTS,
  DEFAULT_BRAND_ACCENT,
  KEEP,
  type KeepHistory,
  type Settings,
} from '../shared/records/settings'
import {
  ALL_HOTKEYS,
  defaultHotkeyForPlatform,
  defaultShortcutsForPlatform,
  formatKeycaps,
  PREVIOUS_SHORTCUT_DEFAULTS,
  previousDefaultHotkey,
  SHORTCUT_NAMES,
  type Shortcuts,
} from '../shared/shortcuts'
import { replaceFile } from './files'
import { log } from './log'
import { messageOf } from './message-of'

const DAY_MS = 86_400_000
/**
 * Milliseconds for each choice. A year counts 365 days, and `forever` is infinite, so no finite
 * age exceeds it.
 */
export const KEEP_MS: Record<KeepHistory, number> = {
  forever: Number.POSITIVE_INFINITY,
  year: 365 * DAY_MS,
  '90days': 90 * DAY_MS,
  '30days': 30 * DAY_MS,
}

type Input = Record<string, unknown>

/**
 * Read at each call of `defaultSettingsForPlatform`, so records built before `useReleaseDefaults`
 * keep the development values.
 */
let releaseDefaults = false

/**
 * Builds a new object each time, which lets `clean` write into the result. Optional fields such as
 * `hotkeyChosen` are left out, and `minimizeToTray` exists by default only on Windows and Linux.
 */
export function defaultSettingsForPlatform(platform: string): Settings {
  return {
    hotkey: defaultHotkeyForPlatform(platform),
    hotkeyScheme: 2,
    appearance: 'system',
    accent: DEFAULT_BRAND_ACCENT,
    uiLanguage: 'system',
    microphone: null,
    language: null,
    serviceUrl: releaseDefaults ? RELEASE_SERVICE_URL : DEVELOPMENT_SERVICE_URL,
    fakeService: false,
    setupDone: false,
    workspaceId: null,
    googleClientId: '',
    appleServicesId: '',
    appleRedirectUri: '',
    milestoneSeen: 0,
    voice: null,
    updateFeedUrl: releaseDefaults ? releaseFeedUrlForPlatform(platform) : '',
    keepHistory: 'forever',
    notesSeenAt: 0,
    shortcuts: defaultShortcutsForPlatform(platform),
    translateInto: 'en',
    readRate: 1,
    meetingNotifications: true,
    scheduledMeetingNotifications: true,
    autoDetectedMeetingNotifications: true,
    autoStartCalendarMeetings: false,
    meetingPanelDock: true,
    silencedMeetingApps: [],
    autoLearnDictionary: true,
    soundEffects: true,
    usageAnalytics: true,
    sendNotesToAttendees: true,
    dismissedMobilePromo: false,
    ...(platform === 'win32' || platform === 'linux' ? { minimizeToTray: true } : {}),
  }
}

/**
 * Evaluated while the module loads, when `releaseDefaults` is still false; that is why
 * `useReleaseDefaults` has to patch it later.
 */
export const DEFAULT_SETTINGS = defaultSettingsForPlatform(process.platform)

/** From now on a new record speaks to the released service and takes its updates. */
export function useReleaseDefaults(platform: string): void {
  // Must come before the next line, which reads the switch through the defaults.
  releaseDefaults = true
  const { serviceUrl, updateFeedUrl } = defaultSettingsForPlatform(platform)
  // Changes the object in place, because modules that imported it hold the same reference.
  Object.assign(DEFAULT_SETTINGS, { serviceUrl, updateFeedUrl })
}

/** Answers the value to keep; undefined refuses it, and the field keeps its default. */
type Rule = (value: unknown) => unknown

/**
 * Nothing is coerced: 1 or 'true' is refused.
 */
const flag: Rule = (value) => (typeof value === 'boolean' ? value : undefined)
/**
 * A stored false is refused like any other value, so the field returns to its default, which is
 * either false or absent.
 */
const onlyTrue: Rule = (value) => (value === true ? true : undefined)
const text: Rule = (value) => (typeof value === 'string' ? value.trim() : undefined)
/**
 * Unlike `text`, this keeps surrounding spaces.
 */
const textOrNull: Rule = (value) => (typeof value === 'string' || value === null ? value : undefined)
const oneOf =
  (list: readonly unknown[]): Rule =>
  (value) =>
    list.includes(value) ? value : undefined
/**
 * NaN, infinities and negative numbers are refused.
 */
const atLeastZero: Rule = (value) =>
  typeof value === 'number' && Number.isFinite(value) && value >= 0 ? value : undefined
/**
 * Pass patterns without the `g` flag: `test` would otherwise remember its position between calls
 * and refuse valid values now and then.
 */
const matching =
  (pattern: RegExp): Rule =>
  (value) =>
    typeof value === 'string' && pattern.test(value) ? value : undefined

/** `clean` reads these itself: they hang together, or depend on the platform. */
type WithoutRule =
  | 'hotkeyScheme'
  | 'hotkeyNotice'
  | 'shortcuts'
  | 'meetingNotifications'
  | 'scheduledMeetingNotifications'
  | 'autoDetectedMeetingNotifications'

/**
 * The key type makes the compiler insist that each settings field has a rule here or is listed in
 * `WithoutRule`. `clean` copies only fields it knows, so a field without either would be lost at
 * the next write.
 */
const RULES: Record<Exclude<keyof Settings, WithoutRule>, Rule> = {
  hotkey: oneOf(ALL_HOTKEYS),
  hotkeyChosen: onlyTrue,
  keyboardLayout: oneOf(KEYBOARD_LAYOUTS),
  appearance: oneOf(APPEARANCE_MODES),
  accent: oneOf(BRAND_ACCENTS),
  uiLanguage: (value) => (isLanguagePreference(value) ? value : undefined),
  microphone: textOrNull,
  // Null is a value of its own here and is kept, while a single letter is refused.
  language: (value) =>
    value === null || (typeof value === 'string' && value.length >= 2) ? value : undefined,
  serviceUrl: (value) => (typeof value === 'string' && /^https?:\/\//.test(value) ? value.trim() : undefined),
  fakeService: flag,
  setupDone: flag,
  workspaceId: textOrNull,
  googleClientId: text,
  appleServicesId: text,
  appleRedirectUri: text,
  // 3.7 becomes 3; -1 is refused and leaves the default 0.
  milestoneSeen: (value) => (atLeastZero(value) === undefined ? undefined : Math.floor(value as number)),
  voice: textOrNull,
  updateFeedUrl: text,
  keepHistory: oneOf(KEEP),
  notesSeenAt: atLeastZero,
  translateInto: matching(/^[a-z]{2,3}(-[A-Za-z]{2,4})?$/),
  // Refuses rather than clamps: 9 gives the default 1, not 5. Within the range, 1.234 becomes 123
  // hundredths and so 1.23. NaN fails both comparisons.
  readRate: (value) =>
    typeof value === 'number' && value >= 0.5 && value <= 5 ? Math.round(value * 100) / 100 : undefined,
  autoStartCalendarMeetings: onlyTrue,
  // Never refuses: anything but an explicit false, a missing field included, counts as on.
  meetingPanelDock: (value) => value !== false,
  silencedMeetingApps: silenced,
  autoLearnDictionary: flag,
  soundEffects: flag,
  listenAutoDownload: flag,
  listenRemoveFinished: flag,
  usageAnalytics: flag,
  sendNotesToAttendees: flag,
  mouseButton: oneOf(MOUSE_BUTTONS),
  dismissedMobilePromo: flag,
  profileOf: (value) => (typeof value === 'string' ? value : undefined),
  minimizeToTray: flag,
  openAtLogin: flag,
  openAtLoginDefaultApplied: onlyTrue,
  openAtLoginConsentChecked: onlyTrue,
  // Only the outer shape is checked; the entries inside are kept as they come.
  shortcutMoves: (value) => (isRecord(value) ? value : undefined),
}

/** A complete, valid record from any object; `existing` says that it came from a file which held something. */
export function clean(input: Input, platform: string, existing = true, releaseLocked = false): Settings {
  // Starting from the defaults is what makes a refused value fall back to the default and not to
  // the value held before.
  const record = defaultSettingsForPlatform(platform)
  for (const [field, rule] of Object.entries(RULES)) {
    // Rules also run for missing fields, with undefined, so each rule has to cope with that.
    const value = rule(input[field])
    if (value !== undefined) Object.assign(record, { [field]: value })
  }
  // Has to follow the loop, which has just copied the address and the flag from the input.
  if (releaseLocked) Object.assign(record, { serviceUrl: RELEASE_SERVICE_URL, fakeService: false })

  // The combined switch only fills in for a part that is missing. An input of combined false and
  // scheduled true gives scheduled true, detected false, and a combined value recomputed as true.
  const combined = typeof input.meetingNotifications === 'boolean' ? input.meetingNotifications : true
  for (const field of ['scheduledMeetingNotifications', 'autoDetectedMeetingNotifications'] as const) {
    record[field] = typeof input[field] === 'boolean' ? input[field] : combined
  }
  record.meetingNotifications =
    record.scheduledMeetingNotifications || record.autoDetectedMeetingNotifications
  // Must precede the migration, which compares these cleaned shortcuts with the older defaults.
  record.shortcuts = cleanShortcuts(input.shortcuts, platform)
  migrateHotkey(input, record, platform, existing)
  return record
}

/**
 * Trims before removing duplicates, so ' Zoom ' and 'Zoom' become one entry; case still counts.
 * Sorting makes the result independent of the input's order.
 */
function silenced(value: unknown): string[] {
  if (!Array.isArray(value)) return []
  const names = value.filter((it) => typeof it === 'string').map((it) => it.trim())
  return [...new Set(names.filter(Boolean))].sort()
}

/**
 * Each shortcut is judged alone: one to four strings replace the default, and anything else leaves
 * only that shortcut at its default.
 */
function cleanShortcuts(value: unknown, platform: string): Shortcuts {
  const shortcuts = defaultShortcutsForPlatform(platform)
  if (!isRecord(value)) return shortcuts
  for (const name of SHORTCUT_NAMES) {
    const keys = value[name]
    const fits = Array.isArray(keys) && keys.length >= 1 && keys.length <= 4
    // Copies the array, so that the record doesn't share it with the input.
    if (fits && keys.every((it) => typeof it === 'string')) shortcuts[name] = [...keys]
  }
  return shortcuts
}

/** Moves a record from the older default keys to today's, once, and leaves what the person chose. */
function migrateHotkey(input: Input, record: Settings, platform: string, existing: boolean): void {
  // Already moved. The number is kept as it is, so a higher scheme isn't lowered to 2.
  if (typeof input.hotkeyScheme === 'number' && input.hotkeyScheme >= 2) {
    record.hotkeyScheme = input.hotkeyScheme
    if (input.hotkeyNotice === 'pending' || input.hotkeyNotice === 'seen')
      record.hotkeyNotice = input.hotkeyNotice
    return
  }
  // Set even for a new record, so that later changes skip the move. On disk the mark appears only
  // with the next write; until then, reopening the same file repeats the move with the same
  // result.
  record.hotkeyScheme = 2
  if (!existing) return

  const former =
    PREVIOUS_SHORTCUT_DEFAULTS[platform === 'win32' || platform === 'linux' ? platform : 'darwin']
  // The raw input is needed here, because the cleaned record already has defaults in place of
  // missing shortcuts.
  const stored = isRecord(input.shortcuts) ? input.shortcuts : {}
  const shown = (keys: string[]) => formatKeycaps(keys, platform).join(' ')
  const defaults = defaultShortcutsForPlatform(platform)
  for (const name of SHORTCUT_NAMES) {
    const keys = stored[name]
    // Keys are compared as they are displayed, against every former default of that name. On a
    // Mac, `edit` stored as ⌥ E matches and becomes right ⌥ E, while `ask` stored as ⌃ E matches
    // none and stays.
    const wasDefault = keys == null || former[name].some((it) => shown(it) === shown(record.shortcuts[name]))
    if (wasDefault) record.shortcuts[name] = defaults[name]
  }

  const onOldDefault = input.hotkey == null || input.hotkey === previousDefaultHotkey(platform)
  // A key other than the former default counts as chosen, even without the `hotkeyChosen` mark.
  if (input.hotkeyChosen === true || !onOldDefault) return
  record.hotkey = defaultHotkeyForPlatform(platform)
  // Only someone who finished the setup knew the old key, so only then is a notice left pending.
  if (input.setupDone === true) record.hotkeyNotice = 'pending'
}

/** A Japanese Mac keyboard has no right Option key: such a Mac goes back to fn, silently. */
export const jisKeyboardPatch = (record: Settings, layout: string | undefined): Partial<Settings> | null =>
  layout === 'jis' ? earlierKeysPatch(record, 'darwin') : null

/** The keys of before, for a keyboard that has another use for the usual one, unless the person chose. */
export function earlierKeysPatch(record: Settings, platform: Platform): Partial<Settings> | null {
  // A hotkey that isn't today's default counts as a choice too, so applying the patch twice does
  // nothing the second time as long as the two defaults differ.
  if (record.hotkeyChosen || record.hotkey !== defaultHotkeyForPlatform(platform)) return null
  const shown = (keys: string[]) => formatKeycaps(keys, platform).join(' ')
  const defaults = defaultShortcutsForPlatform(platform)
  // A shallow copy is enough to protect the given record, since entries below are replaced and not
  // altered.
  const shortcuts = { ...record.shortcuts }
  for (const name of SHORTCUT_NAMES) {
    if (shown(shortcuts[name]) === shown(defaults[name])) {
      // The first of the former defaults is the one restored, copied so that the shared table
      // can't be changed through the patch.
      shortcuts[name] = [...PREVIOUS_SHORTCUT_DEFAULTS[platform][name][0]]
    }
  }
  // A pending notice would announce a key that this patch takes back. Without one, the field is
  // left out of the patch.
  const silent = record.hotkeyNotice === 'pending' ? ({ hotkeyNotice: 'seen' } as const) : {}
  return { hotkey: previousDefaultHotkey(platform), shortcuts, ...silent }
}

/**
 * The record in memory is the authority: it changes before the file is written, so a failed write
 * still leaves the new values in force until the process ends.
 */
export class SettingsFile {
  private record: Settings
  /**
   * Kept apart from the record, where `clean` would drop them; `write` adds them to the file
   * again.
   */
  private readonly optOuts = new Set<string>()
  private legacyKey: string | null = null
  private readonly releaseLocked: boolean

  constructor(
    private readonly path: string,
    private readonly platform: string = process.platform,
    options: { releaseLocked?: boolean } = {},
  ) {
    this.releaseLocked = options.releaseLocked === true
    const input = readRecord(path)
    // An absent, broken or empty file counts as new, which spares it the key migration and its
    // notice.
    const existing = Object.keys(input).length > 0
    this.record = clean(input, platform, existing, this.releaseLocked)

    // Has to happen before the write below, which saves only the opt-outs already in this set.
    if (Array.isArray(input.trainingOptOuts)) {
      for (const key of input.trainingOptOuts) if (typeof key === 'string') this.optOuts.add(key)
    }
    if (typeof input.deviceKey === 'string' && input.deviceKey.trim()) this.legacyKey = input.deviceKey.trim()

    // A file without an address needs no rewrite, since the lock has nothing to remove from it.
    const unlocked = 'serviceUrl' in input && input.serviceUrl !== RELEASE_SERVICE_URL
    if (this.releaseLocked && (unlocked || input.fakeService === true)) {
      try {
        this.write()
      } catch {
        // The record in memory is locked all the same.
      }
    }
  }

  get(): Settings {
    // A shallow copy: assigning a field doesn't reach the store, but nested arrays and objects are
    // still shared and must not be changed.
    return { ...this.record }
  }

  /** A refused value falls back to its field's default. */
  set(patch: Partial<Settings>): Settings {
    // A field that the patch holds as undefined overrides the stored value, and so returns to its
    // default.
    const merged: Input = { ...this.record, ...patch }
    const both = patch.meetingNotifications
    const neither =
      patch.scheduledMeetingNotifications === undefined &&
      patch.autoDetectedMeetingNotifications === undefined
    // The merged record already carries both parts, and `clean` prefers them to the combined
    // switch. Without this step, turning on the combined switch alone while both parts are off
    // would have no effect.
    if (typeof both === 'boolean' && neither) {
      merged.scheduledMeetingNotifications = both
      merged.autoDetectedMeetingNotifications = both
    }
    this.record = clean(merged, this.platform, true, this.releaseLocked)
    this.write()
    return this.get()
  }

  /** For what nobody waits to hear of: where the disk is full, it holds until the application ends. */
  remember(patch: Partial<Settings>): void {
    try {
      this.set(patch)
    } catch (error) {
      log(`${Object.keys(patch).join(', ')} not kept: ${messageOf(error)}`)
    }
  }

  /** A shared key that older versions kept here: handed out once, then gone from the file. */
  takeLegacyKey(): string | null {
    const key = this.legacyKey
    this.legacyKey = null
    // The empty change alters no setting; it is there for its write, which leaves out the old key
    // because the record has no such field.
    if (key !== null) this.set({})
    return key
  }

  hasTrainingOptOut(account: string): boolean {
    return this.optOuts.has(account)
  }

  /** An opt-out that the service hasn't confirmed: when in doubt, it stays pending. */
  setTrainingOptOut(account: string, pending: boolean): void {
    if (pending) this.optOuts.add(account)
    else this.optOuts.delete(account)
    try {
      this.write()
    } catch (error) {
      // After a failed removal the file may still list the account, so memory goes back to pending
      // as well. The caller still gets the error.
      this.optOuts.add(account)
      throw error
    }
  }

  write(): void {
    // With none pending, the field is left out of the file altogether.
    const trainingOptOuts = this.optOuts.size > 0 ? { trainingOptOuts: [...this.optOuts] } : {}
    replaceFile(this.path, JSON.stringify({ ...this.record, ...trainingOptOuts }, null, 2))
  }
}

/**
 * Never throws: an absent file, one that can't be read, invalid JSON and JSON that isn't a record
 * all give an empty object.
 */
function readRecord(path: string): Input {
  if (!existsSync(path)) return {}
  try {
    const content: unknown = JSON.parse(readFileSync(path, 'utf8'))
    return isRecord(content) ? content : {}
  } catch {
    return {}
  }
}
