/*
 * Looks up texts by key and formats them for one locale. The catalog is chosen once, when the
 * translator is made; each call of t then tries that catalog, the English one and at last the key
 * itself.
 */
import { DEFAULT_LOCALE, type Locale, localeTag, PSEUDO_LOCALE, type UiLocale } from './locales'
import { formatMessage, type MessageValues } from './message'
import { pseudoLocalize } from './pseudo'

/** One language's texts by key. */
export type Catalog = Readonly<Record<string, string>>
export type Catalogs = Readonly<Partial<Record<Locale, Catalog>> & { en: Catalog }>

export interface Translator {
  readonly locale: UiLocale
  has(key: string): boolean
  t(key: string, values?: MessageValues): string
}

/** English stands in for every text that the language lacks; a key that nobody knows shows itself. */
export function createTranslator(catalogs: Catalogs, locale: UiLocale): Translator {
  const english = catalogs[DEFAULT_LOCALE]
  const pseudo = locale === PSEUDO_LOCALE
  const own = pseudo ? english : (catalogs[locale] ?? english)
  const tag = localeTag(locale)

  return {
    locale,
    has: (key) => Object.hasOwn(english, key),
    t(key, values) {
      const source = textOf(own, key) ?? textOf(english, key)
      if (source === undefined) return key
      // Letters are changed only after formatting, so the pattern's own syntax and the names of
      // its placeholders stay intact.
      const text = formatMessage(tag, source, values)
      return pseudo ? pseudoLocalize(text) : text
    },
  }
}

function textOf(catalog: Catalog, key: string): string | undefined {
  // Without the check for own keys, "constructor" would yield a function that the catalog merely
  // inherits.
  return Object.hasOwn(catalog, key) ? catalog[key] : undefined
}
