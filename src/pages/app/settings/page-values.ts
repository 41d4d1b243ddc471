/*
 * Turns the state of the app into the short texts that stand beside the pages in the list of
 * Settings. `pageValue` looks up the page's function in a table and calls it with one
 * `ShownSettings`; nothing is fetched or kept here. The rules for notifications and for joining
 * names are exported as well, so that pages can word things as the list does.
 */
import { hotkeyInSentence } from '../../../shared/hotkey-texts'
import { localeTag, t } from '../../../shared/i18n'
import type { AccountView } from '../../../shared/records/account'
import type { Microphone, PublicSettings } from '../../../shared/records/settings'
import type { SettingsPageName } from '../../../shared/settings-pages'
import { capitalized } from '../../kit/capitalized'

/** What the list tells about its pages. */
export interface ShownSettings {
  account: Pick<AccountView, 'status' | 'email' | 'deviceList' | 'notice'>
  settings: PublicSettings
  microphones: Microphone[]
  /** How many AI tools and calendars are connected. */
  tools: number
  calendars: number
  /** The name of the voice that reads aloud. */
  voice: string | null
  /**
   * Named as the bridge names it, so a Mac is `darwin` here but `macos` in the device list.
   */
  platform: string
}

/** Each language is called as its speakers call it. */
export const DICTATION_LANGUAGES: Record<string, string> = {
  en: 'English',
  zh: '中文',
  es: 'Español',
  fr: 'Français',
  de: 'Deutsch',
  ja: '日本語',
}

/**
 * The `Record` type makes a page without an entry a type error. Entries are functions, so texts
 * are looked up when the list is drawn and not when the module loads.
 */
const VALUES: Record<SettingsPageName, (shown: ShownSettings) => string> = {
  shortcuts: ({ settings, platform }) =>
    t('settings.list.shortcutsValue', { key: hotkeyInSentence(settings.hotkey, platform) }),
  // A stored microphone that isn't among the present ones reads as the system default, just as
  // null does.
  microphone: ({ settings, microphones }) =>
    microphones.find(({ uid }) => uid === settings.microphone)?.name ??
    t('settings.microphone.systemDefault'),
  languages: ({ settings: { language } }) =>
    language ? (DICTATION_LANGUAGES[language] ?? language) : t('settings.languages.detect'),
  notifications: ({ settings }) => notificationsSummary(settings),
  meetings: () => t('settings.list.meetingsValue'),
  // The name from the voice list comes first. Without it the stored id is capitalized, `ada`
  // giving "Ada", and with no stored voice the default text stands.
  voice: ({ voice, settings }) =>
    voice ?? (settings.voice ? capitalized(settings.voice) : t('settings.list.voiceDefault')),
  sources: ({ calendars }) => t('settings.sources.connectedCount', { count: calendars }),
  aiTools: ({ tools }) => t('settings.aiTools.connectedCount', { count: tools }),
  account: ({ account }) =>
    account.status === 'signedIn'
      ? (account.email ?? t('settings.list.signedIn'))
      : t('settings.list.notSignedIn'),
  devices: devicesSummary,
  data: ({ settings }) => t(`settings.data.keepValue.${settings.keepHistory}`),
  about: () => t('settings.list.aboutValue'),
}

export const pageValue = (page: SettingsPageName, shown: ShownSettings): string => VALUES[page](shown)

/** Which notifications about meetings come; the master switch turns off both kinds. */
export const meetingNotifications = (settings: PublicSettings) => ({
  scheduled: settings.meetingNotifications && settings.scheduledMeetingNotifications,
  autoDetected: settings.meetingNotifications && settings.autoDetectedMeetingNotifications,
})

/**
 * Works on the kinds in effect, so a master switch that is off gives "Off" even when both kinds
 * are stored as on.
 */
export function notificationsSummary(settings: PublicSettings): string {
  const { scheduled, autoDetected } = meetingNotifications(settings)
  if (!scheduled && !autoDetected) return t('common.off')
  if (!autoDetected) return t('settings.notifications.summary.scheduledOnly')
  return t(scheduled ? 'settings.notifications.summary.both' : 'settings.notifications.summary.autoOnly')
}

const DEVICE_KINDS: Record<string, string> = {
  macos: 'Mac',
  ios: 'iPhone',
  ipados: 'iPad',
  android: 'Android',
}

/**
 * A platform that is neither in the table nor `linux` gets the PC text.
 */
const kindOf = (platform: string): string =>
  DEVICE_KINDS[platform] ??
  t(platform === 'linux' ? 'settings.devices.platform.linux' : 'settings.devices.platform.pc')

/** "Mac, iPhone, and Android": this computer first, then each other kind once. */
function devicesSummary({ account, platform }: ShownSettings): string {
  // The table knows a Mac as `macos`; an untranslated `darwin` would fall through to the PC text.
  const own = kindOf(platform === 'darwin' ? 'macos' : platform)
  // The current device is left out, since `own` already stands for it. Unless the person is signed
  // in, the device list is ignored.
  const others = account.status === 'signedIn' ? account.deviceList.filter(({ current }) => !current) : []
  // A set keeps the order of insertion and drops repeats: Mac, then iPhone, iPhone and Android,
  // leaves three names with this computer first.
  const kinds = new Set([own, ...others.map((it) => kindOf(it.platform))])
  return namesTogether(kinds)
}

/** "Mac, iPhone, and Android". */
export const namesTogether = (names: Iterable<string>): string =>
  new Intl.ListFormat(localeTag(), { type: 'conjunction' }).format(names)

/** Texts that name this computer call a Mac by its name. */
export const macOrOther = (platform: string): 'mac' | 'other' => (platform === 'darwin' ? 'mac' : 'other')
