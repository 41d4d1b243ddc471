import { DEFAULT_LOCALE, isLocale, LOCALE_INFO, type Locale, PSEUDO_LOCALE } from './locales'

/** Answers our language for any platform's or web address's tag: "zh_TW", "pt-PT", "de-AT". */
export function matchLocale(tag: string | null | undefined): Locale | undefined {
  const wanted = (tag ?? '').trim().replaceAll('_', '-').toLowerCase()
  if (!wanted || wanted === PSEUDO_LOCALE.toLowerCase()) return undefined

  const exact = LOCALE_INFO.find(({ code, android, apple, web }) =>
    [code, android, apple, web].some((name) => name.toLowerCase() === wanted),
  )
  if (exact) return exact.code

  const [language, ...rest] = wanted.split('-')
  if (language === 'zh') return traditionalChinese(rest) ? 'zh-Hant' : 'zh-Hans'
  if (language === 'pt') return 'pt-BR'
  return isLocale(language) ? language : undefined
}

/** A named script decides; without one, the regions that write traditional characters do. */
function traditionalChinese(subtags: string[]): boolean {
  if (subtags.includes('hant')) return true
  if (subtags.includes('hans')) return false
  return ['tw', 'hk', 'mo'].some((region) => subtags.includes(region))
}

export function negotiateLocale(systemLanguages: readonly string[]): Locale {
  for (const tag of systemLanguages) {
    const locale = matchLocale(tag)
    if (locale) return locale
  }
  return DEFAULT_LOCALE
}

/** What to show for the person's choice: that language, or with "system" the computer's first one that we have. */
export function resolveLocale(
  preference: string | null | undefined,
  systemLanguages: readonly string[],
): Locale {
  const chosen = preference === 'system' ? undefined : matchLocale(preference)
  return chosen ?? negotiateLocale(systemLanguages)
}
