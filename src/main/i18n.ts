import { type Catalog, PSEUDO_LOCALE, resolveLocale, type UiLocale } from '@ravvel/i18n'
import { getLocale, onLocaleChange, setLocale } from '../shared/i18n'

export interface UiLanguageDeps {
  /** The computer's languages, the preferred one first. */
  preferredLanguages(): string[]
  /** The one language that the platform runs the application in. */
  applicationLocale(): string
  /** `RAVVEL_LOCALE`: shows a language, or the pseudo-locale, whatever the settings say. */
  override: string | undefined
  /** Reads the texts of a language; English and the pseudo-locale need none. */
  textsOf(locale: UiLocale): Catalog | undefined
  /** Answers every page's first question, before its own code runs. */
  answerPages(locale: () => UiLocale): void
  tellWindows(locale: UiLocale): void
}

/**
 * Lets the pages follow the interface language. Answers `applyUiLanguage`, which takes the person's choice from
 * the settings, at start and after each change.
 */
export function wireUiLanguage(deps: UiLanguageDeps) {
  deps.answerPages(getLocale)
  onLocaleChange(deps.tellWindows)

  return function applyUiLanguage(preference: string | undefined): UiLocale {
    const locale = resolveUiLocale(preference, deps)
    if (locale !== getLocale()) setLocale(locale, deps.textsOf(locale))
    return locale
  }
}

function resolveUiLocale(preference: string | undefined, deps: UiLanguageDeps): UiLocale {
  if (deps.override === PSEUDO_LOCALE) return PSEUDO_LOCALE
  return resolveLocale(deps.override || preference, systemLanguages(deps))
}

function systemLanguages(deps: UiLanguageDeps): string[] {
  try {
    const languages = deps.preferredLanguages()
    if (languages.length > 0) return languages
  } catch {
    // The application's own locale is always known.
  }
  return [deps.applicationLocale()]
}
