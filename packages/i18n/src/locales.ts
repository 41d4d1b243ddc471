export interface LocaleInfo {
  code: Locale
  nativeName: string
  englishName: string
  /** What Apple's systems, Android and web addresses call this language. */
  apple: string
  android: string
  web: string
  /** The tag for everything that formats numbers, dates and plurals. */
  bcp47: string
  dir: 'ltr' | 'rtl'
  storeListings: { apple: readonly string[]; play: readonly string[] }
}

export type Locale = (typeof LOCALES)[number]
export type LanguagePreference = 'system' | Locale

/** The languages of the interface, in the order in which people choose from them. */
export const LOCALES = [
  'en',
  'de',
  'fr',
  'es',
  'pt-BR',
  'it',
  'nl',
  'pl',
  'ja',
  'ko',
  'zh-Hans',
  'zh-Hant',
] as const

export const DEFAULT_LOCALE = 'en'

/** Accented, longer English: shows on screen which texts aren't translated and which don't fit. */
export const PSEUDO_LOCALE = 'en-XA'

/** A language that can be shown: one that people choose, or the pseudo-locale of test runs. */
export type UiLocale = Locale | typeof PSEUDO_LOCALE

export const LANGUAGE_PREFERENCES: readonly LanguagePreference[] = ['system', ...LOCALES]

export const LOCALE_INFO: readonly LocaleInfo[] = [
  language('en', 'English', 'English', { apple: ['en-US', 'en-GB'], play: ['en-US', 'en-GB'] }),
  language('de', 'Deutsch', 'German', { apple: ['de-DE'], play: ['de-DE'] }),
  language('fr', 'Français', 'French', { apple: ['fr-FR'], play: ['fr-FR'] }),
  language('es', 'Español', 'Spanish', { apple: ['es-ES', 'es-MX'], play: ['es-ES', 'es-419'] }),
  language('pt-BR', 'Português (Brasil)', 'Portuguese (Brazil)', { apple: ['pt-BR'], play: ['pt-BR'] }),
  language('it', 'Italiano', 'Italian', { apple: ['it'], play: ['it-IT'] }),
  language('nl', 'Nederlands', 'Dutch', { apple: ['nl-NL'], play: ['nl-NL'] }),
  language('pl', 'Polski', 'Polish', { apple: ['pl'], play: ['pl-PL'] }),
  language('ja', '日本語', 'Japanese', { apple: ['ja'], play: ['ja-JP'] }),
  language('ko', '한국어', 'Korean', { apple: ['ko'], play: ['ko-KR'] }),
  {
    ...language('zh-Hans', '简体中文', 'Chinese (Simplified)', { apple: ['zh-Hans'], play: ['zh-CN'] }),
    android: 'zh-CN',
  },
  {
    ...language('zh-Hant', '繁體中文', 'Chinese (Traditional)', {
      apple: ['zh-Hant'],
      play: ['zh-TW', 'zh-HK'],
    }),
    android: 'zh-TW',
  },
]

/** Most languages go by their own code everywhere. */
function language(
  code: Locale,
  nativeName: string,
  englishName: string,
  storeListings: LocaleInfo['storeListings'],
): LocaleInfo {
  return {
    code,
    nativeName,
    englishName,
    apple: code,
    android: code,
    web: code.toLowerCase(),
    bcp47: code,
    dir: 'ltr',
    storeListings,
  }
}

const infoByCode = new Map<unknown, LocaleInfo>(LOCALE_INFO.map((info) => [info.code, info]))

export function isLocale(value: unknown): value is Locale {
  return infoByCode.has(value)
}

export function isLanguagePreference(value: unknown): value is LanguagePreference {
  return value === 'system' || isLocale(value)
}

export function localeInfo(code: Locale): LocaleInfo
export function localeInfo(code: unknown): LocaleInfo | undefined
export function localeInfo(code: unknown): LocaleInfo | undefined {
  return infoByCode.get(code)
}

/** The tag for formatters and for a document's language attribute. */
export function localeTag(locale: UiLocale): string {
  return locale === PSEUDO_LOCALE ? DEFAULT_LOCALE : localeInfo(locale).bcp47
}
