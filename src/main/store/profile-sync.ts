import { SEND_NOTES_SETTING_KEY } from '@ravvel/contract/notes'
import { isRecord } from '@ravvel/contract/record'
import { APPEARANCE_MODES, BRAND_ACCENTS, KEEP, type Settings } from '../../shared/records/settings'
import { DEFAULT_SETTINGS } from '../settings'
import type { StoreHub } from './hub'
import { parseStyleFormatting, STYLE_FORMATTING_SETTING_KEY, serializeStyleFormatting } from './style-texts'

/** The settings that follow the person, under the names that all their applications know. */
export const PROFILE_SETTING_KEYS = {
  appearance: 'appearance_mode',
  accent: 'brand_accent',
  language: 'dictation_language',
  translateInto: 'translate_to',
  autoLearnDictionary: 'auto_learn_dictionary',
  keepHistory: 'keep_history',
  voice: 'listen_voice',
  readRate: 'listen_rate',
  soundEffects: 'sound_effects',
  scheduledMeetingNotifications: 'scheduled_meeting_notifications',
  autoDetectedMeetingNotifications: 'auto_detected_meeting_notifications',
  silencedMeetingApps: 'silenced_meeting_apps',
  dismissedMobilePromo: 'dismissed_mobile_promo',
  usageAnalytics: 'usage_analytics',
  sendNotesToAttendees: SEND_NOTES_SETTING_KEY,
} as const satisfies Partial<Record<keyof Settings, string>>

export type ProfileField = keyof typeof PROFILE_SETTING_KEYS

const FIELDS = Object.keys(PROFILE_SETTING_KEYS) as ProfileField[]
/** Where older desktop versions kept the language to translate into. */
const LEGACY_TRANSLATE_SETTING_KEY = 'translate_into'

type Store = Pick<StoreHub, 'available' | 'inspectAccountSetting' | 'deleteSettingRow' | 'setAccountSetting'>

/** What stands in the store: JSON, or the plain text that other applications and older versions wrote. */
type Stored = { json: unknown; bare?: undefined } | { json?: undefined; bare: string }
/** Answers the value; undefined refuses it. */
type Decoder = (stored: Stored) => unknown

const LANG_CODE_RE = /^[a-z]{2,3}(-[A-Za-z]{2,4})?$/
const VOICE_ID_RE = /^[a-z]{2,20}$/

const textIn = ({ json, bare }: Stored): string | undefined => (typeof json === 'string' ? json.trim() : bare)

const oneOf =
  (values: readonly string[]): Decoder =>
  (stored) =>
    values.find((value) => value === textIn(stored))

const flag: Decoder = ({ json }) =>
  json === true || json === 'true' ? true : json === false || json === 'false' ? false : undefined

/** Nothing stored in a field is a choice, too. */
const orNothing =
  (nothing: string | null, fits: (text: string, stored: Stored) => boolean): Decoder =>
  (stored) => {
    const text = textIn(stored)
    if (stored.json === null || text === '') return nothing
    return text !== undefined && fits(text, stored) ? text : undefined
  }

const translation = orNothing(DEFAULT_SETTINGS.translateInto, (text) => LANG_CODE_RE.test(text))

const DECODERS: Record<ProfileField, Decoder> = {
  appearance: oneOf(APPEARANCE_MODES),
  accent: oneOf(BRAND_ACCENTS),
  language: orNothing(null, (text, { bare }) => (bare ? LANG_CODE_RE.test(text) : text.length >= 2)),
  translateInto(stored) {
    const { json } = stored
    return translation(isRecord(json) ? { json: json.code } : stored)
  },
  autoLearnDictionary: flag,
  keepHistory: (stored) => (textIn(stored) === 'month' ? '30days' : oneOf(KEEP)(stored)),
  voice: orNothing(null, (text) => VOICE_ID_RE.test(text)),
  readRate({ json }) {
    const rate =
      typeof json === 'number' || (typeof json === 'string' && json.trim()) ? Number(json) : Number.NaN
    return rate >= 0.5 && rate <= 5 ? Math.round(rate * 100) / 100 : undefined
  },
  soundEffects: flag,
  scheduledMeetingNotifications: flag,
  autoDetectedMeetingNotifications: flag,
  silencedMeetingApps({ json }) {
    if (!Array.isArray(json) || json.some((name) => typeof name !== 'string')) return undefined
    return [...new Set(json.map((name) => name.trim()).filter(Boolean))].sort()
  },
  dismissedMobilePromo: flag,
  usageAnalytics: flag,
  sendNotesToAttendees: flag,
}

/** The value that a stored text stands for; undefined when it is none for this field. */
export function decodeField<F extends ProfileField>(field: F, text: string): Settings[F] | undefined {
  return DECODERS[field](storedIn(text)) as Settings[F] | undefined
}

function storedIn(text: string): Stored {
  try {
    return { json: JSON.parse(text) }
  } catch {
    return { bare: text.trim() }
  }
}

const encodeField = (field: ProfileField, settings: Settings): string => JSON.stringify(settings[field])

export interface ReconcileOptions {
  /** Values that older versions stored for single devices now count for the whole account. */
  promoteLegacyDeviceRows?: boolean
  /** The settings are another person's: what this one never chose goes back to its default. */
  resetMissingToDefaults?: boolean
}

/**
 * Answers what the account's values change in the settings of this computer, and tidies away the values of single
 * devices. A text that can't be read changes nothing.
 */
export function reconcilePersonalProfileFromStore(
  store: Store,
  settings: Settings,
  { promoteLegacyDeviceRows = false, resetMissingToDefaults = false }: ReconcileOptions = {},
): { patch: Partial<Settings>; mutatedStore: boolean } {
  let mutatedStore = false

  /** The account's value, else that of a device. */
  function read(key: string, promoted = (value: string) => value): string | null {
    const {
      accountValue = null,
      legacyDeviceValue = null,
      deviceRowIds = [],
    } = store.inspectAccountSetting(key) ?? {}
    if (deviceRowIds.length > 0 && accountValue !== null) {
      for (const id of deviceRowIds) store.deleteSettingRow(id)
      mutatedStore = true
    } else if (promoteLegacyDeviceRows && accountValue === null && legacyDeviceValue !== null) {
      store.setAccountSetting(key, promoted(legacyDeviceValue))
      mutatedStore = true
    }
    return accountValue ?? legacyDeviceValue
  }

  const patch: Partial<Settings> = {}
  if (!store.available) return { patch, mutatedStore }
  read(STYLE_FORMATTING_SETTING_KEY, (text) => serializeStyleFormatting(parseStyleFormatting(text), text))
  for (const field of FIELDS) {
    const text =
      read(PROFILE_SETTING_KEYS[field]) ?? (field === 'translateInto' ? legacyTranslation(store) : null)
    const missing = resetMissingToDefaults ? DEFAULT_SETTINGS[field] : undefined
    const value = text === null ? missing : decodeField(field, text)
    const isNew = value !== undefined && JSON.stringify(value) !== encodeField(field, settings)
    if (isNew) Object.assign(patch, { [field]: value })
  }
  return { patch, mutatedStore }
}

function legacyTranslation(store: Store): string | null {
  const stored = store.inspectAccountSetting(LEGACY_TRANSLATE_SETTING_KEY)
  return stored?.accountValue ?? stored?.legacyDeviceValue ?? null
}

/** Hands what the person just changed to the account; the rest may be a default that nobody chose. */
export function pushPersonalSettingsPatchToStore(
  store: Store,
  settings: Settings,
  patch: Partial<Settings>,
): boolean {
  if (!store.available) return false
  const edited = new Set(Object.keys(patch).filter((field) => patch[field as keyof Settings] !== undefined))
  const switches = ['scheduledMeetingNotifications', 'autoDetectedMeetingNotifications']
  // The one switch stands for both.
  if (typeof patch.meetingNotifications === 'boolean' && !switches.some((field) => edited.has(field))) {
    for (const field of switches) edited.add(field)
  }
  const synced = FIELDS.filter((field) => edited.has(field))
  for (const field of synced)
    store.setAccountSetting(PROFILE_SETTING_KEYS[field], encodeField(field, settings))
  return synced.length > 0
}
